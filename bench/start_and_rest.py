#!/usr/bin/env python3
"""Measures how long the program takes until its window is complete, and how much processor time it needs at rest, with
and without a window. 50 devices, 100 aliases and 50 routes are stored.

    cmake --preset release && cmake --build --preset release --target KSPlayer
    sudo unshare -mnupf --mount-proc --kill-child bench/start_and_rest.py [SECONDS AT REST]
"""

import json
import os
import subprocess
import sys
import tempfile
import time

TASKBAR = 1280 * 4 * 32  # size of the taskbar in the picture, in bytes
PROGRAM = os.path.join(os.path.dirname(os.path.abspath(__file__)), "../build/release/KSPlayer")


def settings():
    aliases = "".join(f"Name{i}=Keyboard {i}\nDevice{i}={1 + i % 2}:Stage keyboard {i}\n" for i in range(100))
    routes = [{"src": {"name": f"Keyboard {2 * i}", "input": True},
               "dst": {"name": f"Keyboard {2 * i + 1}", "input": False}} for i in range(50)]

    def added(kind, number):
        return json.dumps([{"Manual": True, "Name": f"{kind} {i}", "IP": f"10.66.{number}.{i + 1}"}
                           for i in range(10)])

    names = "".join(f"<Server>Studio {i}</Server>" for i in range(10))
    addresses = "".join(f"<Host>10.66.4.{i + 1}</Host>" for i in range(10))
    return f"""; Complete with the last line "; End"
[MIDI.alias]
{aliases}
[MIDI.routesets]
CurrentOutsideProject={json.dumps(routes)}

[Allen & Heath]
Enabled=1
Devices={added("Mixer", 1)}

[RTP-MIDI.Clients]
Enabled=1
Devices={added("Rack", 2)}

[M2Net.Clients]
Enabled=1
Devices={added("Synth", 3)}

[QTConductorNetwork]
Options=<QTConductorNetwork AutoStart='Y'><OpenConnectionsToServers>{names}</OpenConnectionsToServers>\
<ManualIPs>{addresses}</ManualIPs></QTConductorNetwork>

[Current]
AutoStartAsked=1

; End
"""


def quietly(*command, **options):
    return subprocess.Popen(command, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, **options)


def start_screen(folder):
    """Starts an X server, which keeps its picture in a file in the folder."""
    server = subprocess.Popen(["Xvfb", "-displayfd", "1", "-noreset", "-screen", "0", "1280x800x24",
                               "-fbdir", folder], stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True)
    return server.stdout.readline().strip()


class Hub:
    def __init__(self, folder, **environment):
        home = tempfile.mkdtemp(dir=folder)
        os.makedirs(home + "/.config/Tarv")
        with open(home + "/.config/Tarv/KSPlayer.tkss", "w", encoding="utf-8") as file:
            file.write(settings())
        self.begin = time.monotonic()
        self.process = quietly(PROGRAM, env=dict(os.environ, HOME=home, TMPDIR=home, **environment))

    def processor_time(self):
        with open(f"/proc/{self.process.pid}/stat", encoding="utf-8") as file:
            return sum(int(field) for field in file.read().rpartition(")")[2].split()[11:13]) \
                / os.sysconf("SC_CLK_TCK")

    def measure_rest(self, seconds):
        time.sleep(10)  # until the start is complete
        before = self.processor_time()
        time.sleep(seconds)
        return (self.processor_time() - before) / seconds * 100

    def end(self):
        self.process.terminate()
        self.process.wait()


def picture_changes(screen, begin, seconds):
    """Returns the times at which the picture above the taskbar changed."""
    last, changes = b"", []
    while time.monotonic() < begin + seconds:
        with open(screen, "rb") as file:
            picture = file.read()[:-TASKBAR]
        if picture != last:
            changes.append(time.monotonic() - begin)
            last = picture
        time.sleep(0.005)
    return changes[1:]


def main():
    seconds = float(sys.argv[1]) if len(sys.argv) > 1 else 30
    os.makedirs("/tmp/.X11-unix", exist_ok=True)
    with tempfile.TemporaryDirectory() as folder:
        for command in ("mount -t tmpfs none /dev/shm", "mount -t tmpfs none /tmp/.X11-unix",
                        "ip link set lo up", "ip link add eth0 type bridge",
                        "ip addr add 10.66.0.1/16 dev eth0", "ip link set eth0 up"):
            subprocess.run(command.split(), check=True)
        quietly("jackd", "-S", "-r", "-d", "dummy", "-r", "48000", "-p", "256")
        display = ":" + start_screen(folder)
        quietly("icewm", env=dict(os.environ, DISPLAY=display, HOME=folder))
        time.sleep(2)

        for _ in range(3):
            hub = Hub(folder, DISPLAY=display)
            changes = picture_changes(folder + "/Xvfb_screen0", hub.begin, 4)
            print("The picture changed after (s):", *(f"{change:.2f}" for change in changes))
            hub.end()
        for name, environment in {"window": {"DISPLAY": display}, "terminal": {"DISPLAY": ""}}.items():
            hub = Hub(folder, **environment)
            print(f"At rest with a {name}: {hub.measure_rest(seconds):.2f} % of a processor")
            hub.end()


if __name__ == "__main__":
    main()
