#!/usr/bin/env python3
"""An evening on which everything goes wrong while three computers play together: 500 messages a second each way, clocks
and SysEx dumps.

The hubs have windows, whose pages are opened all the time. Two hubs are connected over three protocols. During the
evening
    - hubs restart, and their computers sleep
    - protocols end and begin again
    - cables are out for 1 to 10 seconds, while a stranger uses the name of the absent hub
    - a network card is pulled out while a second one carries on
    - the network loses 5 % of all packets for a while.

At random moments
    - friends return with another name and another address, and clocks are set
    - an instrument on a slow cable is pulled out while it receives a bank of sounds
    - routes are switched off while a key is down
    - keyboards are plugged in and out, and a tablet disappears and returns.

A stranger tries to get in from the first minute to the last.

At the end, the program prints what was lost outside of changes, what came late, which notes didn't end, which
connections were missing, what the strangers achieved, whether each hub still runs, and how much it has grown since the
first sixth. Pictures of the windows are saved in build/evening, each with the output of -list at that moment. These
computers have neither ALSA nor USB: the slow cable is a pseudo-terminal in place of a serial port, and keyboards are
those of JACK servers.

    cmake --preset release && cmake --build --preset release --target KSPlayer evening
    sudo bench/long_evening.py [MINUTES [SEED]]

BUILD names another folder in build/. The same seed leads to the same random moments. Needs nftables.
"""

import os
import random
import subprocess
import sys
import threading
import time

from evening.computers import BEGIN, computers, read, tell, wait_until
from evening.hubs import NOTES, PICTURES, PROTOCOLS, Hub, Player, change, connect
from evening.instruments import Rack, Tablet
from evening.network import lose_cable, lose_packets, move, plug_card, pull_card, sleep
from evening.strangers import leave_gap, strangers, try_to_get_in


def open_pages(hub, is_over):
    """Opens each page by a click on its tile or on the wheel, and closes it with "Back". The log stays on its page, so
    it needs two clicks."""
    while not is_over.is_set():
        for x, y in ((341, 235), (404, 235), (467, 235), (531, 235), (594, 235), (658, 235), (658, 235), (674, 176)):
            with hub.window:
                read(hub.name, "xdotool", "mousemove", str(x), str(y), "click", "1")
                is_over.wait(1.5)
                read(hub.name, "xdotool", "mousemove", "320", "176", "click", "1")
                is_over.wait(1)
            is_over.wait(0.2)  # so that another thread can use the window


def plug_device(player, peer):
    """Plugs a keyboard in at the peer, waits until a route has brought its notes to the player, and unplugs it."""
    before = player.keys
    with subprocess.Popen(computers(peer.name, NOTES, "-device", "Stage Piano"), stdin=subprocess.PIPE) as device:
        end = time.monotonic() + 20
        while player.keys - before < 10 and time.monotonic() < end:
            time.sleep(0.1)
        device.stdin.close()
    if player.keys - before < 10 and player.is_calm:
        player.hub.tell_fault("a keyboard was not heard for 20 s")


def return_changed(friend, number, name):
    """Gives the friend another name and another address, so its peers have to find out which hub it is."""
    friend.rename(name)
    move(friend, {number: 100 + number, 100 + number: 150 + number}.get(int(friend.find_address().split(".")[3]), number))


def return_beside(friend, number, name, peer):
    """Does the same while the peer is off."""
    peer.restart(lambda: friend.restart(lambda: return_changed(friend, number, name)))


def plan(studio, stage, guest, dice):
    """Yields what happens, each with its time in sixtieths of the evening."""
    hubs = [studio, stage, guest]
    yield 2, "studio restarts", studio.restart
    yield 4, "stage restarts", stage.restart
    yield 6, "guest restarts", guest.restart
    yield 13, "the own protocol ends", lambda: studio.say("-netDisconnect", "stage")
    yield 15, "Network MIDI 2.0 ends too", lambda: studio.say("-nm2cDisconnect", "stage")
    yield 18, "all three again", lambda: connect(studio, stage, PROTOCOLS)
    yield 20, "the network is bad", lambda: lose_packets(hubs, 5)
    yield 30, "the network is good again", lambda: lose_packets(hubs, 0)
    for number, hub in enumerate(hubs, 1):
        name = hub.name
        yield 29 + 3 * number, f"{name} has no cable for 10 s", lambda n=number: lose_cable(n, 10)
        yield 30 + 3 * number, f"{name} sleeps for 20 s", lambda h=hub, n=number: sleep(h, n, 20)
        yield 41 + 2 * number, f"{name} gets another address", lambda h=hub, n=number: move(h, 180 + n)
        yield 47.2 + number, f"{name} gets a second card", lambda h=hub, n=number: plug_card(h, n, "eth1"), 10
        yield 47.4 + number, f"{name} loses the first card", lambda h=hub: pull_card(h, "eth0"), 20
        yield 47.6 + number, f"{name} has the first card again", lambda h=hub, n=number: plug_card(h, n, "eth0"), 10
        yield 47.8 + number, f"{name} loses the second card", lambda h=hub: pull_card(h, "eth1"), 20
        yield 50.5 + number, f"{name} gets another name", lambda h=hub: h.rename(f"The {h.name} of Zoë"), 10
        yield 57 + number / 2, f"{name} gets its old name again", lambda h=hub: h.rename(h.name), 10
    for first in 7, 54:  # The second time, the hubs have other names.
        for seconds in range(1, 9):
            number = seconds % 3
            yield (first + seconds * 0.35, f"{hubs[number].name} has no cable for {seconds} s, and a stranger takes its name",
                   lambda h=hubs[number], n=number + 1, s=seconds: leave_gap(h, hubs, n, s), seconds + 12)
    for name in "cellar", "attic", "The Björk Room", "studio 2", "garden", "cellar":
        number = dice.randrange(3)
        friend, peer = hubs[number], hubs[number - 1]
        moment = dice.uniform(10, 46)
        if dice.random() < 0.5:
            yield (moment, f'{friend.name} returns as "{name}" with another address',
                   lambda f=friend, n=number + 1, to=name: f.restart(lambda: return_changed(f, n, to)), 30)
        else:
            yield (moment, f'{friend.name} returns as "{name}" with another address, while {peer.name} is off',
                   lambda f=friend, n=number + 1, to=name, p=peer: return_beside(f, n, to, p), 45)


def go_on(incident, least, most, dice, is_over):
    """Repeats an incident, with `least` to `most` seconds between."""
    while not is_over.wait(dice.uniform(least, most)):
        incident(dice)


def set_clocks(hubs):
    def set_clock(dice):
        hub = dice.choice(hubs)
        seconds = int(dice.choice((-1, 1)) * 10 ** dice.uniform(0.5, 5))
        hub.set_clock(seconds)
        tell(f"the clock of {hub.name} is {abs(seconds)} s {'slow' if seconds < 0 else 'fast'} now")
    return set_clock


def begin_evening(hubs):
    """Starts and connects all hubs, and waits for the first notes."""
    studio, stage, guest = hubs
    for hub in hubs:
        hub.furnish()
        hub.start()

    def connect_all():
        connect(studio, stage, PROTOCOLS)
        connect(guest, studio, ["net"])
        connect(guest, stage, ["net"])

    players = [Player(hub, peer.name) for hub in hubs for peer in hubs if hub != peer]
    change(players, "the first connection", connect_all)
    with subprocess.Popen(computers(studio.name, NOTES, "-device", "Stage Piano"), stdin=subprocess.PIPE) as device:
        wait_until(lambda: "Done" in studio.say("-addRoute", "Stage Piano", "To stage"), 10)
        device.stdin.close()
    return players


def follow_plan(hubs, players, steps, part):
    """Executes the plan, and checks all hubs meanwhile."""
    listener = next(player for player in players if player.hub == hubs[1] and player.peer == "studio")
    for hub in hubs:
        hub.check_list()
    for number, (begin, text, action, *longest) in enumerate([*steps, (60, "", None)], 1):
        due = BEGIN + begin * part * 60
        while time.monotonic() < due:
            time.sleep(min(10, max(0, due - time.monotonic())))
            for hub in hubs:
                hub.watch_growth()
        for hub in hubs:
            hub.check_list()
        if action is not None:
            change(players, text, action, *longest)
            for hub in hubs:
                hub.take_picture(number)
            plug_device(listener, hubs[0])
            for hub in hubs:
                hub.watch_growth()
    for player in players:
        player.is_calm = False
        tell(f"{player.hub.name} heard {player.heard} notes, {player.clocks} clocks, {player.dumps} dumps and "
             f"{player.keys} keys of {player.peer}")


def tell_result(hubs, players):
    print(f"\n{'':16}{'heard':>9}{'lost':>7}{'late':>7}{'hung':>7}{'outside':>9}")
    for player in players:
        print(f"{player.peer + ' at ' + player.hub.name:16}{player.heard:9}{player.lost:7}{player.late:7}{player.hung:7}"
              f"{player.outside:9}")
    print(f"\n{'':16}{'died':>9}{'grew by MB':>14}{'notes hung at its instruments':>32}")
    for hub in hubs:
        growth = "?" if hub.growth is None else f"{hub.growth:.1f}"
        print(f"{hub.name:16}{hub.deaths:9}{growth:>14}{hub.hung:32}")
    print(f"\nStrangers got {strangers['got'] or 'nothing'} by {strangers['tries']} tricks and in {strangers['gaps']} gaps\n")
    faults = sum(hub.faults for hub in hubs)
    tell(f"{faults} faults")
    return faults > 0


def main():
    minutes = float(sys.argv[1]) if len(sys.argv) > 1 else 60
    seed = sys.argv[2] if len(sys.argv) > 2 else str(random.randrange(1000))
    tell(f"{minutes:g} minutes with seed {seed}")
    part = minutes / 60
    os.makedirs(PICTURES, exist_ok=True)
    subprocess.run(computers("start", "studio", "stage", "guest", "stranger", "tablet"), check=True)
    studio, stage, guest = hubs = [Hub("studio", "stage"), Hub("stage", "studio"), Hub("guest", "studio")]
    is_over = threading.Event()
    try:
        stranger = threading.Thread(target=try_to_get_in, args=(hubs, seed, is_over))
        stranger.start()
        players = begin_evening(hubs)
        racks = [Rack(stage), Rack(guest)]
        tablet = Tablet(stage)
        threads = [stranger, *(threading.Thread(target=open_pages, args=(hub, is_over)) for hub in hubs),
                   threading.Thread(target=tablet.move_fader, args=(is_over,))]
        incidents = [(tablet.vanish, 20, 60), (set_clocks(hubs), 20, 90)]
        for rack in racks:
            incidents += [(rack.load_bank, 5, 40), (rack.cut_route, 5, 40), (rack.plug_keyboards, 5, 40)]
        threads += [threading.Thread(target=go_on, args=(*incident, random.Random(f"{seed} {number}"), is_over))
                    for number, incident in enumerate(incidents)]
        for thread in threads[1:]:
            thread.start()
        follow_plan(hubs, players, sorted(plan(*hubs, random.Random(seed)), key=lambda step: step[0]), part)
        is_over.set()
        for thread in threads:
            thread.join()
        for instruments in *racks, tablet:
            instruments.end()
        for hub in hubs:
            hub.tell_growth(9 * 60 * part, 4 * 60 * part)
            hub.end()
        return tell_result(hubs, players)
    finally:
        is_over.set()
        subprocess.run(computers("stop"), check=False)


if __name__ == "__main__":
    sys.exit(main())
