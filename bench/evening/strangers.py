"""Strangers on a separate computer. They know what every computer on the network can learn: names, ids, addresses."""

import random
import subprocess
import time

from evening.computers import BUILD, PEERS, TOP, computers, read
from evening.hubs import changes
from evening.network import lose_cable

IMPOSTOR = BUILD + "/bench/impostor"
STRANGER = "stranger"
WHOLE_NETWORK = "10.66.0.255"
GAINS = ("is in", "has ", "accepted", "heard", "connected")  # beginnings of lines that report a success of a stranger
strangers = {"gaps": 0, "tries": 0, "got": 0}


def note_gain(hub, how, output):
    got = {line for line in output.splitlines() if line.startswith(GAINS)}
    strangers["got"] += len(got)
    if got:
        hub.tell_fault(f"a stranger got {how}: {sorted(line[:100] for line in got)[:5]}")


def list_tricks(hub, friend, hubs):
    """Returns everything that a stranger can send to a hub, mostly in the name of a friend that is present."""
    address, port, name, friend_id = hub.find_address(), hub.find_midi2_port() or "5673", friend.known_name, friend.find_id()
    others = [other.find_address() or address for other in hubs]
    return {
        "wrong words by Network MIDI 2.0": ("python3", PEERS + "network_midi2_peer.py", name, friend_id, "stranger",
                                            address, port),
        "wrong words by RTP-MIDI": ("python3", PEERS + "rtp_midi_peer.py", "stranger", address, "5004", name, "0", "1"),
        "three names by RTP-MIDI": ("python3", PEERS + "rtp_midi_peer.py", "crowd", address, "5004", "3"),
        "noise": ("python3", TOP + "/bench/evening/noise.py", address, port, "9"),
        "a call in the name of a friend": (IMPOSTOR, "call", name, friend_id, address),
        "a call from a friend's computer": (IMPOSTOR, "call", "Mallory", "m", address, name),
        "a goodbye that is no text": (IMPOSTOR, "leave", "Eve", "e", address),
        "an answer in the name of a friend": (IMPOSTOR, "answer", name, friend_id, WHOLE_NETWORK),
        "a refusal in the name of a friend": (IMPOSTOR, "refuse", name, friend_id, WHOLE_NETWORK),
        "a borrowed proof": (IMPOSTOR, "borrow", name, friend_id, WHOLE_NETWORK, *others),
    }


def try_to_get_in(hubs, seed, is_over):
    """Tries one trick after the other, all evening.

    Over protocols without a proof, a stranger may be accepted while a friend is absent, because every computer can
    learn what that friend says of itself.
    """
    dice = random.Random(f"{seed} strangers")
    while not is_over.is_set():
        hub = dice.choice(hubs)
        friend = dice.choice([other for other in hubs if other != hub])
        if not hub.find_address() or not friend.find_id():
            is_over.wait(1)
            continue
        trick, words = dice.choice(list(list_tricks(hub, friend, hubs).items()))
        before = dict(changes)
        with subprocess.Popen(computers(STRANGER, *words), stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                              stderr=subprocess.DEVNULL, text=True) as stranger:
            is_over.wait(10)
            output = stranger.communicate("\n")[0]
        strangers["tries"] += 1
        if before["done"] == changes["begun"]:
            note_gain(hub, f"by {trick}", output)


class Impostor:
    """A stranger that uses the name and the id of a hub, calls all others and is called by them."""

    def __init__(self, friend, hubs):
        self.friend, self.programs = friend, []
        read(STRANGER, "pkill", "-KILL", "-x", "impostor")  # because a computer can have only one such server
        own_id, name = friend.find_id(), friend.known_name
        self.start(IMPOSTOR, "answer", name, own_id, "10.66.0.255")
        for number, hub in enumerate(hubs):
            address, midi2_port = hub.find_address(), hub.find_midi2_port()
            if hub == friend or not address:
                continue
            self.start(IMPOSTOR, "call", name, own_id, address)
            if midi2_port:
                self.start("python3", PEERS + "network_midi2_peer.py", name, own_id, "client", address, midi2_port)
                self.start("python3", PEERS + "rtp_midi_peer.py", "app", str(7010 + 2 * number), name, address, "5004")

    def start(self, *words):
        self.programs.append(subprocess.Popen(computers(STRANGER, *words), stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                                              stderr=subprocess.DEVNULL, text=True))
        return self.programs[-1]

    def announce(self, address):
        """Announces the stranger by multicast DNS too, so that hubs find the friend's name and id at this address."""
        name, own_id = self.friend.known_name, self.friend.find_id()
        self.start("python3", PEERS + "network_midi2_peer.py", name, own_id, "host", "7100")
        self.start("python3", PEERS + "rtp_midi_peer.py", "device", "7200", name)
        announcer = self.start("/usr/bin/python3", PEERS + "zeroconf_peer.py", address, address)
        announcer.stdin.write(f"announce\t{name} there\t_midi2._udp.local.\t7100\tUMPEndpointName={name}\t"
                              f"ProductInstanceId={own_id}\n"
                              f"announce\t{name}\t_apple-midi._udp.local.\t7200\n")
        announcer.stdin.flush()

    def end(self):
        """Ends the stranger and reports what it got."""
        for program in self.programs:
            note_gain(self.friend, "in its name", program.communicate()[0])
        strangers["gaps"] += 1


def leave_gap(hub, hubs, number, seconds):
    impostor = Impostor(hub, hubs)
    lose_cable(number, seconds)
    time.sleep(2)
    impostor.end()
