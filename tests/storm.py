"""Lets a night's worth of faults strike an agent within minutes.

    python3 tests/storm.py BUILD [SECONDS] [SEED]

While the agent is at work its appliance refuses, stalls, cuts and floods, and the service is
stopped and killed. The last third spares the process, so that no new start hides what it piles up.
After each part the agent has to be of use again, with the settings that the appliance gave it last,
and to need no more than before. The same seed brings the same faults.
"""

import json
import os
import re
import signal
import sys
import time
from configparser import ConfigParser
from contextlib import suppress
from pathlib import Path
from random import Random, randrange

from installed import PROMPT, SERVICE, Failure, installed, say, wait_for

from frames import Frame
from messages import MESSAGES

GROWTH = 2048  # KiB of memory that may come by chance
# What the agent obeys even with nonsense in it: it would leave, lose its key, or take no more jobs.
OBEYED = "thinHarlenUnharl", "thinHarlenAuthenticateSuccess", "thinVersioningBeginUpgrade"


class Storm:
    def __init__(self, machine, appliance, supervisor, dice):
        self.machine = machine
        self.appliance = appliance
        self.supervisor = supervisor
        self.dice = dice
        self.line = None  # the connection on which the agent has logged in
        self.fooled = None  # the one on which it has heard nonsense, and may say it back
        self.key = self.system = None  # with which it has done so
        self.keys = []  # that it could have from the appliance
        self.jobs = 0
        appliance.do({"rotate": {"1": {"username": "alice", "password": "new"}}},
                     on="thinEphemeralCertificateGot")
        machine.offer_session(appliance, "#!/bin/sh\nexit\n")
        self.welcome()

    # What the appliance wants of the agent.

    def welcome(self):
        """The agent gets another key every time, and connects again without much delay."""
        self.keys.append(f"{self.dice.getrandbits(128):x}")
        self.appliance.do(
            {"send": "thinHarlenAuthenticateSuccess", "key": self.keys[-1], "updateToken": "token"},
            self.configuration(), on="thinHarlenAuthenticate")

    def configuration(self):
        self.days = self.dice.randrange(100, 200)
        return {"send": "thinHarlenConfigUpdate", "configuration": PROMPT | {
            "statsUpdateAttributes": ["computerName", "CPU", "disk", "networkInterfaces"],
            "droneRespawnInterval": 1440, "proxyDetectInterval": 1440,
            "maximumOfflineDays": self.days}}

    def ask(self, *actions):
        if self.line:
            self.appliance.tell({"do": actions, "connection": self.line})

    def errands(self):
        self.jobs += 1
        return [self.configuration(),
                {"send": "thinHarlenRequestStatsUpdate"},
                {"send": "thinHarlenDeliverEndpointJob",
                 "job": {"type": 1, "id": self.jobs, "script": "echo done"}},
                {"send": "thinHarlenStartSession", "key": "key", "quietMode": 1,
                 "startInformation": "a session that ends as soon as it has begun"},
                {"send": "thinAccountDiscovery", "jobId": "1"},
                {"send": "thinEphemeralCertificateGet",
                 "requestId": f"{self.dice.getrandbits(128):032x}"}]

    # The faults. While one lasts it yields for how long at most, and the service may fall.

    def refuse(self):
        self.appliance.tell({"refuse": 2})
        self.appliance.do("cut")
        yield 3

    def freeze(self):
        """Connections come about, but no handshake ends."""
        self.appliance.do("cut")
        self.appliance.process.send_signal(signal.SIGSTOP)
        yield 8
        self.appliance.process.send_signal(signal.SIGCONT)

    def misbehave(self):
        event, usual, faults = self.dice.choice((
            ("connected", [], ["cut", "close", "raw 00"]),
            ("upgrade", ["answer 101"], [
                "answer 404", "answer 503", "cut", "close", "raw 485454502f312e3120", "stall"])))
        self.appliance.do(self.dice.choice(faults), on=event)
        self.appliance.do(self.dice.choice(("cut", "close")))
        yield 8
        self.appliance.do(*usual, on=event)
        self.appliance.do("cut")

    def stall(self):
        self.appliance.do("stall")
        yield 8
        self.appliance.do("resume")

    def flood(self):
        self.ask(self.dice.choice(self.errands()), f"repeat {self.dice.randrange(300)}")
        yield 1

    def talk_nonsense(self):
        """Well-formed frames with anything in them, then not even that."""
        types = [message.type for message in MESSAGES if message.name not in OBEYED]
        frames = b"".join(
            Frame(self.dice.choice(types), self.dice.randbytes(self.dice.randrange(200)),
                  self.dice.randrange(3)).pack() for _ in range(self.dice.randrange(20)))
        self.fooled = self.line
        self.ask({"raw": (frames + self.dice.randbytes(5000)).hex()})
        yield 3
        self.appliance.do("cut")

    def kill(self):
        os.kill(self.service(), signal.SIGKILL)
        time.sleep(self.dice.random() * 3)
        with suppress(Failure):  # the supervisor has been faster
            self.machine.run("harlen-services", "start", SERVICE)

    def restart(self):
        self.machine.run("harlen-services", "stop", SERVICE)
        self.machine.run("harlen-services", "start", SERVICE)

    APPLIANCE = refuse, freeze, misbehave, stall, flood, talk_nonsense
    MACHINE = kill, kill, restart

    def rage(self, seconds, others=()):
        end = time.monotonic() + seconds
        while time.monotonic() < end:
            self.welcome()
            self.await_login()
            self.ask(*self.dice.sample(self.errands(), self.dice.randrange(6)))
            time.sleep(self.dice.random() * 0.3)
            self.strike(self.dice.choice(self.APPLIANCE + others), others)
        print()

    def strike(self, fault, others=()):
        print(fault.__name__, end=" ", flush=True)
        for longest in fault(self) or ():
            time.sleep(self.dice.random() * longest)
            if others and self.dice.random() < 0.3:
                self.strike(self.dice.choice(others))

    # What has to hold.

    def look(self):
        """The names of what has happened since the last look."""
        events = list(self.appliance.news())
        for event in events:
            if event["event"] == "complaint" and event["connection"] != self.fooled:
                raise Failure(event["text"])
            if event["event"] == "closed" and event["connection"] == self.line:
                self.line = None
                # After some short connections it would take a minute.
                self.machine.start(self.machine.agent / "harlen-client", "--verify-online")
            if event["event"] == "thinHarlenAuthenticate":
                if self.key and (event["key"] not in self.keys
                                    or event["systemId"] != self.system):
                    raise Failure(f"the agent logs in as another: {event}")
                self.line, self.key, self.system = (
                    event[name] for name in ("connection", "key", "systemId"))
        return {event["event"] for event in events}

    def await_login(self):
        wait_for("the agent", lambda: self.look() and False or self.line)

    def service(self):
        """The number of its process."""
        tasks = Path(f"/proc/{self.supervisor}/task")
        return int(wait_for("the service", lambda: "".join(
            children.read_text() for children in tasks.glob("*/children"))))

    def be_of_use(self):
        """The agent does what it is asked for, once on each connection."""
        wanted = {"thinAccountDiscoveryResult", "thinAccountRotateResult"}
        asked = None

        def is_done():
            nonlocal asked
            wanted.difference_update(self.look())
            if self.line != asked:
                asked = self.line
                self.ask(*self.errands())
            output = self.machine.data / f"job-output/1-{self.jobs}.log"
            return not wanted and output.exists() and output.read_text() == "done\n"
        wait_for("an answer", is_done)

    def check_settings(self):
        """The files are whole, and have what came last."""
        for _ in range(2):
            self.restart()
            self.be_of_use()
        if self.key != self.keys[-1]:
            raise Failure("the agent has forgotten its last key")
        settings = self.machine.data / "secure/settings.ini"
        wait_for("the last configuration",
                 lambda: f"\nmax_offline_days={self.days}\n" in settings.read_text())
        for path in self.machine.folder.rglob("*.ini"):
            ConfigParser(interpolation=None).read(path, "utf-8-sig")
        for path in self.machine.folder.glob("*.json"):
            json.loads(path.read_text())

    def check_log(self):
        for log in self.machine.log, self.machine.installer_log:
            for line in log.open(errors="replace"):
                if re.search(r"exit code (?!137)|is ended|Sanitizer|runtime error", line):
                    raise Failure(line)

    def needs(self):
        """The memory in KiB, descriptors and files of the supervisor and the service."""
        for _ in range(3):
            self.be_of_use()
        time.sleep(5)
        # Jobs have output, and when the service ends before them their folders stay until the
        # machine starts again.
        needs = {"files": sum("job-" not in str(path) for path in self.machine.folder.rglob("*"))}
        for name, process in ("supervisor", self.supervisor), ("service", self.service()):
            folder = Path(f"/proc/{process}")
            needs[f"descriptors of the {name}"] = len(os.listdir(folder / "fd"))
            if "san.so" not in (folder / "maps").read_text():  # sanitizers keep what was freed
                memory = re.search(r"Pss_Anon: +(\d+)", (folder / "smaps_rollup").read_text())
                needs[f"memory of the {name}"] = int(memory[1])
        return needs

    def check_needs(self, before):
        """It may take a while until all is done that the appliance has flooded the agent with."""
        def are_met():
            needs = self.needs()
            say(f"{needs}")
            return all(need <= before[name] + (GROWTH if "memory" in name else 0)
                       for name, need in needs.items())
        wait_for("what the agent needed before", are_met)


def main(build, seconds=300, seed=None):
    seed = randrange(10**6) if seed is None else int(seed)
    say(f"The seed is {seed}.")
    with installed(build) as (machine, appliance):
        storm = Storm(machine, appliance, machine.supervisor, Random(seed))
        before = storm.needs()
        say(f"{before}")
        storm.rage(float(seconds) * 2 / 3, Storm.MACHINE)
        storm.check_settings()
        storm.check_needs(before)
        storm.rage(float(seconds) / 3)
        storm.check_needs(before)
        storm.check_settings()
        storm.check_log()


if __name__ == "__main__":
    try:
        main(Path(sys.argv[1]).resolve(), *sys.argv[2:])
    except Failure as failure:
        sys.exit(f"\nThat didn't work: {failure}")
