#!/usr/bin/python3
"""A stranger that sends all the time. Arguments: the hub's address, its port for Network MIDI 2.0, and the time in
seconds.

From 100 ports it sends discovery requests, clock requests, long datagrams with unknown commands, invitations under ever
new names, and random bytes.
"""

import random
import socket
import struct
import sys
import time


WHO_IS_THERE = bytes([0x37, 1, 0, 0])  # in the program's own protocol
WHAT_TIME_IS_IT = b"\xFF\xFFCK" + struct.pack(">IBxxx24x", 77, 0)  # in RTP-MIDI


def make_invitation(number):
    name = f"Nobody {number % 1000:03}".encode().ljust(12, b"\0")
    return b"MIDI" + bytes([1, len(name) // 2, len(name) // 4, 0]) + name + name


def main():
    address, midi2_port, seconds = sys.argv[1], int(sys.argv[2]), float(sys.argv[3])
    links = [socket.socket(socket.AF_INET, socket.SOCK_DGRAM) for _ in range(100)]
    begin = time.monotonic()
    number = 0
    while time.monotonic() < begin + seconds:
        number += 1
        said = [(WHO_IS_THERE, 37000), (WHAT_TIME_IS_IT, 5004),
                (random.randbytes(random.randrange(1400)), random.choice((37000, 5004, 5005, midi2_port)))]
        if number % 20 == 0:
            said += [(make_invitation(number), midi2_port), (b"MIDI" + bytes([0x55, 0, 0, 0]) * 15000, midi2_port)]
        for datagram, port in said:
            links[number % len(links)].sendto(datagram, (address, port))
            call(address)
        time.sleep(max(0, begin + number / 300 - time.monotonic()))


def call(address):
    """Sends random bytes instead of beginning a session."""
    try:
        with socket.create_connection((address, 37000), 1) as link:
            link.sendall(random.randbytes(random.randrange(1400)))
    except OSError:
        pass


if __name__ == "__main__":
    main()
