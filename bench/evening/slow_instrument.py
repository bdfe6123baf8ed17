#!/usr/bin/python3
"""An instrument on a classic MIDI cable, which takes 3,125 bytes a second, behind a serial port that this program
creates.

Argument: the port's file. The program prints the notes that it receives, one per line in hexadecimal. The command "out"
pulls the cable out, and "in" plugs it in. Meanwhile notes go on sounding, because the instrument has its own power. The
program ends with its input.
"""

import os
import pty
import select
import sys
import time
import tty

BYTES_A_SECOND = 3125


class Cable:
    def __init__(self, file):
        self.file, self.ends = file, None

    def plug(self):
        self.ends = pty.openpty()
        tty.setraw(self.ends[1])
        os.symlink(os.ttyname(self.ends[1]), self.file)

    def pull(self):
        """Removes the file first, because a program that notices the loss of the port must not find it."""
        os.unlink(self.file)
        for end in self.ends:
            os.close(end)
        self.ends = None


class Hearing:
    """Finds the notes in the received bytes."""

    def __init__(self):
        self.message = []

    def hear(self, data):
        for byte in data:
            if byte >= 0xF8:
                continue
            self.message = [byte] if byte >= 0x80 else self.message + [byte]
            if len(self.message) == 3 and self.message[0] < 0xC0:
                print(*(f"{part:02X}" for part in self.message), flush=True)
                self.message = self.message[:1]  # The next message may omit the status byte.
            elif len(self.message) > 3:
                self.message = [0xF0]


def main():
    cable, hearing = Cable(sys.argv[1]), Hearing()
    cable.plug()
    heard_until = time.monotonic()
    while True:
        time.sleep(0.01)
        now = time.monotonic()
        room = int((now - heard_until) * BYTES_A_SECOND)
        if cable.ends and select.select([cable.ends[0]], [], [], 0)[0]:
            data = os.read(cable.ends[0], max(1, min(room, 100)))
            hearing.hear(data)
            heard_until = max(heard_until + len(data) / BYTES_A_SECOND, now - 0.03)
        else:
            heard_until = now
        if select.select([0], [], [], 0)[0]:
            words = os.read(0, 1000).decode().split()  # On a busy computer, both commands may have come.
            if not words:
                break
            for word in words:
                cable.pull() if word == "out" else cable.plug()


if __name__ == "__main__":
    main()
