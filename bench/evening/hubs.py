"""Hubs, and the programs that play at them all evening."""

import os
import re
import struct
import subprocess
import threading
import time

from evening.computers import AT_ONCE, BEGIN, BUILD, TOP, Program, computers, folder_of, read, tell, wait_until

PROGRAM = BUILD + "/KSPlayer"
SET_CLOCK = BUILD + "/bench/set_clock.so"
NOTES = BUILD + "/bench/numbered_notes"
PICTURES = TOP + "/build/evening"
FRIENDS = {"studio", "stage", "guest", "Tablet", "Wi-Fi Synth"}
# Routes of these instruments come and go.
INSTRUMENTS = ("Loader", "Slow Synth", "Piano", "Sound Module", "Keyboard", "Fader Box", "Tablet", "Wi-Fi Synth")
LONGEST_PAUSE = 400  # in ms, of a busy computer
MOST_LATE = 4  # number of late notes that may begin after a gap
# In ms. A shorter delay of notes is no fault, because a hub notices a gap only after 1.75 to 2.15 s.
PAUSE = 2200
MOST_GROWTH = 10  # in MB

# The commands to call a hub, to accept the caller, and to make both discover each other.
PROTOCOLS = {
    "net": ("-netConnect", "-netConnectOrAccept", ("-netStart",)),
    "nm2": ("-nm2cConnect", "-nm2hConnect",
            ("-nm2cStart", "-nm2cEnableDiscovery", "-nm2hStart", "-nm2hEnableDiscoverable")),
    "rtp": ("-rtpcConnect", "-rtphConnect",
            ("-rtpcStart", "-rtpcEnableDiscovery", "-rtphStart", "-rtphEnableDiscoverable"))}


class Hub:
    def __init__(self, name, peer="", program=PROGRAM, words=()):
        self.name, self.peer, self.program, self.words, self.environment = name, peer, program, words, {}
        self.known_name = name  # in the network
        self.process, self.routes = None, None
        self.faults, self.starts, self.sleeps, self.deaths, self.hung, self.growth = 0, 0, 0, 0, 0, None
        self.sizes = []
        # Lock it to end the hub or to send commands, because a command to a hub that doesn't run would start another
        # one.
        self.life = threading.RLock()
        self.longest_silence = 1000
        self.window = threading.Lock()  # lock it to click in the window

    def furnish(self, settings=""):
        """Call this before the first start."""
        os.makedirs(self.folder() + "/.config/Tarv")
        with open(self.folder() + "/.config/Tarv/KSPlayer.tkss", "w", encoding="utf-8") as file:
            file.write("[Current]\nAutoStartAsked=1\n" + settings)
        read(self.name, "sh", "-c", "chrt --all-tasks --rr --pid 2 $(pidof jackd)")
        # The computer gets its own /dev, so that other computers don't see its new serial ports.
        read(self.name, "sh", "-c", "mount --rbind /dev /mnt && mount -t tmpfs tmpfs /dev && ln -s /mnt/* /dev")
        self.set_clock(0)
        self.environment |= {"LD_PRELOAD": SET_CLOCK, "CLOCK": self.folder() + "/clock"}

    def set_clock(self, seconds):
        """Sets by how many seconds the hub's clock differs from that of all others."""
        with open(self.folder() + "/clock", "r+b" if os.path.exists(self.folder() + "/clock") else "wb") as file:
            file.write(struct.pack("=q", seconds))

    def start(self):
        with self.life:
            self.starts += 1
            with open(f"{self.folder()}/output", "a", encoding="utf-8") as output:
                words = [f"{key}={value}" for key, value in self.environment.items()]
                self.process = subprocess.Popen(computers(self.name, *AT_ONCE, "env", *words, self.program, *self.words),
                                                stdin=subprocess.DEVNULL, stdout=output, stderr=output,
                                                start_new_session=True)
            time.sleep(1)
            if not wait_until(lambda: "Inputs:" in self.say("-list"), 60):
                self.tell_fault("no answer for 60 s after the start")

    def end(self):
        with self.life:
            self.say("-close")
            code = self.process.wait(30)
            self.process = None
            if code != 0:
                self.tell_fault(f"ended with code {code}")

    def die(self):
        """Kills the hub, so that it says goodbye to no peer."""
        with self.life:
            read(self.name, "pkill", "-KILL", "-x", "KSPlayer")
            self.process.wait(30)
            self.process = None

    def restart(self, while_off=lambda: None, end=None):
        with self.life:
            (end or self.end)()
            while_off()
            self.start()

    def say(self, *words):
        with self.life:
            if self.process is not None and self.process.poll() is not None:
                self.deaths += 1
                self.tell_fault(f"died with code {self.process.returncode}")
                self.start()
            return read(self.name, self.program, *words) if self.process is not None else ""

    def folder(self):
        return folder_of(self.name)

    def rename(self, name):
        self.known_name = name
        with self.life:
            if self.process is not None:
                self.say("-netName", name)
            else:
                read(self.name, self.program, "-netName", name, "-close")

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
        if not os.path.exists(self.folder() + "/.config/Tarv/KSPlayer.tkss"):
            return ""  # The hub hasn't started yet.
        with open(self.folder() + "/.config/Tarv/KSPlayer.tkss", encoding="utf-8") as file:
            return file.read()

    def tell_fault(self, text):
        self.faults += 1
        tell(f"FAULT at {self.name}: {text}")

    def count_connections(self, peer):
        return len(re.findall(rf'^"{peer}"( \(.*\))? is connected', self.say("-list"), re.MULTILINE))

    def check_list(self):
        """Checks that only friends are connected, and that the routes are still those of the beginning."""
        answer = self.say("-list")
        for name in re.findall(r'^"(.*?)"(?: \(.*\))? is connected', answer, re.MULTILINE):
            if name not in FRIENDS:
                self.tell_fault(f"{name} got in")
        routes = {route for route in re.findall(r"^Route: .*", answer, re.MULTILINE)
                  if not any(name in route for name in INSTRUMENTS)}
        if self.routes is None:
            self.routes = routes
        elif routes != self.routes:
            self.tell_fault(f"other routes: {routes ^ self.routes}\n{answer}")

    def take_picture(self, number):
        """Saves a picture of the window, and the output of -list at the same moment."""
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
        """Returns the resident memory in MB and the numbers of open files and threads."""
        text = read(self.name, "sh", "-c", "p=$(pidof KSPlayer); cat /proc/$p/status; ls /proc/$p/fd | wc -l")
        found = re.search(r"VmRSS:\s*(\d+).*Threads:\s*(\d+).*\n(\d+)\n", text, re.DOTALL)
        return (int(found[1]) / 1024, int(found[3]), int(found[2])) if found else None

    def watch_growth(self):
        now = self.measure()
        if now is not None:
            self.sizes.append((time.monotonic() - BEGIN, *now))
            tell(f"{self.name}: {now[0]:.1f} MB, {now[1]} files, {now[2]} threads")

    def tell_growth(self, begin, length):
        """Compares the median sizes in two periods of equal length, one from `begin` and one at the end."""
        if not any(begin <= size[0] <= begin + length for size in self.sizes):
            tell(f"{self.name}: the evening was too short to see whether it grows")
            return
        first, last = ([sorted(size[i] for size in self.sizes if start <= size[0] <= start + length) for i in (1, 2, 3)]
                       for start in (begin, self.sizes[-1][0] - length))
        first, last = ([numbers[len(numbers) // 2] for numbers in sizes] for sizes in (first, last))
        tell(f"{self.name} grew from {first} to {last}")
        self.growth = last[0] - first[0]
        if self.growth > MOST_GROWTH or last[1] > first[1] + 2 or last[2] > first[2] + 2:
            self.tell_fault("that is too much")


def connect(caller, called, protocols):
    """Connects two hubs as their users would: one asks, and the other one accepts."""
    for hub in caller, called:
        hub.say(*(word for protocol in protocols for word in PROTOCOLS[protocol][2]))

    def ask():
        for protocol in protocols:
            call, accept, _ = PROTOCOLS[protocol]
            caller.say(call, called.name)
            called.say(accept, caller.name)
        return all(hub.count_connections(peer.name) >= len(protocols)
                   for hub, peer in ((caller, called), (called, caller)))
    if not wait_until(ask, 60):
        caller.tell_fault(f"not connected to {called.name} for 60 s")


class Player(Program):
    """Plays at a hub, and listens to the notes from its peer."""

    # Time of the last pause of any computer. Notes that are late or missing after it aren't a hub's fault.
    last_pause = 0

    def __init__(self, hub, peer):
        self.hub, self.peer, self.clean_seconds, self.is_calm = hub, peer, 0, False
        self.heard, self.clocks, self.dumps, self.keys, self.line = 0, 0, 0, 0, ""
        self.lost, self.late, self.hung, self.outside = 0, 0, 0, 0
        self.hanging = 0
        super().__init__(hub.name, *AT_ONCE, NOTES, peer)

    def hear(self, line):
        self.line = line
        received, missing, misplaced, silence, clocks, dumps, hanging, keys, late, latest, pause = map(int, line.split())
        if LONGEST_PAUSE < pause < 10000:  # A longer pause means that the computer slept.
            Player.last_pause = time.monotonic()
            tell(f"{self.hub.name} itself paused for {pause} ms")
        self.heard += received
        self.clocks += clocks
        self.dumps += dumps
        self.keys += keys
        if hanging > self.hanging:
            self.hung += hanging - self.hanging
            self.hub.tell_fault(f"{hanging} notes of {self.peer} hang")
        self.hanging = hanging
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
    """Runs an action that may interrupt the music. Lost notes don't count, but all players must play again soon."""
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
