#!/usr/bin/env python3
"""Three computers play together for a long evening: 500 messages a second each way, clocks and SysEx dumps.

The hubs have windows, whose pages are opened all the time; two are connected over three protocols. A keyboard comes
and goes, and strangers try to get in. Each hub restarts, its computer sleeps and gets another address and another name,
protocols end, cables are out for 1 to 10 seconds while a stranger uses the name of who is away, cards are pulled out while
a second one carries on, and the network loses 5 % of all packets for a while. Tells how memory, open files and threads grew
after the first sixth, and at the end what was lost outside of changes, what came late, what kept sounding, who stayed
outside, and what the strangers got. Leaves pictures of the windows in build/evening, each with what -list said then.

    cmake --preset release && cmake --build --preset release --target KSPlayer numbered_notes impostor
    sudo bench/long_evening.py [MINUTES]

BUILD names another folder in build/. Needs nftables.
"""

import os
import random
import re
import signal
import socket
import subprocess
import sys
import threading
import time

TOP = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
BUILD = TOP + "/build/" + os.environ.get("BUILD", "release")
PROGRAM = BUILD + "/KSPlayer"
NOTES = BUILD + "/bench/numbered_notes"
IMPOSTOR = BUILD + "/bench/impostor"
PICTURES = TOP + "/build/evening"
PROTOCOLS = ("-net", "-nm2c", "-rtpc")
ACCEPTING = ("-netConnectOrAccept", "-nm2hConnect", "-rtphConnect")
PEERS = {"studio", "stage", "guest"}
AT_ONCE = ("chrt", "--rr", "1")  # The music goes before all else that the processors have to do.
LONGEST_PAUSE = 400  # in ms, of a computer that has too much to do
MOST_LATE = 4  # The first notes after a gap may still begin,
PAUSE = 2000  # and all that waited for so long, in ms: a hub doesn't take a pause for a gap before 1.75 s.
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
        self.known_name = name  # in the network
        self.process, self.routes = None, None
        self.faults = 0
        self.sizes = []
        self.longest_silence = 1000
        self.window = threading.Lock()  # Who has it clicks there.

    def start(self):
        with open(f"{self.folder()}/output", "a", encoding="utf-8") as output:
            words = [f"{key}={value}" for key, value in self.environment.items()]
            self.process = subprocess.Popen(computers(self.name, *AT_ONCE, "env", *words, PROGRAM), stdin=subprocess.DEVNULL,
                                            stdout=output, stderr=output)
        time.sleep(1)  # Words that come before it would start another hub.
        end = time.monotonic() + 60
        while "Inputs:" not in self.say("-list"):
            if time.monotonic() > end:
                self.tell_fault("no answer for 60 s after the start")
                break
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

    def rename(self, name):
        self.known_name = name
        self.say("-netName", name)

    def find_address(self):
        found = re.search(r"inet (10[.\d]+)", read(self.name, "ip", "address", "show"))
        return found[1] if found else None

    def find_id(self):
        found = re.search(r"GlobalInstanceId=(\w+)", self.read_settings())
        return found[1] if found else None

    def find_midi2_port(self):
        found = re.search(r"\[M2Net.Hosts\][^[]*LastPort\.\w+=(\d+)", self.read_settings())
        return found[1] if found else None

    def read_settings(self):
        with open(self.folder() + "/.config/Tarv/KSPlayer.tkss", encoding="utf-8") as file:
            return file.read()

    def tell_fault(self, text):
        self.faults += 1
        tell(f"FAULT at {self.name}: {text}")

    def count_connections(self):
        return len(re.findall(rf'^"{self.peer}"( \(.*\))? is connected over', self.say("-list"), re.MULTILINE))

    def check_list(self):
        """Nobody else is in, and all routes are those of the beginning."""
        answer = self.say("-list")
        for name in re.findall(r'^"(.*?)"(?: \(.*\))? is connected', answer, re.MULTILINE):
            if name not in PEERS:
                self.tell_fault(f"{name} got in")
        routes = set(re.findall(r"^Route: .*", answer, re.MULTILINE))
        if self.routes is None:
            self.routes = routes
        elif routes != self.routes:
            self.tell_fault(f"other routes: {routes ^ self.routes}\n{answer}")

    def take_picture(self, number):
        """Of the window, with what -list says of the same moment."""
        with self.window:
            read(self.name, "xdotool", "search", "--name", "^Tarv Network$", "windowsize", "400", "600")
            path = f"{PICTURES}/{number:02}-{self.name}"
            for _ in range(3):
                answer = self.say("-list")
                read(self.name, "import", "-window", "root", path + ".png")
                if self.say("-list") == answer:
                    break
            with open(path + ".txt", "w", encoding="utf-8") as file:
                file.write(answer)

    def measure(self):
        """Resident memory in MB, open files, threads."""
        text = read(self.name, "sh", "-c", "p=$(pidof KSPlayer); cat /proc/$p/status; ls /proc/$p/fd | wc -l")
        found = re.search(r"VmRSS:\s*(\d+).*Threads:\s*(\d+).*\n(\d+)\n", text, re.DOTALL)
        return (int(found[1]) / 1024, int(found[3]), int(found[2])) if found else None

    def watch_growth(self):
        now = self.measure()
        if now is not None:
            self.sizes.append((time.monotonic() - BEGIN, *now))
            tell(f"{self.name}: {now[0]:.1f} MB, {now[1]} files, {now[2]} threads")

    def tell_growth(self, begin, length):
        """Compares the usual sizes of two equally long times: from the beginning, and the last ones."""
        if not any(begin <= size[0] <= begin + length for size in self.sizes):
            return tell(f"{self.name}: the evening was too short to see whether it grows")
        first, last = ([sorted(size[i] for size in self.sizes if start <= size[0] <= start + length) for i in (1, 2, 3)]
                       for start in (begin, self.sizes[-1][0] - length))
        first, last = ([numbers[len(numbers) // 2] for numbers in sizes] for sizes in (first, last))
        tell(f"{self.name} grew from {first} to {last}")
        if last[0] > first[0] * 1.1 or last[1] > first[1] + 2 or last[2] > first[2] + 2:
            self.tell_fault("that is too much")


class Player:
    """Plays at a hub, and listens to the other one."""

    last_pause = 0  # of any computer: what is late or missing after it is not the fault of a hub

    def __init__(self, hub, peer):
        self.hub, self.peer, self.clean_seconds, self.is_calm = hub, peer, 0, False
        self.heard, self.clocks, self.dumps, self.keys, self.line = 0, 0, 0, 0, ""
        self.lost, self.late, self.hung, self.outside = 0, 0, 0, 0
        self.process = subprocess.Popen(computers(hub.name, *AT_ONCE, NOTES, peer), stdout=subprocess.PIPE, text=True)
        threading.Thread(target=self.listen, daemon=True).start()

    def listen(self):
        for line in self.process.stdout:
            self.line = line.strip()
            received, missing, misplaced, silence, clocks, dumps, hanging, keys, late, latest, pause = map(int, line.split())
            if LONGEST_PAUSE < pause < 10000:  # Else it slept.
                Player.last_pause = time.monotonic()
                tell(f"{self.hub.name} itself paused for {pause} ms")
            self.heard += received
            self.clocks += clocks
            self.dumps += dumps
            self.keys += keys
            self.hung += hanging
            if hanging > 0:
                self.hub.tell_fault(f"{hanging} notes of {self.peer} hang")
            is_in_time = time.monotonic() - Player.last_pause > 3
            if late > MOST_LATE and latest > max(self.hub.longest_silence, PAUSE) and is_in_time:
                self.late += late
                self.hub.tell_fault(f"{late} old notes of {self.peer} came, up to {latest} ms late")
            is_clean = self.heard > 0 and missing == 0 and misplaced == 0 and silence < self.hub.longest_silence
            self.clean_seconds = self.clean_seconds + 1 if is_clean else 0
            if self.is_calm and is_in_time and not is_clean:
                self.lost += missing + misplaced
                self.hub.tell_fault(f"from {self.peer} came {received}, {missing} missing, {misplaced} misplaced, "
                                    f"silent for {silence} ms")


changes = {"begun": 0, "done": 0}


def change(players, text, action, longest=90):
    """What gets lost meanwhile doesn't count, but all has to go on soon."""
    changes["begun"] += 1
    for player in players:
        player.is_calm = False
    begin = time.monotonic()
    action()
    for player in players:
        player.clean_seconds = 0
    while outside := [player for player in players if player.clean_seconds < 3]:
        if time.monotonic() - begin > 90:
            for player in outside:
                player.outside += 1
                player.hub.tell_fault(f"{player.peer} doesn't play 90 s after: {text} ({player.line})")
                print(player.hub.say("-list"), read(player.hub.name, "jack_lsp", "-c"))
            break
        time.sleep(0.1)
    duration = max(0, time.monotonic() - begin - 3)
    tell(f"{text}: plays after {duration:.1f} s")
    if longest < duration < 80:
        players[0].hub.tell_fault(f"that is longer than {longest} s")
    changes["done"] += 1
    for player in players:
        player.is_calm = True


def open_pages(hub, is_over):
    """A click on each tile and on the wheel, and one on "Back". The log takes two, as it stays on the page."""
    while not is_over.is_set():
        for x, y in ((341, 235), (404, 235), (467, 235), (531, 235), (594, 235), (658, 235), (658, 235), (674, 176)):
            with hub.window:
                read(hub.name, "xdotool", "mousemove", str(x), str(y), "click", "1")
                is_over.wait(1.5)
                read(hub.name, "xdotool", "mousemove", "320", "176", "click", "1")
                is_over.wait(1)
            is_over.wait(0.2)  # Somebody else may want the window.


def plug_device(player, peer):
    """Plugs a keyboard in at the peer, from where a route brings it to the player, and out again."""
    before = player.keys
    with subprocess.Popen(computers(peer.name, NOTES, "-device", "Stage Piano"), stdin=subprocess.PIPE) as device:
        end = time.monotonic() + 20
        while player.keys - before < 10 and time.monotonic() < end:
            time.sleep(0.1)
        device.stdin.close()
    if player.keys - before < 10 and player.is_calm:
        player.hub.tell_fault("a keyboard was not heard for 20 s")


def try_to_get_in(hubs, is_over):
    """All that strangers at a fourth computer can say to hubs: wrong things in the name of a friend.

    Without a password they may get in while he is away: what he says of himself is known to all.
    """
    support = TOP + "/tests/support/"
    while not is_over.is_set():
        for hub in hubs:
            friend = hubs[hubs.index(hub) - 1]
            address, port, friend_id = hub.find_address(), hub.find_midi2_port(), friend.find_id()
            if not address or not port or not friend_id:
                is_over.wait(1)
                continue
            for words in ((support + "network_midi2_peer.py", friend.name, friend_id, "stranger", address, port),
                          (support + "rtp_midi_peer.py", "stranger", address, "5004", friend.name, "0", "1"),
                          (support + "rtp_midi_peer.py", "crowd", address, "5004", "3"),
                          (__file__, "-rubbish", address)):
                before = dict(changes)
                with subprocess.Popen(computers("stranger", "python3", *words), stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                                      text=True) as stranger:
                    is_over.wait(10)
                    answer = stranger.communicate("\n")[0]
                is_friend_here = before["done"] == changes["begun"]
                if is_friend_here and ("accepted" in answer or "heard" in answer):
                    strangers["got"] += 1
                    hub.tell_fault(f"a stranger got in: {answer[:200]}")


def send_rubbish(address):
    """To all ports of the own protocol and of multicast DNS."""
    end = time.monotonic() + 8
    while time.monotonic() < end:
        rubbish = random.randbytes(random.randrange(1400))
        with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as link:
            link.sendto(rubbish, (address, 37000))
            link.sendto(rubbish, ("224.0.0.251", 5353))
        try:
            with socket.create_connection((address, 37000), 1) as link:
                link.sendall(rubbish)
        except OSError:
            pass
        time.sleep(0.05)


def plug_cable(number, is_plugged):
    read("switch", "ip", "link", "set", f"port{number}", "up" if is_plugged else "down")


def lose_cable(number, seconds):
    plug_cable(number, False)
    time.sleep(seconds)
    plug_cable(number, True)


def sleep(hub, number, seconds):
    """No program runs there, and no packet comes in."""
    plug_cable(number, False)
    read(hub.name, "sh", "-c", "kill -STOP -1")
    time.sleep(seconds)
    read(hub.name, "sh", "-c", "kill -CONT -1")
    with open(f"{hub.folder()}.pid", encoding="utf-8") as file:
        target = f"--target\0{file.read().strip()}\0"
    for process in filter(str.isdigit, os.listdir("/proc")):  # nsenter stops with what it runs
        try:
            with open(f"/proc/{process}/cmdline", encoding="utf-8") as file:
                if target in file.read():
                    os.kill(int(process), signal.SIGCONT)
        except OSError:
            pass  # It has just ended.
    plug_cable(number, True)


class Impostor:
    """A stranger who uses the name and the id of a hub, calls all others and is called by them."""

    def __init__(self, friend, hubs):
        support = TOP + "/tests/support/"
        self.friend, self.programs = friend, []
        own_id, name = friend.find_id(), friend.known_name
        self.start(IMPOSTOR, "answer", name, own_id, "10.66.0.255")
        for number, hub in enumerate(hubs):
            address, midi2_port = hub.find_address(), hub.find_midi2_port()
            if hub == friend or not address:
                continue
            self.start(IMPOSTOR, "call", name, own_id, address)
            if midi2_port:
                self.start("python3", support + "network_midi2_peer.py", name, own_id, "client", address, midi2_port)
                self.start("python3", support + "rtp_midi_peer.py", "app", str(7010 + 2 * number), name, address, "5004")

    def start(self, *words):
        # Some end with their input.
        self.programs.append(subprocess.Popen(computers("stranger", *words), stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                                              stderr=subprocess.DEVNULL, text=True))

    def end(self):
        """Tells what he got."""
        read("stranger", "pkill", "-KILL", "-x", "impostor")
        for program in self.programs:
            got = {line for line in program.communicate()[0].splitlines() if line not in ("is called", "bye")}
            strangers["got"] += len(got)
            if got:
                self.friend.tell_fault(f"a stranger got in its name: {sorted(got)[:5]}")
        strangers["gaps"] += 1


strangers = {"gaps": 0, "got": 0}


def leave_gap(hub, hubs, number, seconds):
    impostor = Impostor(hub, hubs)
    lose_cable(number, seconds)
    time.sleep(2)
    impostor.end()


def plug_card(hub, number, card):
    """The second one only plays when the first one is out."""
    folder = os.path.dirname(hub.folder())
    with open(f"{folder}/switch.pid", encoding="utf-8") as switch, open(f"{folder}/{hub.name}.pid", encoding="utf-8") as own:
        places = switch.read().strip(), own.read().strip()
    port, address, metric = (f"port{number}", 100 + number, 0) if card == "eth0" else (f"second{number}", 200 + number, 600)
    subprocess.run(["ip", "link", "add", port, "netns", places[0], "type", "veth", "peer", "name", card, "netns", places[1]],
                   check=True)
    read("switch", "ip", "link", "set", port, "master", "bridge", "up")
    for words in (f"address add 10.66.0.{address}/24 broadcast + dev {card} noprefixroute", f"link set {card} up",
                  f"route add 10.66.0.0/24 dev {card} src 10.66.0.{address} metric {metric}",
                  f"route add default dev {card} metric {metric}"):
        read(hub.name, "ip", *words.split())


def pull_card(hub, card):
    read(hub.name, "ip", "link", "delete", card)


def move(hub, number):
    read(hub.name, "ip", "address", "add", f"10.66.0.{100 + number}/24", "broadcast", "+", "dev", "eth0")
    read(hub.name, "ip", "address", "delete", f"10.66.0.{number}/24", "dev", "eth0")
    read(hub.name, "ip", "address", "add", f"10.66.0.{100 + number}/24", "broadcast", "+", "dev", "eth0")
    read(hub.name, "ip", "route", "add", "default", "dev", "eth0")


def lose_packets(hubs, percent):
    for hub in hubs:
        hub.longest_silence = 3000 if percent > 0 else 1000  # Lost packets are sent again.
        rules = "flush ruleset\n"
        if percent > 0:
            rules += ("table netdev bad {\nchain incoming {\ntype filter hook ingress device eth0 priority 0;\n"
                      f"numgen random mod 100 < {percent} drop\n}}\n}}\n")
        result = subprocess.run(computers(hub.name, "nft", "-f", "-"), input=rules, text=True, check=False)
        if result.returncode != 0:
            hub.tell_fault("can't lose packets")


def connect(hub, peer, protocols):
    """As their users do: one asks, and the other one lets him in."""
    end = time.monotonic() + 60
    while time.monotonic() < end:
        for word in PROTOCOLS[:protocols]:
            hub.say(word + "Connect", peer.name)
        for word in ACCEPTING[:protocols]:
            peer.say(word, hub.name)
        if len(re.findall(rf'^"{peer.name}"( \(.*\))? is connected', hub.say("-list"), re.MULTILINE)) >= protocols:
            return
    hub.tell_fault(f"not connected to {peer.name} for 60 s")


def plan(studio, stage, guest):
    """What happens, and in which sixtieth of the evening."""
    hubs = [studio, stage, guest]

    def restart(hub):
        hub.end()
        hub.start()

    yield 2, "studio restarts", lambda: restart(studio)
    yield 4, "stage restarts", lambda: restart(stage)
    yield 6, "guest restarts", lambda: restart(guest)
    yield 13, "the own protocol ends", lambda: studio.say("-netDisconnect", "stage")
    yield 15, "Network MIDI 2.0 ends too", lambda: studio.say("-nm2cDisconnect", "stage")
    yield 18, "all three again", lambda: connect(studio, stage, 3)
    yield 20, "the network is bad", lambda: lose_packets(hubs, 5)
    yield 30, "the network is good again", lambda: lose_packets(hubs, 0)
    for number, hub in enumerate(hubs, 1):
        name = hub.name
        yield 29 + 3 * number, f"{name} has no cable for 10 s", lambda n=number: lose_cable(n, 10)
        yield 30 + 3 * number, f"{name} sleeps for 20 s", lambda h=hub, n=number: sleep(h, n, 20)
        yield 41 + 2 * number, f"{name} gets another address", lambda h=hub, n=number: move(h, n)
        yield 47.2 + number, f"{name} gets a second card", lambda h=hub, n=number: plug_card(h, n, "eth1"), 10
        yield 47.4 + number, f"{name} loses the first card", lambda h=hub: pull_card(h, "eth0"), 20
        yield 47.6 + number, f"{name} has the first card again", lambda h=hub, n=number: plug_card(h, n, "eth0"), 10
        yield 47.8 + number, f"{name} loses the second card", lambda h=hub: pull_card(h, "eth1"), 20
        yield 50.5 + number, f"{name} gets another name", lambda h=hub: h.rename(f"The {h.name} of Zoë"), 10
        yield 57 + number / 2, f"{name} gets its old name again", lambda h=hub: h.rename(h.name), 10
    for first in 7, 54:  # By the second time they have other names.
        for seconds in range(1, 9):
            number = seconds % 3
            yield (first + seconds * 0.35, f"{hubs[number].name} has no cable for {seconds} s, and a stranger takes its name",
                   lambda h=hubs[number], n=number + 1, s=seconds: leave_gap(h, hubs, n, s), seconds + 12)


def main():
    minutes = float(sys.argv[1]) if len(sys.argv) > 1 else 60
    os.makedirs(PICTURES, exist_ok=True)
    subprocess.run(computers("start", "studio", "stage", "guest", "stranger"), check=True)
    studio, stage, guest = hubs = [Hub("studio", "stage"), Hub("stage", "studio"), Hub("guest", "studio")]
    is_over = threading.Event()
    try:
        for hub in hubs:
            os.makedirs(hub.folder() + "/.config/Tarv")
            with open(hub.folder() + "/.config/Tarv/KSPlayer.tkss", "w", encoding="utf-8") as file:
                file.write("[Current]\nAutoStartAsked=1\n")
            read(hub.name, "sh", "-c", "chrt --all-tasks --rr --pid 2 $(pidof jackd)")
            hub.start()
        for hub in studio, stage:
            hub.say("-nm2cStart", "-nm2cEnableDiscovery", "-nm2hStart", "-nm2hEnableDiscoverable",
                    "-rtpcStart", "-rtpcEnableDiscovery", "-rtphStart", "-rtphEnableDiscoverable")

        def connect_all():
            connect(studio, stage, 3)
            connect(guest, studio, 1)
            connect(guest, stage, 1)

        players = [Player(hub, peer.name) for hub in hubs for peer in hubs if hub != peer]
        change(players, "the first connection", connect_all)
        listener = next(player for player in players if player.hub == stage and player.peer == "studio")
        with subprocess.Popen(computers(studio.name, NOTES, "-device", "Stage Piano"), stdin=subprocess.PIPE) as device:
            end = time.monotonic() + 10
            while "Done" not in studio.say("-addRoute", "Stage Piano", "To stage") and time.monotonic() < end:
                time.sleep(0.1)
            device.stdin.close()
        for hub in hubs:
            hub.check_list()
        threads = [threading.Thread(target=action, args=(hub, is_over)) for action, hub in
                   ((open_pages, studio), (open_pages, stage), (open_pages, guest), (try_to_get_in, hubs))]
        for thread in threads:
            thread.start()

        part = minutes / 60
        pictures = 0
        for begin, text, action, *longest in [*sorted(plan(*hubs), key=lambda step: step[0]), (60, "", None)]:
            while time.monotonic() < BEGIN + begin * part * 60:
                time.sleep(min(10, max(0, BEGIN + begin * part * 60 - time.monotonic())))
                for hub in hubs:
                    hub.watch_growth()
            for hub in hubs:
                hub.check_list()
            if action is not None:
                change(players, text, action, *longest)
                pictures += 1
                for hub in hubs:
                    hub.take_picture(pictures)
                plug_device(listener, studio)
                for hub in hubs:
                    hub.watch_growth()
        for player in players:
            player.is_calm = False
            tell(f"{player.hub.name} heard {player.heard} notes, {player.clocks} clocks, {player.dumps} dumps and "
                 f"{player.keys} keys of {player.peer}")
        is_over.set()
        for thread in threads:
            thread.join()
        for hub in hubs:
            hub.tell_growth(9 * 60 * part, 4 * 60 * part)
            hub.end()
        print(f"\n{'':16}{'heard':>9}{'lost':>7}{'late':>7}{'hung':>7}{'outside':>9}")
        for player in players:
            print(f"{player.peer + ' at ' + player.hub.name:16}{player.heard:9}{player.lost:7}{player.late:7}{player.hung:7}"
                  f"{player.outside:9}")
        print(f"Strangers, also in {strangers['gaps']} gaps, got: {strangers['got'] or 'nothing'}\n")
        faults = sum(hub.faults for hub in hubs)
        tell(f"{faults} faults")
        return faults > 0
    finally:
        is_over.set()
        subprocess.run(computers("stop"), check=False)


if __name__ == "__main__":
    if sys.argv[1:2] == ["-rubbish"]:
        send_rubbish(sys.argv[2])
    else:
        sys.exit(main())
