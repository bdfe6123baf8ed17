#!/usr/bin/env python3
"""An evening of friends that move. Four computers play together, and each pair uses only one protocol, so that no
protocol hides the faults of another.

Hubs get other names and addresses, change their network cards, lose their cables for 1 to 20 seconds, are killed, end
and restart. Computers sleep, and two swap their addresses. A stranger takes an address that a friend has left, and
claims to have its name and id.

Within 25 seconds after each of these events,
    - all hubs play together again, by the same ports and without a question to any user
    - each hub is listed once
    - hubs that aren't affected have played on without a gap
    - no note hangs, no hub has ended, and the stranger has got nothing.

At some moments no hub plays, so that no note shows a hub that something has changed.

    cmake --preset release && cmake --build --preset release --target KSPlayer evening
    sudo bench/one_protocol_each.py [--minutes 20] [SEED [STORY...]]

The same seed leads to the same stories. STORY is the number of a story, or a word for all stories of a kind: name,
address, both, cards, cable, kill, end, sleep, swap, stranger. After a fault all computers start again, and a line tells
how to repeat the story. The output of the hubs until then, and everything that -list has shown, is kept in
build/evening/one_protocol_each.

BUILD names another folder in build/. COMPUTERS names a folder for the computers. Each evening needs its own.
"""

import argparse
import collections
import concurrent.futures
import itertools
import os
import random
import re
import shutil
import subprocess
import sys
import threading
import time

from evening.computers import BEGIN, computers, read, tell
from evening.hubs import PICTURES, PROTOCOLS, Hub, Player, change, connect
from evening.network import move
from evening.stories import STORIES, Friend
from evening.strangers import STRANGER, Impostor

NAMES = ("studio", "stage", "guest", "cellar")
PAIRS = (((0, 1), (2, 3)), ((0, 2), (1, 3)), ((0, 3), (1, 2)))  # the pairs of each protocol
LONGEST = 25  # in s, until all hubs must play again
SILENCE = 18  # length of the silence in s, if no hub plays
FOLDER = PICTURES + "/one_protocol_each"
QUESTION = re.compile("wants to connect|wants its password|Wrong password|did not let this|can't show")


def at_once(action, things):
    with concurrent.futures.ThreadPoolExecutor() as pool:
        list(pool.map(action, things))


class Evening:
    """Hubs that have just connected, and a stranger. The evening lasts until something fails."""

    def __init__(self, seed):
        self.seed, self.numbers, self.told, self.lists, self.impostor = seed, [], set(), [], None
        self.addresses = []
        self.has_ipv6 = random.Random(f"{seed} IPv6").random() < 0.5
        subprocess.run(computers("start", *NAMES, STRANGER), check=True)
        self.hubs = [Hub(name, words=("-verbose",)) for name in NAMES]
        self.stranger, self.strange_addresses = Hub(STRANGER), []
        at_once(self.start, self.hubs)
        tell("IPv6 is", "on" if self.has_ipv6 else "off")
        self.players = [Player(hub, peer.name) for hub in self.hubs for peer in self.hubs if hub != peer]
        change(self.players, "the first connection", self.connect_all)

    def start(self, hub):
        if not self.has_ipv6:  # because IPv6 addresses stay when others change
            read(hub.name, "sh", "-c", "echo 1 | tee /proc/sys/net/ipv6/conf/*/disable_ipv6")
        hub.environment["DISPLAY"] = ""  # without a window, so that its output is kept
        hub.furnish()
        hub.start()

    def connect_all(self):
        dice = random.Random(f"{self.seed} pairs")
        protocols = dice.sample(list(PROTOCOLS), len(PROTOCOLS))
        calls = [(protocol, dice.sample(pair, 2)) for protocol, pairs in zip(protocols, PAIRS) for pair in pairs]
        at_once(lambda call: connect(*(self.hubs[number] for number in call[1]), [call[0]]), calls)
        for protocol, (caller, called) in calls:
            tell(f"{NAMES[caller]} has called {NAMES[called]} by {protocol}")

    def end(self):
        for player in self.players:
            player.is_calm = False
        at_once(Hub.end, self.hubs)
        subprocess.run(computers("stop"), check=False)
        return self.count_faults() == 0

    def count_faults(self):
        return sum(hub.faults for hub in self.hubs)

    def invite_stranger(self, friend, address):
        move(self.stranger, address)
        self.strange_addresses.append(self.stranger.find_address())
        self.impostor = Impostor(friend, self.hubs)
        self.impostor.announce(self.strange_addresses[-1])

    def send_stranger_away(self):
        if self.impostor is not None:
            self.impostor.end()
            self.impostor = None
            move(self.stranger, len(NAMES) + 1)

    def play_story(self, number, kind):
        """Plays a story. Returns whether all went well."""
        self.numbers.append(number)
        dice = random.Random(f"{self.seed} {number}")
        friend = Friend(self.hubs, number, self.note_left_addresses(), dice)
        is_silent = dice.random() < 0.4
        for text, concerned, action in STORIES[kind](friend, self, dice):
            text = f"{number}. {friend.hub.name} {text}" + (", and no instrument plays" if is_silent else "")
            self.play_moment(text, self.hubs if is_silent else concerned, action, SILENCE if is_silent else 0)
            if self.count_faults() > 0:
                break
        self.send_stranger_away()
        if self.count_faults() == 0:
            return True
        self.keep_story(number)
        return False

    def note_left_addresses(self):
        """Returns the addresses that hubs have left and no computer uses now, the latest at the end."""
        now = [hub.find_address() for hub in self.hubs]
        self.addresses = [address for address in self.addresses if address not in now] + now
        left = [address for address in self.addresses if address not in now + self.strange_addresses]
        # Addresses above 100 belong to second cards.
        return [number for number in (int(address.rpartition(".")[2]) for address in left) if number < 100]

    def play_moment(self, text, concerned, action, silence):
        tell(f"{text} ({time.strftime('%H:%M:%S')})")
        self.told.clear()
        names = {hub.name for hub in concerned}
        players = [player for player in self.players if {player.hub.name, player.peer} & names]
        for player in players:
            player.is_calm = False
            player.say("rest" if silence > 0 else "play")

        def play_on():
            for player in players:
                player.say("play")
        action()
        threading.Timer(silence, play_on).start()
        begin = time.monotonic()
        for player in players:
            player.clean_seconds = 0
        while (now := time.monotonic() - begin) < LONGEST + 3:
            at_once(lambda hub: self.look_at_list(hub, begin), self.hubs)
            time.sleep(max(0, begin + now + 1 - time.monotonic()))
        # A busy computer may have listed nothing for a while.
        at_once(lambda hub: self.look_at_list(hub, begin), self.hubs)
        for player in players:
            player.is_calm = player.clean_seconds >= 3
            if not player.is_calm:
                player.hub.tell_fault(f"{player.peer} doesn't play {LONGEST} s after: {text} ({player.line})")
        if all(player.is_calm for player in players) and players:
            tell(f"   all play after {max(0, now - min(player.clean_seconds for player in players)):.0f} s")

    def look_at_list(self, hub, begin):
        """Checks a hub's -list: it asks no question about a friend. When all play, each friend is connected, and
        nothing else is listed."""
        do_all_play = all(player.clean_seconds > 1 for player in self.players)
        answer, now = hub.say("-list"), f"after {time.monotonic() - begin:.1f} s"
        lines = [line.partition(" In JACK")[0] for line in answer.splitlines() if '"' in line]
        lines = [line for line in lines if not line.startswith("Route:")]
        self.lists.append(f"{time.strftime('%H:%M:%S')} {hub.name}, {now}\n" + "\n".join(lines) + "\n\n")
        for address in self.strange_addresses:  # Questions about the stranger stay for a while.
            lines = [line for line in lines if not re.search(rf"\b{address}[:)]", line)]
        if self.strange_addresses:  # The hub whose name it uses lists it by that name and a number.
            lines = [line for line in lines if not re.search(r'" is now ".* 2"\. To connect: ', line)]
        for line in lines:
            if QUESTION.search(line):
                self.tell_once(hub, line, f"a question {now}: {line}")
        connected = [re.match(r'"(.*?)"(?: \(.*\))? is connected', line) for line in lines]
        if do_all_play and sorted(found[1] if found else "?" for found in connected) != sorted({*NAMES} - {hub.name}):
            self.tell_once(hub, str(lines), f"all play {now}, and it tells:\n" + "\n".join(lines))

    def tell_once(self, hub, key, text):
        """Reports a fault only once in each moment."""
        if (hub, key) not in self.told:
            self.told.add((hub, key))
            hub.tell_fault(text)

    def keep_story(self, number):
        folder = f"{FOLDER}/{self.seed}-{number}-{time.strftime('%H%M%S')}"
        os.makedirs(folder)
        with open(folder + "/lists", "w", encoding="utf-8") as file:
            file.writelines(self.lists)
        for hub in self.hubs:
            shutil.copy(hub.folder() + "/output", f"{folder}/{hub.name}")
        print(*self.lists[-len(self.hubs):], sep="")
        tell(f"kept in {folder}. To repeat it: {sys.argv[0]} {self.seed} {' '.join(map(str, self.numbers))}")


def choose_stories(seed, wanted):
    """Yields the numbers of stories with their kinds. Each round contains every kind once."""
    for number in map(int, wanted) if wanted and wanted[0].isdigit() else itertools.count():
        turn, place = divmod(number, len(STORIES))
        kind = random.Random(f"{seed} round {turn}").sample(list(STORIES), len(STORIES))[place]
        if not wanted or wanted[0].isdigit() or kind in wanted:
            yield number, kind


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--minutes", type=float, default=20)
    parser.add_argument("seed", nargs="?", default="1")
    parser.add_argument("story", nargs="*")
    words = parser.parse_args()
    played, failed = collections.Counter(), collections.Counter()
    evening = None
    try:
        for number, kind in choose_stories(words.seed, words.story):
            if time.monotonic() > BEGIN + words.minutes * 60:
                break
            evening = evening or Evening(words.seed)
            played[kind] += 1
            if not evening.play_story(number, kind):
                failed[kind] += 1
                evening.end()
                evening = None
        if evening is not None and not evening.end():
            failed["the end"] += 1
    finally:
        subprocess.run(computers("stop"), check=False)
    for kind in played | failed:
        tell(f"{kind}: {failed[kind]} of {played[kind] or 1} failed")
    return failed.total() > 0


if __name__ == "__main__":
    sys.exit(main())
