"""Changes of cables, network cards and addresses, and sleeping computers."""

import os
import signal
import subprocess
import time

from evening.computers import computers, read


def plug_cable(number, is_plugged):
    read("switch", "ip", "link", "set", f"port{number}", "up" if is_plugged else "down")


def lose_cable(number, seconds):
    plug_cable(number, False)
    time.sleep(seconds)
    plug_cable(number, True)


def sleep(hub, number, seconds, while_asleep=lambda: None):
    """Stops all programs of the hub's computer, and its network."""
    with hub.life:  # No command is sent to the hub meanwhile.
        hub.sleeps += 1
        sleep_now(hub, number, seconds, while_asleep)


def sleep_now(hub, number, seconds, while_asleep):
    plug_cable(number, False)
    read(hub.name, "sh", "-c", "kill -STOP -1")
    time.sleep(seconds)
    while_asleep()
    read(hub.name, "sh", "-c", "kill -CONT -1")
    with open(f"{hub.folder()}.pid", encoding="utf-8") as file:
        target = f"--target\0{file.read().strip()}\0"
    for process in filter(str.isdigit, os.listdir("/proc")):  # nsenter was stopped together with its command
        try:
            with open(f"/proc/{process}/cmdline", encoding="utf-8") as file:
                if target in file.read():
                    os.kill(int(process), signal.SIGCONT)
        except OSError:
            pass  # The process has just ended.
    plug_cable(number, True)


def plug_card(hub, number, card):
    """Plugs in a network card. The second card is used only while the first one is out."""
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


def move(hub, address):
    """Gives a hub the address 10.66.0.ADDRESS. The computer announces the new address to all others, as other systems
    do."""
    read(hub.name, "sh", "-c", f"""
        add='ip address add 10.66.0.{address}/24 broadcast + dev eth0'
        $add
        ip address delete {hub.find_address()}/24 dev eth0
        $add # The second address of a card goes with the first one.
        ip route add default dev eth0
        echo 1 > /proc/sys/net/ipv4/conf/eth0/arp_notify
        ip link set eth0 address $(ip -oneline link show eth0 | sed 's/.*ether \([^ ]*\).*/\1/')""")


def swap_addresses(hubs):
    numbers = [hub.find_address().rpartition(".")[2] for hub in hubs]
    for hub, number in zip(hubs, reversed(numbers)):
        move(hub, number)


def lose_packets(hubs, percent):
    for hub in hubs:
        hub.longest_silence = 3000 if percent > 0 else 1000  # because lost packets are sent again
        rules = "flush ruleset\n"
        if percent > 0:
            rules += ("table netdev bad {\nchain incoming {\ntype filter hook ingress device eth0 priority 0;\n"
                      f"numgen random mod 100 < {percent} drop\n}}\n}}\n")
        result = subprocess.run(computers(hub.name, "nft", "-f", "-"), input=rules, text=True, check=False)
        if result.returncode != 0:
            hub.tell_fault("can't lose packets")
