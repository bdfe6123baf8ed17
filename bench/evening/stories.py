"""Stories about friends that move. Each story is a sequence of moments: a text, the hubs that are affected, and an
action.

Everything follows from the random numbers and from earlier stories.
"""

from evening.network import lose_cable, move, plug_card, pull_card, sleep, swap_addresses

OTHER_NAMES = ("attic", "The Björk Room", "garden", "stage 2", "Zoë", "kitchen")


class Friend:
    """The hub that a story is about, with a new name and a new address that no hub has now.

    Another hub may have had this address before. If so, peers remember that hub at this address.
    """

    def __init__(self, hubs, number, left_addresses, dice):
        self.hub, self.other = dice.sample(hubs, 2)
        self.place = hubs.index(self.hub) + 1  # number of its computer
        taken = [hub.known_name for hub in hubs]
        self.new_name = dice.choice([name for name in (self.hub.name, *OTHER_NAMES) if name not in taken])
        self.new_address = dice.choice((10 + number % 80, *left_addresses[-1:]))

    def take_name(self):
        self.hub.rename(self.new_name)

    def take_address(self):
        move(self.hub, self.new_address)

    def take_both(self):
        self.take_name()
        self.take_address()

    def choose_change(self, dice):
        """Chooses what changes while the hub is absent."""
        return dice.choice((("", lambda: None), (f' as "{self.new_name}"', self.take_name),
                            (f" at {self.new_address}", self.take_address),
                            (f' as "{self.new_name}" at {self.new_address}', self.take_both)))


def get_name(friend, _evening, _dice):
    yield f'gets the name "{friend.new_name}"', [friend.hub], friend.take_name


def get_address(friend, _evening, _dice):
    yield f"gets the address {friend.new_address}", [friend.hub], friend.take_address


def get_both(friend, _evening, _dice):
    yield f'gets the name "{friend.new_name}" and the address {friend.new_address}', [friend.hub], friend.take_both


def change_cards(friend, _evening, dice):
    hub, place = friend.hub, friend.place
    yield "gets a second network card", [hub], lambda: plug_card(hub, place, "eth1")
    if dice.random() < 0.5:
        yield "loses the first card", [hub], lambda: pull_card(hub, "eth0")
        yield "has the first card again", [hub], lambda: plug_card(hub, place, "eth0")
    else:
        seconds = dice.randint(1, 20)
        yield f"has no cable at the first card for {seconds} s", [hub], lambda: lose_cable(place, seconds)
    yield "loses the second card", [hub], lambda: pull_card(hub, "eth1")


def lose_its_cable(friend, _evening, dice):
    seconds = dice.randint(1, 20)
    yield f"has no cable for {seconds} s", [friend.hub], lambda: lose_cable(friend.place, seconds)


def be_killed(friend, _evening, dice):
    text, change = friend.choose_change(dice)
    yield "is killed, and starts anew" + text, [friend.hub], lambda: friend.hub.restart(change, friend.hub.die)


def start_anew(friend, _evening, dice):
    text, change = friend.choose_change(dice)
    yield "ends, and starts anew" + text, [friend.hub], lambda: friend.hub.restart(change)


def fall_asleep(friend, _evening, dice):
    seconds = dice.randint(3, 20)
    text, change = dice.choice((("", lambda: None), (f" and wakes up at {friend.new_address}", friend.take_address)))
    yield f"sleeps for {seconds} s" + text, [friend.hub], lambda: sleep(friend.hub, friend.place, seconds, change)


def swap(friend, _evening, _dice):
    hubs = friend.hub, friend.other
    yield f"swaps addresses with {friend.other.name}", hubs, lambda: swap_addresses(hubs)


def meet_stranger(friend, evening, dice):
    """A stranger claims to be the friend, first while the friend plays, and then also while the friend is absent for a
    moment."""
    old_address = friend.hub.find_address().rpartition(".")[2]
    yield f"gets the address {friend.new_address}", [friend.hub], friend.take_address
    yield ("has a stranger at its old address, who says its name and id", [],
           lambda: evening.invite_stranger(friend.hub, old_address))
    seconds = dice.randint(1, 8)
    yield (f"has no cable for {seconds} s while the stranger is there", [friend.hub],
           lambda: lose_cable(friend.place, seconds))


STORIES = {"name": get_name, "address": get_address, "both": get_both, "cards": change_cards, "cable": lose_its_cable,
           "kill": be_killed, "end": start_anew, "sleep": fall_asleep, "swap": swap, "stranger": meet_stranger}
