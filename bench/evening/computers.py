"""The simulated computers of the evening, and functions that print what happens."""

import os
import subprocess
import threading
import time

TOP = os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__))))
BUILD = TOP + "/build/" + os.environ.get("BUILD", "release")
PEERS = TOP + "/tests/support/"  # programs that speak the protocols
BEGIN = time.monotonic()
AT_ONCE = ("chrt", "--rr", "1")  # gives real-time priority, because music must not wait for other work


def tell(*words):
    seconds = int(time.monotonic() - BEGIN)
    print(f"{seconds // 60:3}:{seconds % 60:02}", *words, flush=True)


def computers(*words):
    return [TOP + "/tools/computers", *words]


def folder_of(name):
    return f"{os.environ.get('COMPUTERS', TOP + '/build/computers')}/{name}"


def read(*words, longest=30):
    """Runs a command on a computer and returns its output."""
    try:
        return subprocess.run(computers(*words), stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True,
                              timeout=longest, check=False).stdout
    except subprocess.TimeoutExpired:
        return f"no answer for {longest} s"


def wait_until(is_so, longest):
    end = time.monotonic() + longest
    while not is_so():
        if time.monotonic() > end:
            return False
        time.sleep(0.05)
    return True


class Program:
    """A program on a computer. It reads commands and prints lines, and ends with its input.

    It has its own session, as hubs do, because the system ends stopped programs of a shell when the shell ends.
    """

    def __init__(self, computer, *words):
        self.process = subprocess.Popen(computers(computer, *words), stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                                        stderr=subprocess.DEVNULL, text=True, start_new_session=True)
        threading.Thread(target=self.listen, daemon=True).start()

    def listen(self):
        for line in self.process.stdout:
            self.hear(line.strip())

    def hear(self, line):
        """Called with each line, on a separate thread."""

    def say(self, *lines):
        try:
            self.process.stdin.write("".join(line + "\n" for line in lines))
            self.process.stdin.flush()
        except OSError:
            pass  # The program has ended.

    def end(self):
        try:
            self.process.stdin.close()
        except OSError:
            pass
        self.process.wait()
