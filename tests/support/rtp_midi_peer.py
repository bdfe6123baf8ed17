#!/usr/bin/python3
"""Other computers of an RTP-MIDI network, for tests. They share no code with the program. Arguments:

device PORT NAME   Accepts every peer. Plays the MIDI messages that it reads, one on each line in hexadecimal, and
                   prints those that it receives, and "connected" and "bye".
app PORT NAME ADDRESS HOSTPORT
                   The same, but it invites that host again and again until it is accepted.
crowd ADDRESS PORT COUNT
                   Invites the host once under each of COUNT names ("Nobody 1"), then prints "done".
stranger ADDRESS PORT NAME TOKEN SSRC
                   Sends all kinds of wrong datagrams to this control port and to the next port, until it reads a line.
                   It uses the name and all numbers of a real peer. Prints "heard" and the datagram if it is accepted or
                   gets MIDI.
relay ADDRESS PORT Relays between a client and that host, at port 7000. Drops 1 % of the MIDI packets and every fifth
                   packet for clock synchronisation. When it reads a line, it stops dropping, and prints how many MIDI
                   packets it has dropped: from the client, then from the host."""
import os
import random
import select
import socket
import struct
import sys
import time


def say(text):
    print(text, flush=True)


def open_port(port):
    link = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
    link.bind(("", port))
    return link


def command(word, token, ssrc, name=""):
    return b"\xFF\xFF" + word + struct.pack(">III", 2, token, ssrc) + (name.encode() + b"\0" if name else b"")


def messages(rest):
    """Yields the messages of a packet. Between two of them is a time of one byte, here 0. A SysEx is always alone."""
    while rest:
        size = len(rest) if 0xF0 <= rest[0] < 0xF8 else 1 if rest[0] >= 0xF8 else 2 if rest[0] & 0xE0 == 0xC0 else 3
        yield rest[:size]
        rest = rest[size + 1:]


class Player:
    """Has two ports, for commands and for MIDI. Plays what it reads, and prints what it receives."""

    def __init__(self, port):
        self.links = [open_port(port), open_port(port + 1)]
        self.ssrc, self.sequence, self.peer, self.pending = random.randrange(1, 1 << 32), 0, None, b""

    def wait(self, longest=None):
        """Yields the commands that came, each with its link and its sender. Exits at the end of the input."""
        for ready in select.select([*self.links, sys.stdin], [], [], longest)[0]:
            if ready is sys.stdin:
                self.play()
                continue
            datagram, sender = ready.recvfrom(2000)
            if datagram[:2] != b"\xFF\xFF":
                for message in messages(datagram[14 if datagram[12] & 0x80 else 13:]):
                    say(message.hex(" ").upper())
            elif datagram[2:4] == b"CK":
                if datagram[8] < 2:
                    ready.sendto(self.clock(datagram[8] + 1, datagram[12:]), sender)
            elif datagram[2:4] == b"BY":
                say("bye")
                yield ready, b"BY", datagram, sender
            else:
                yield ready, datagram[2:4], datagram, sender

    def play(self):
        read = os.read(0, 65536)
        if not read:
            sys.exit()
        *lines, self.pending = (self.pending + read).split(b"\n")
        for line in lines:
            message = bytes.fromhex(line.decode())
            header = struct.pack(">BBHII", 0x80, 0x61, self.sequence, int(time.monotonic() * 10000) & 0xFFFFFFFF, self.ssrc)
            self.sequence = (self.sequence + 1) & 0xFFFF
            if self.peer:
                self.links[1].sendto(header + bytes([0x80 | len(message) >> 8, len(message) & 255]) + message, self.peer)

    def clock(self, count, times=bytes(24)):
        now = struct.pack(">Q", int(time.monotonic() * 10000))
        return b"\xFF\xFFCK" + struct.pack(">IBxxx", self.ssrc, count) + (times[:8 * count] + now + bytes(24))[:24]


def device(port, name):
    player = Player(port)
    say("ready")
    while True:
        for link, word, datagram, sender in player.wait():
            if word == b"IN":
                link.sendto(command(b"OK", struct.unpack(">I", datagram[8:12])[0], player.ssrc, name), sender)
                if link is player.links[1]:
                    player.peer = sender
                    say("connected")


def app(port, name, address, host_port):
    player, token, accepted, due = Player(port), random.randrange(1 << 32), 0, 0
    while True:
        if time.monotonic() >= due:
            due = time.monotonic() + 1
            if accepted == 2:
                player.links[1].sendto(player.clock(0), player.peer)
            else:
                player.links[accepted].sendto(command(b"IN", token, player.ssrc, name), (address, host_port + accepted))
        for link, word, _, sender in player.wait(0.2):
            if word == b"OK" and accepted < 2 and link is player.links[accepted]:
                accepted, due = accepted + 1, 0
                if accepted == 2:
                    player.peer = sender
                    say("connected")
            elif word == b"BY":
                token, accepted = random.randrange(1 << 32), 0


def crowd(address, port, count):
    for number in range(count):
        open_port(0).sendto(command(b"IN", random.randrange(1 << 32), number + 1, f"Nobody {number + 1}"), (address, port))
        time.sleep(0.02)
    say("done")


def stranger(address, port, name, token, ssrc):
    links = [open_port(0), open_port(0)]
    say("ready")
    while not select.select([sys.stdin], [], [], 0.002)[0]:
        note = struct.pack(">BBHII", 0x80, 0x61, random.randrange(65536), 0, ssrc) + b"\x03\x90\x01\x01"
        datagram = random.choice([
            command(b"BY", token, ssrc), command(b"BY", 0, 0), command(b"OK", token, ssrc, name),
            command(b"NO", token, ssrc), command(b"IN", token, ssrc, name),
            command(b"IN", random.randrange(1 << 32), ssrc, name), command(b"IN", token, ssrc, name[:-1]), note,
            b"\xFF\xFFCK" + struct.pack(">IBxxx", ssrc, random.randrange(3)) + random.randbytes(24),
            random.randbytes(random.randrange(1400))])
        if random.randrange(4) == 0:
            datagram = datagram[:random.randrange(len(datagram) + 1)]
        side = random.randrange(2)
        for _ in range(random.randrange(1, 3)):
            links[side].sendto(datagram, (address, port + side))
        for ready in select.select(links, [], [], 0)[0]:
            answer = ready.recv(2000)
            if answer[:2] != b"\xFF\xFF" or answer[2:4] == b"OK":
                say(f"heard {answer.hex(' ')}")
    say("done")


def relay(address, port):
    clients = [None, None]
    inside = [open_port(7000), open_port(7001)]
    outside = [open_port(7200), open_port(7201)]
    dropped, clocks, is_dropping = [0, 0], 0, True
    random.seed(1)
    say("ready")
    while True:
        for ready in select.select([*inside, *outside, sys.stdin], [], [])[0]:
            if ready is sys.stdin:
                if not sys.stdin.readline():
                    return
                is_dropping = False
                say(f"dropped {dropped[0]} {dropped[1]}")
                continue
            datagram, sender = ready.recvfrom(2000)
            from_client = ready in inside
            side = (inside if from_client else outside).index(ready)
            if from_client:
                clients[side] = sender
            if datagram[:4] == b"\xFF\xFFCK":
                clocks += 1
                if is_dropping and clocks % 5 == 0:
                    continue
            elif datagram[:2] != b"\xFF\xFF" and is_dropping and random.randrange(100) == 0:
                dropped[0 if from_client else 1] += 1
                continue
            if from_client:
                outside[side].sendto(datagram, (address, port + side))
            elif clients[side]:
                inside[side].sendto(datagram, clients[side])


ROLE, *ARGUMENTS = sys.argv[1:]
if ROLE == "device":
    device(int(ARGUMENTS[0]), ARGUMENTS[1])
elif ROLE == "app":
    app(int(ARGUMENTS[0]), ARGUMENTS[1], ARGUMENTS[2], int(ARGUMENTS[3]))
elif ROLE == "crowd":
    crowd(ARGUMENTS[0], int(ARGUMENTS[1]), int(ARGUMENTS[2]))
elif ROLE == "relay":
    relay(ARGUMENTS[0], int(ARGUMENTS[1]))
else:
    stranger(ARGUMENTS[0], int(ARGUMENTS[1]), ARGUMENTS[2], int(ARGUMENTS[3], 16), int(ARGUMENTS[4], 16))
