"""Random events at the instruments of a hub. Other hubs must not notice them."""

import time

from evening.computers import BUILD, PEERS, TOP, Program, tell, wait_until
from evening.network import plug_cable

INSTRUMENT = BUILD + "/bench/instrument"
TABLET = 5  # the number of its computer
PRESS, RELEASE = "90 3C 64", "80 3C 00"
LONGEST_BANK = 30  # in s: 60,000 bytes take 19


class Instrument(Program):
    """Knows which of its notes sound. Without `words`, it is an instrument at the JACK server."""

    def __init__(self, hub, name, *words):
        self.hub, self.name, self.sounding, self.heard = hub, name, set(), 0
        self.is_behind_cable, self.starts_before = bool(words), 0
        super().__init__(hub.name, *(words or (INSTRUMENT, name)))

    def hear(self, line):
        try:
            data = bytes.fromhex(line)
        except ValueError:
            return  # a message about its session
        for place, status in enumerate(data):
            key = (status & 15, *data[place + 1:place + 2])
            if status & 0xF0 == 0x90 and data[place + 2:place + 3] != b"\0":
                self.sounding.add(key)
                self.heard += 1
            elif status & 0xE0 == 0x80:
                self.sounding.discard(key)

    def hears(self, player, longest):
        """Returns whether a key of the player is heard here. The player may have to wait for a hub that starts."""
        before, self.starts_before = self.heard, self.hub.starts
        end = time.monotonic() + longest
        while self.heard == before and time.monotonic() < end:
            player.say(PRESS)
            wait_until(lambda: self.heard > before, 2)
        return self.heard > before

    def expect_note(self, player, longest):
        is_heard = self.hears(player, longest)
        if not is_heard:
            self.hub.tell_fault(f'"{self.name}" has not heard "{player.name}" for {longest} s')
        return is_heard

    def expect_silence(self, what, longest):
        begin = time.monotonic()
        if wait_until(lambda: not self.sounding, longest):
            tell(f"{what}: the note ended after {time.monotonic() - begin:.1f} s")
        elif self.is_behind_cable and self.hub.starts != self.starts_before:
            self.sounding.clear()
            tell(f"{what}: a note is on of which the hub knows no more, since it ended meanwhile")
        else:
            self.hub.hung += len(self.sounding)
            self.hub.tell_fault(f'{what}: a note hangs at "{self.name}"')
            self.sounding.clear()


class Rack:
    """The instruments at one hub, with their routes."""

    def __init__(self, hub):
        self.hub = hub
        self.slow = Instrument(hub, "Slow Synth", "python3", TOP + "/bench/evening/slow_instrument.py", "/dev/ttyUSB0")
        self.loader, self.piano, self.module = (Instrument(hub, name) for name in ("Loader", "Piano", "Sound Module"))
        self.insist("-addSerialMIDI", "/dev/ttyUSB0", "Slow Synth")
        self.insist("-setSerialPortBaudrate", "/dev/ttyUSB0", "31250")
        self.join("Loader", "Slow Synth")
        self.join("Piano", "Sound Module")
        # This route carries no notes, but keeps the port open. If a full pseudo-terminal is closed, its last notes are
        # lost.
        self.join("Sound Module", "Slow Synth")

    def insist(self, *words):
        """Repeats a command until it succeeds, because a port may be new and a hub may be restarting."""
        if not wait_until(lambda: "Done" in self.hub.say(*words), 60):
            self.hub.tell_fault(f"refused for 60 s: {' '.join(words)}")

    def join(self, source, target):
        self.insist("-addRoute", source, target)

    def end(self):
        for instrument in (self.slow, self.loader, self.piano, self.module):
            instrument.end()

    def load_bank(self, dice):
        """Sends a bank of sounds to the slow instrument. Meanwhile its cable is pulled out, or its route is switched
        off."""
        if not self.slow.expect_note(self.loader, 60):
            return
        self.loader.say("bank 60000", RELEASE)
        time.sleep(dice.uniform(0, 5))
        if dice.random() < 0.7:
            seconds = dice.uniform(0.1, 8)
            self.slow.say("out")
            time.sleep(seconds)
            self.slow.say("in")
            self.slow.expect_silence(f"{self.hub.name}: a bank of sounds, and the cable out for {seconds:.1f} s", LONGEST_BANK)
        else:
            self.hub.say("-delRoute", "Loader", "Slow Synth")
            self.slow.expect_silence(f"{self.hub.name}: a bank of sounds, and its route off", LONGEST_BANK)
            self.join("Loader", "Slow Synth")

    def cut_route(self, dice):
        if not self.module.expect_note(self.piano, 60):
            return
        time.sleep(dice.uniform(0, 1))
        self.hub.say("-delRoute", "Piano", "Sound Module")
        self.module.expect_silence(f"{self.hub.name}: a route off while a key is down", 5)
        self.piano.say(RELEASE)
        self.join("Piano", "Sound Module")

    def plug_keyboards(self, dice):
        """Plugs in several keyboards. Each plays and is then unplugged."""
        keyboards = [Instrument(self.hub, f"Keyboard {number}") for number in range(1, dice.randrange(2, 6))]
        time.sleep(dice.uniform(0, 2))
        for keyboard in dice.sample(keyboards, len(keyboards)):
            self.hub.say("-addRoute", keyboard.name, "Sound Module")  # The keyboard may not be found yet.
            keyboard.say(PRESS.replace("90", "91"))
            time.sleep(dice.uniform(0, 0.5))
            keyboard.end()
        self.module.expect_silence(f"{self.hub.name}: {len(keyboards)} keyboards came and went", 10)


class Tablet:
    """A tablet that has called the hub by RTP-MIDI. Its computer also has an instrument that the hub has called."""

    name = "tablet"  # the name of its computer

    def __init__(self, hub):
        self.hub, self.hung = hub, 0
        self.fader = Instrument(hub, "Fader Box")
        self.synth = Instrument(self, "Wi-Fi Synth", "python3", PEERS + "rtp_midi_peer.py", "device", "7010", "Wi-Fi Synth")
        self.start_program()
        hub.say("-rtpcAddManualIP", f"10.66.0.{TABLET}:7010 Wi-Fi Synth")
        hub.say("-rtpcConnect", "Wi-Fi Synth")
        for name in ("Tablet", "Wi-Fi Synth"):
            if not wait_until(lambda name=name: self.let_in(name), 60):
                hub.tell_fault(f'"{name}" isn\'t connected after 60 s')

    @property
    def starts(self):
        return self.hub.starts

    def tell_fault(self, text):
        self.hub.tell_fault(text)

    def start_program(self):
        self.hub_address = self.hub.find_address()
        self.program = Instrument(self, "Tablet", "python3", PEERS + "rtp_midi_peer.py", "app", "7000", "Tablet",
                                  self.hub_address, "5004")

    def start_program_again(self):
        """Starts the program again, as its user does when the hub has another address, because it can't find the hub
        itself."""
        self.program.end()
        self.start_program()

    def let_in(self, name):
        self.hub.say("-rtphConnect", "Tablet")
        return "Done" in self.hub.say("-addRoute", "Fader Box", f"To {name}")

    def move_fader(self, is_over):
        """Sends a clock and fader movements all the time, even while the tablet is absent."""
        value = 0
        while not is_over.wait(0.02):
            value = (value + 1) % 128
            self.fader.say("F8", f"B2 07 {value:02X}")

    def has_hub_moved(self):
        return self.hub.find_address() not in (None, self.hub_address)

    def expect_fader(self):
        """Waits until fader movements arrive. The hub may get another address meanwhile."""
        self.synth.expect_note(self.fader, 60)
        if self.has_hub_moved():
            self.start_program_again()
        while not self.program.hears(self.fader, 60):
            if not self.has_hub_moved():
                self.tell_fault(f'"Tablet" has not heard "{self.fader.name}" for 60 s')
                return
            self.start_program_again()

    def vanish(self, dice):
        """Disconnects the tablet for a moment, or until its session ends. A key is released meanwhile."""
        self.expect_fader()
        breaks = self.hub.starts + self.hub.sleeps
        seconds = dice.choice((dice.uniform(1, 5), dice.uniform(10, 20), dice.uniform(40, 60)))
        plug_cable(TABLET, False)
        time.sleep(0.5)
        self.fader.say(RELEASE)
        time.sleep(seconds)
        plug_cable(TABLET, True)
        what = f"the tablet was away for {seconds:.1f} s"
        self.synth.expect_silence(what, 45)
        with self.hub.life:  # The hub can't start or sleep meanwhile.
            is_going_on = breaks == self.hub.starts + self.hub.sleeps and self.hub_address == self.hub.find_address()
            if seconds < 8 and is_going_on:
                self.program.expect_silence(what, 20)
            else:
                self.start_program_again()
        self.expect_fader()
        self.fader.say(RELEASE)

    def end(self):
        self.hub.hung += self.hung
        for instrument in (self.fader, self.synth, self.program):
            instrument.end()
