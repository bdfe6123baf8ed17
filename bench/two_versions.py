#!/usr/bin/env python3
"""Tests hubs of two versions that are friends. Each of them calls the other one, is renamed, gets another address and
restarts, and the music must go on. Then the new version takes over the settings of the old one, and after that the old
one uses them again.

    bench/two_versions.py OLD_PROGRAM [PROTOCOL...]     net, nm2 and rtp; "settings" tests only the second part

The new version is the one in build/release. BUILD names another folder in build/. Needs the rights of root.
"""

import os
import re
import subprocess
import sys

from evening.computers import computers, tell, wait_until
from evening.hubs import PICTURES, PROGRAM, PROTOCOLS, Hub, Player, change, connect
from evening.network import move

ACCEPT_LISTS = """[QTConductorNetwork]
Options=<QTConductorNetwork><AcceptList><Client>stage</Client></AcceptList></QTConductorNetwork>
[RTP-MIDI.Hosts]
AutoAccept=["Tablet"]
[M2Net.Hosts]
AutoAccept=["Synth"]
"""
SETTINGS = (("-virtualPorts", "2"), ("-addRoute", "TarvNet 1", "TarvNet 2"), ("-assignAlias", "Keys", "TarvNet 2"),
            ("-netPassword", "secret"), ("-nm2hAddUser", "joe", "secret"), ("-netAddManualIP", "10.9.9.9"),
            ("-rtpcAddManualIP", "10.9.9.8 Far"), ("-nm2cAddManualIP", "10.9.9.7:5004 Farther"))


def start(versions):
    """Starts one computer for each of these versions, with its hub."""
    names = ("studio", "stage")[:len(versions)]
    subprocess.run(computers("start", *names), check=True)
    hubs = [Hub(name, peer, program=program) for name, peer, program in zip(names, reversed(names), versions)]
    for hub in hubs:
        hub.furnish()
        hub.start()
    return hubs


def play_through_changes(caller, called, protocol):
    players = [Player(caller, called.name), Player(called, caller.name)]
    change(players, f"{protocol}: {caller.name} calls {called.name}", lambda: connect(caller, called, [protocol]))
    for number, hub in enumerate(sorted((caller, called), key=lambda hub: hub.name == "stage"), 1):
        for text, action in (
                ("starts anew", hub.restart),
                ("gets another name", lambda h=hub: h.rename("cellar " + h.name)),
                ("starts anew with its new name", hub.restart),
                ("gets another address", lambda h=hub, n=number: move(h, 100 + n)),
                ("starts anew at another address", lambda h=hub, n=number: h.restart(lambda: move(h, 150 + n))),
                ("starts anew with its old name", lambda h=hub: h.restart(lambda: h.rename(h.name)))):
            change(players, f"{protocol}: {hub.name} {text}", action, 45)
    for player in players:
        player.is_calm = False


def read_lists(hub):
    """Returns what the user sees: ports, routes and friends."""
    answer = hub.say("-list")
    ports = {f"{kind}: {name}" for kind, names in re.findall(r"^(Inputs|Outputs): (.*)", answer, re.MULTILINE)
             for name in names.split(", ")}
    return ports | set(re.findall(r'^(?:Route|".*" is connected).*', answer, re.MULTILINE))


def hand_settings_over(old, new):
    """Hands the settings over to the new version and back. Saves what each version has stored in build/evening."""
    studio, stage = start((old, old))
    try:
        connect(studio, stage, PROTOCOLS)
        studio.say("-virtualPorts", "3")
        for words in (("-addRoute", "TarvNet 1", "TarvNet 2"), ("-addRoute", "From stage", "TarvNet 3"),
                      ("-assignAlias", "Keys", "TarvNet 2"), ("-addRoute", "TarvNet 3", "Keys")):
            tell(words, studio.say(*words).strip())
        hubs = studio, stage
        before = [read_lists(hub) for hub in hubs]
        players = [Player(studio, "stage"), Player(stage, "studio")]
        change(players, "both have the old version", lambda: None)
        for step, (hub, program, text) in enumerate((
                (studio, new, "studio has the new version"), (stage, new, "stage has it too"),
                (studio, old, "studio has the old version again"), (stage, old, "stage has it again too"),
                (stage, new, "stage has the new version once more"))):
            def replace(hub=hub, program=program):
                hub.end()
                hub.program = program
                hub.start()
            change(players, text, replace, 45)
            if not wait_until(lambda: [read_lists(hub) for hub in hubs] == before, 30):
                hub.tell_fault(f"{text}: not as before: {[read_lists(hub) ^ was for hub, was in zip(hubs, before)]}")
            for hub in hubs:
                with open(f"{PICTURES}/settings-{hub.name}-{step}", "w", encoding="utf-8") as file:
                    file.write(hub.read_settings())
        for player in players:
            player.is_calm = False
        for hub in studio, stage:
            hub.end()
        return studio.faults + stage.faults
    finally:
        subprocess.run(computers("stop"), check=False)


def keep_settings(old, new):
    """Checks that the user's settings stay in the file as the old version has written them, whichever version runs
    later."""
    subprocess.run(computers("start", "studio"), check=True)
    try:
        hub = Hub("studio", "stage", program=old)
        hub.furnish(ACCEPT_LISTS)
        stored = []
        for program in old, new, old, new:
            hub.program = program
            hub.start()
            if not stored:
                for words in SETTINGS:
                    tell(*words, hub.say(*words).strip())
            hub.end()
            stored.append(set(hub.read_settings().splitlines()))
            if stored[0] != stored[-1]:
                hub.tell_fault(f"after start {len(stored)} these lines differ: {sorted(stored[0] ^ stored[-1])}")
        return hub.faults
    finally:
        subprocess.run(computers("stop"), check=False)


def main():
    old, protocols = sys.argv[1], sys.argv[2:] or [*PROTOCOLS, "settings"]
    faults = 0
    os.makedirs(PICTURES, exist_ok=True)
    for protocol in protocols:
        if protocol == "settings":
            faults += keep_settings(old, PROGRAM) + hand_settings_over(old, PROGRAM)
            continue
        for first_calls in True, False:
            hubs = start((old, PROGRAM))
            try:
                play_through_changes(*(hubs if first_calls else reversed(hubs)), protocol)
                for hub in hubs:
                    hub.end()
                faults += sum(hub.faults for hub in hubs)
            finally:
                subprocess.run(computers("stop"), check=False)
    tell(f"{faults} faults")
    return faults > 0


if __name__ == "__main__":
    sys.exit(main())
