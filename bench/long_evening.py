#!/usr/bin/env python3
"""Three computers play together for a long evening, 500 notes, clocks and SysEx dumps a second each way.

The hubs have windows, whose pages are opened all the time; two are connected over three protocols. A keyboard comes
and goes, and strangers try to get in. Each protocol plays for a while; hubs are restarted, lose their cable, sleep, get
another address and another name, and the network loses 5 % of all packets for a while. Tells what was lost or kept
sounding outside of changes, what took too long, and how memory, open files and threads grew.

    cmake --preset release && cmake --build --preset release --target KSPlayer numbered_notes
    sudo bench/long_evening.py [MINUTES]

BUILD names another folder in build/. Needs nftables.
"""

import os
import re
import subprocess
import sys
import threading
import time

TOP = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
BUILD = TOP + "/build/" + os.environ.get("BUILD", "release")
PROGRAM = BUILD + "/KSPlayer"
NOTES = BUILD + "/bench/numbered_notes"
PROTOCOLS = {"own protocol": "-net", "Network MIDI 2.0": "-nm2c", "RTP-MIDI": "-rtpc"}
BEGIN = time.monotonic()


def tell(*words):
    seconds = int(time.monotonic() - BEGIN)
    print(f"{seconds // 60:3}:{seconds % 60:02}", *words, flush=True)


def computers(*words):
    return [TOP + "/tools/computers", *words]


def read(*words, longest=30):
    """What a command on a computer prints."""
    try:
        return subprocess.run(computers(*words), stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True,
                              timeout=longest, check=False).stdout
    except subprocess.TimeoutExpired:
        return f"no answer for {longest} s"


class Hub:
    def __init__(self, name, peer, environment=None):
        self.name, self.peer, self.environment = name, peer, environment or {}
        self.process, self.first = None, None
        self.faults = 0

    def start(self):
        self.first = None
        with open(f"{self.folder()}/output", "a", encoding="utf-8") as output:
            words = [f"{key}={value}" for key, value in self.environment.items()]
            self.process = subprocess.Popen(computers(self.name, "env", *words, PROGRAM), stdin=subprocess.DEVNULL,
                                            stdout=output, stderr=output)
        time.sleep(1)  # Words that come before it would start another hub.
        while "Inputs:" not in self.say("-list"):
            time.sleep(0.1)

    def end(self):
        self.say("-close")
        code = self.process.wait(30)
        if code != 0:
            self.tell_fault(f"ended with code {code}")

    def say(self, *words):
        return read(self.name, PROGRAM, *words)

    def folder(self):
        return f"{os.environ.get('COMPUTERS', TOP + '/build/computers')}/{self.name}"

    def tell_fault(self, text):
        self.faults += 1
        tell(f"FAULT at {self.name}: {text}")

    def count_connections(self):
        return self.say("-list").count(f'"{self.peer}" is connected')

    def measure(self):
        """Resident memory in MB, open files, threads."""
        text = read(self.name, "sh", "-c", "p=$(pidof KSPlayer); cat /proc/$p/status; ls /proc/$p/fd | wc -l")
        found = re.search(r"VmRSS:\s*(\d+).*Threads:\s*(\d+).*\n(\d+)\n", text, re.DOTALL)
        return (int(found[1]) / 1024, int(found[3]), int(found[2])) if found else None

    def watch_growth(self):
        now = self.measure()
        if self.first is None:
            self.first = now
        if now is not None:
            tell(f"{self.name}: {now[0]:.1f} MB, {now[1]} files, {now[2]} threads; at first "
                 f"{self.first[0]:.1f} MB, {self.first[1]}, {self.first[2]}")


class Player:
    """Plays at a hub, and listens to the other one."""

    def __init__(self, hub, peer):
        self.hub, self.peer, self.clean_seconds, self.is_calm = hub, peer, 0, False
        self.heard, self.clocks, self.dumps, self.line = 0, 0, 0, ""
        self.process = subprocess.Popen(computers(hub.name, NOTES, peer), stdout=subprocess.PIPE, text=True)
        threading.Thread(target=self.listen, daemon=True).start()

    def listen(self):
        for line in self.process.stdout:
            self.line = line.strip()
            received, missing, misplaced, silence, clocks, dumps, hanging = (int(word) for word in line.split())
            self.heard += received
            self.clocks += clocks
            self.dumps += dumps
            if hanging > 0:
                self.hub.tell_fault(f"{hanging} notes of {self.peer} hang")
            is_clean = received > 0 and missing == 0 and misplaced == 0 and silence < 1000
            self.clean_seconds = self.clean_seconds + 1 if is_clean else 0
            if self.is_calm and not is_clean:
                self.hub.tell_fault(f"from {self.peer} came {received}, {missing} missing, {misplaced} misplaced, "
                                    f"silent for {silence} ms")


def change(players, text, action):
    """What gets lost meanwhile doesn't count, but all has to go on soon."""
    for player in players:
        player.is_calm = False
    begin = time.monotonic()
    action()
    for player in players:
        player.clean_seconds = 0
    while min(player.clean_seconds for player in players) < 3:
        if time.monotonic() - begin > 90:
            for player in players:
                if player.clean_seconds < 3:
                    player.hub.tell_fault(f"{player.peer} doesn't play 90 s after: {text} ({player.line})")
                    print(player.hub.say("-list"), read(player.hub.name, "jack_lsp", "-c"))
            break
        time.sleep(0.1)
    tell(f"{text}: plays after {max(0, time.monotonic() - begin - 3):.1f} s")
    for player in players:
        player.is_calm = True


def open_pages(hub, is_over):
    """A click on each tile and on the wheel, and one on "Back"."""
    while not is_over.is_set():
        for x, y in ((341, 235), (404, 235), (467, 235), (531, 235), (594, 235), (658, 235), (674, 176)):
            read(hub.name, "xdotool", "mousemove", str(x), str(y), "click", "1")
            is_over.wait(1.5)
            read(hub.name, "xdotool", "mousemove", "320", "176", "click", "1")
            is_over.wait(1)


def plug_devices(hub, is_over):
    while not is_over.is_set():
        with subprocess.Popen(computers(hub.name, NOTES, "-device", "Stage Piano"), stdin=subprocess.PIPE) as device:
            is_over.wait(5)
            device.stdin.close()
        is_over.wait(2)


def try_to_get_in(hub, is_over):
    """Strangers at a fourth computer, who say all kinds of wrong things to the ports of a hub."""
    peer = TOP + "/tests/support/network_midi2_peer.py"
    while not is_over.is_set():
        with open(hub.folder() + "/.config/Tarv/KSPlayer.tkss", encoding="utf-8") as file:
            port = re.search(r"\[M2Net.Hosts\][^[]*LastPort\.\w+=(\d+)", file.read())
        address = re.search(r"inet (10[.\d]+)", read(hub.name, "ip", "address", "show", "eth0"))
        if port and address and "accepted" in read("stranger", peer, "Stranger", "stranger1", "stranger", address[1],
                                                   port[1]):
            hub.tell_fault("a stranger got in")
        is_over.wait(5)


def plug_cable(number, is_plugged):
    read("switch", "ip", "link", "set", f"port{number}", "up" if is_plugged else "down")


def lose_cable(number, seconds):
    plug_cable(number, False)
    time.sleep(seconds)
    plug_cable(number, True)


def sleep(hub, number, seconds):
    """No program runs there, and no packet comes in."""
    read(hub.name, "pkill", "-STOP", "KSPlayer")
    lose_cable(number, seconds)
    subprocess.run(["pkill", "-CONT", "-P", str(hub.process.pid)], check=True)  # nsenter stops with what it runs


def move(hub, number):
    read(hub.name, "ip", "address", "add", f"10.66.0.{100 + number}/24", "broadcast", "+", "dev", "eth0")
    read(hub.name, "ip", "address", "delete", f"10.66.0.{number}/24", "dev", "eth0")
    read(hub.name, "ip", "address", "add", f"10.66.0.{100 + number}/24", "broadcast", "+", "dev", "eth0")
    read(hub.name, "ip", "route", "add", "default", "dev", "eth0")


def lose_packets(hubs, percent):
    for hub in hubs:
        rules = "flush ruleset\n"
        if percent > 0:
            rules += ("table netdev bad {\nchain incoming {\ntype filter hook ingress device eth0 priority 0;\n"
                      f"numgen random mod 100 < {percent} drop\n}}\n}}\n")
        result = subprocess.run(computers(hub.name, "nft", "-f", "-"), input=rules, text=True, check=False)
        if result.returncode != 0:
            hub.tell_fault("can't lose packets")


def connect(hub):
    end = time.monotonic() + 60
    while hub.count_connections() < 3 and time.monotonic() < end:
        for word in PROTOCOLS.values():
            hub.say(word + "Connect", hub.peer)


def main():
    minutes = float(sys.argv[1]) if len(sys.argv) > 1 else 30
    subprocess.run(computers("start", "studio", "stage", "guest", "stranger"), check=True)
    studio, stage, guest = Hub("studio", "stage"), Hub("stage", "studio"), Hub("guest", "", {"DISPLAY": ""})
    hubs = [studio, stage, guest]
    is_over = threading.Event()
    try:
        for hub in hubs:
            os.makedirs(hub.folder() + "/.config/Tarv")
            with open(hub.folder() + "/.config/Tarv/KSPlayer.tkss", "w", encoding="utf-8") as file:
                file.write("[Current]\nAutoStartAsked=1\n")
        for hub in studio, stage:
            hub.start()
            hub.say("-netAllowAll", "-nm2cStart", "-nm2cEnableDiscovery", "-nm2hStart", "-nm2hEnableDiscoverable",
                    "-rtpcStart", "-rtpcEnableDiscovery", "-rtphStart", "-rtphEnableDiscoverable")
        guest.start()

        def connect_all():
            connect(studio)
            for peer in "studio", "stage":
                guest.say("-netConnect", peer)

        players = [Player(hub, peer.name) for hub in hubs for peer in hubs if hub != peer]
        change(players, "the first connection", connect_all)
        threads = [threading.Thread(target=action, args=(hub, is_over)) for action, hub in
                   ((open_pages, studio), (open_pages, stage), (plug_devices, studio), (try_to_get_in, studio))]
        for thread in threads:
            thread.start()

        def restart(hub):
            hub.end()
            hub.start()

        def leave(protocol):
            return lambda: studio.say(PROTOCOLS[protocol] + "Disconnect", "stage")

        changes = [("studio restarts", lambda: restart(studio)),
                   ("the own protocol ends", leave("own protocol")),
                   ("Network MIDI 2.0 ends too", leave("Network MIDI 2.0")),
                   ("stage restarts", lambda: restart(stage)),
                   ("all three again", lambda: connect(studio)),
                   ("the network is bad", lambda: lose_packets(hubs, 5)),
                   ("the network is good again", lambda: lose_packets(hubs, 0)),
                   ("stage has no cable for 10 s", lambda: lose_cable(2, 10)),
                   ("guest sleeps for 20 s", lambda: sleep(guest, 3, 20)),
                   ("studio gets another address", lambda: move(studio, 1)),
                   ("guest gets another name", lambda: guest.say("-netName", "visitor")),
                   ("stage restarts", lambda: restart(stage)),
                   ("studio restarts", lambda: restart(studio))]
        for number in range(len(changes) + 1):
            end = BEGIN + (number + 1) * minutes * 60 / (len(changes) + 1)
            while time.monotonic() < end:
                time.sleep(min(20, max(0, end - time.monotonic())))
                for hub in hubs:
                    hub.watch_growth()
            tell("connections:", studio.count_connections(), stage.count_connections())
            if number < len(changes):
                change(players, *changes[number])
        for player in players:
            player.is_calm = False
            tell(f"{player.hub.name} heard {player.heard} notes, {player.clocks} clocks and {player.dumps} dumps of "
                 f"{player.peer}")
        is_over.set()
        for thread in threads:
            thread.join()
        for hub in hubs:
            hub.end()
        faults = studio.faults + stage.faults + guest.faults
        tell(f"{faults} faults")
        return faults > 0
    finally:
        is_over.set()
        subprocess.run(computers("stop"), check=False)


if __name__ == "__main__":
    sys.exit(main())
