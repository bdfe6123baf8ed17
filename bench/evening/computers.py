"""The computers of the evening, and what is told about them."""

import os
import subprocess
import threading
import time

TOP = os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__))))
BUILD = TOP + "/build/" + os.environ.get("BUILD", "release")
PEERS = TOP + "/tests/support/"  # programs that speak the protocols
BEGIN = time.monotonic()
AT_ONCE = ("chrt", "--rr", "1")  # The music goes before all else that the processors have to do.


def tell(*words):
    seconds = int(time.monotonic() - BEGIN)
    print(f"{seconds // 60:3}:{seconds % 60:02}", *words, flush=True)


def computers(*words):
    return [TOP + "/tools/computers", *words]


def folder_of(name):
    return f"{os.environ.get('COMPUTERS', TOP + '/build/computers')}/{name}"


def read(*words, longest=30):
    """What a command on a computer prints."""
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
    """Reads words, and prints lines; it ends with its input.

    It has a session of its own, as hubs do: when a shell ends, the system ends those of its programs that are stopped.
    """

    def __init__(self, computer, *words):
        self.process = subprocess.Popen(computers(computer, *words), stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                                        stderr=subprocess.DEVNULL, text=True, start_new_session=True)
        threading.Thread(target=self.listen, daemon=True).start()

    def listen(self):
        for line in self.process.stdout:
            self.hear(line.strip())

    def hear(self, line):
        """Called with each line, on a thread of its own."""

    def say(self, *lines):
        try:
            self.process.stdin.write("".join(line + "\n" for line in lines))
            self.process.stdin.flush()
        except OSError:
            pass  # It has ended.

    def end(self):
        try:
            self.process.stdin.close()
        except OSError:
            pass
        self.process.wait()
