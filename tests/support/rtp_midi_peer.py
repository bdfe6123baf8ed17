#!/usr/bin/python3
"""Other computers of an RTP-MIDI network, for tests. Written from the tables of the protocol alone. Arguments:

device PORT NAME   Lets everybody in. Plays the MIDI messages that it reads, one a line in hexadecimal, and prints
                   those that it hears, and "connected" and "bye".
stranger ADDRESS PORT NAME TOKEN SSRC
                   Sends all kinds of wrong datagrams to this control port and the one behind it, in the name of a
                   peer of whom it knows everything, until it reads a line. Prints "heard" and the datagram when it is
                   let in or gets MIDI.
relay ADDRESS PORT Stands between a client and that host, at port 7000. Drops 1 % of the MIDI and every fifth
                   question or answer about the clock. After a line it drops nothing more, and prints how much MIDI
                   it has: from the client, from the host."""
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


def device(port, name):
    links = [open_port(port), open_port(port + 1)]
    ssrc, sequence, peer, pending = random.randrange(1, 1 << 32), 0, None, b""
    say("ready")
    while True:
        for ready in select.select([*links, sys.stdin], [], [])[0]:
            if ready is sys.stdin:
                read = os.read(0, 65536)
                if not read:
                    return
                *lines, pending = (pending + read).split(b"\n")
                for line in lines:
                    message = bytes.fromhex(line.decode())
                    header = struct.pack(">BBHII", 0x80, 0x61, sequence, int(time.monotonic() * 10000) & 0xFFFFFFFF, ssrc)
                    sequence = (sequence + 1) & 0xFFFF
                    links[1].sendto(header + bytes([0x80 | len(message) >> 8, len(message) & 255]) + message, peer)
                continue
            datagram, sender = ready.recvfrom(2000)
            word = datagram[2:4]
            if datagram[:2] != b"\xFF\xFF":
                start = 14 if datagram[12] & 0x80 else 13
                say(datagram[start:].hex(" ").upper())
            elif word == b"IN":
                ready.sendto(command(b"OK", struct.unpack(">I", datagram[8:12])[0], ssrc, name), sender)
                if ready is links[1]:
                    peer = sender
                    say("connected")
            elif word == b"CK" and datagram[8] == 0:
                now = struct.pack(">Q", int(time.monotonic() * 10000))
                ready.sendto(b"\xFF\xFFCK" + struct.pack(">IBxxx", ssrc, 1) + datagram[12:20] + now + bytes(8), sender)
            elif word == b"BY":
                say("bye")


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
elif ROLE == "relay":
    relay(ARGUMENTS[0], int(ARGUMENTS[1]))
else:
    stranger(ARGUMENTS[0], int(ARGUMENTS[1]), ARGUMENTS[2], int(ARGUMENTS[3], 16), int(ARGUMENTS[4], 16))
