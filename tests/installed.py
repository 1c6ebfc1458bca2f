"""The agent as it is installed, beside an appliance of its own.

It runs as a service that thinks a temporary folder to be its machine. All of it is for root.
"""

import json
import os
import re
import signal
import socket
import subprocess
import sys
import tempfile
import time
from contextlib import contextmanager, suppress
from hashlib import sha256
from pathlib import Path
from queue import Empty, Queue
from select import select
from threading import Thread

SOURCE = Path(__file__).resolve().parent.parent
sys.path[:0] = [str(SOURCE / "tests/appliance"), str(SOURCE / "deploy")]

import make_installer  # noqa: E402
from words import tell  # noqa: E402

tempfile.tempdir = "/var/tmp"  # hardened machines start no programs from /tmp
PATIENCE = 60  # seconds
SERVICE = "harlen-client"

# With this configuration the agent connects again without much delay.
PROMPT = {"connectionType": 1, "serverPingFrequency": 60, "activeHarlenClientCount": 1,
          "totalHarlenClientCount": 1, "minimumReconnectDelay": 1,
          "serverConnectionsPerSecond": 1000000}


class Failure(Exception):
    pass


def say(text):
    print("  " + text.replace("\n", "\n  "), flush=True)


def run(*command, **options):
    done = subprocess.run([*map(str, command)], capture_output=True, text=True, **options)
    if done.returncode != 0:
        raise Failure(f"{Path(command[0]).name} failed with {done.returncode}: "
                      f"{done.stdout}{done.stderr}")
    return done.stdout


def wait_for(what, find):
    end = time.monotonic() + PATIENCE
    while not (found := find()):
        if time.monotonic() > end:
            raise Failure(f"{what} is missing")
        time.sleep(0.1)
    return found


def versions(build):
    """What this build calls itself, and what the next commit and the next release would."""
    number, revision, date = re.findall("=(.*)", (build / "deploy/build").read_text())
    head, _, last = number.rpartition(".")
    return (f"{number};{revision};{date};", f"{number};next;{date};",
            f"{head}.{int(last) + 1};{revision};{date};")


@contextmanager
def running(*command, **options):
    """A process that Ctrl+C doesn't reach, so that it ends in good order, with all that it has
    started."""
    process = subprocess.Popen([*map(str, command)], start_new_session=True, text=True, **options)
    try:
        yield process
    finally:
        process.terminate()
        process.send_signal(signal.SIGCONT)  # in case it has been halted
        try:
            process.wait(PATIENCE)
        except subprocess.TimeoutExpired:
            pass
        finally:
            with suppress(ProcessLookupError):
                os.killpg(process.pid, signal.SIGKILL)
            process.wait()


@contextmanager
def desktop():
    """The name of an X display, for those who ask only whether it is there."""
    number = os.getpid()
    with socket.socket(socket.AF_UNIX) as server:
        server.bind(f"\0/tmp/.X11-unix/X{number}")
        server.listen()
        yield f":{number}"


class Appliance:
    def __init__(self, process, report):
        self.process = process
        self._report = report
        self._events = Queue()
        Thread(target=self._read, daemon=True).start()

    def _read(self):
        for line in self.process.stdout:
            self._events.put(json.loads(line))

    def do(self, *actions, on=None):
        self.tell({"do": actions} | ({"on": on} if on else {}))

    def tell(self, command):
        print(json.dumps(command), file=self.process.stdin, flush=True)

    def welcome(self, key, configuration):
        """What an agent gets when it logs in."""
        self.do({"send": "thinHarlenAuthenticateSuccess", "key": key, "updateToken": "token"},
                {"send": "thinHarlenConfigUpdate", "configuration": configuration},
                {"send": "thinHarlenRequestStatsUpdate"}, on="thinHarlenAuthenticate")

    def order(self, upgrade, behavior=0):
        """Wants its agent to be what this file installs."""
        self.do("answer 101", {"build": str(upgrade)}, on="asksForBuild")
        self.do({"install": str(upgrade), "behavior": behavior}, "close", on="needsUpdate")
        self.do({"send": "thinVersioningBeginUpgrade", "reset": 1,
                 "protocol": "tolvane support desk harlen client upgrade"})

    def news(self):
        """What has happened since the last look."""
        while not self._events.empty():
            yield self._events.get()

    def wait(self, name):
        """Tells what happens until this does."""
        end = time.monotonic() + PATIENCE
        while True:
            try:
                event = self._events.get(timeout=max(0, end - time.monotonic()))
            except Empty:
                raise Failure(f"the appliance waits in vain for {name}") from None
            if event["event"] not in ("listening", "done"):
                self._report(tell(event))
            if event["event"] in ("complaint", "error"):
                raise Failure("that was a mistake")
            if event["event"] == name:
                return event


class Machine:
    """What the agent takes for its machine."""

    def __init__(self, folder, build):
        self.folder = folder
        self.base = folder / "system/opt/harlen"
        self.agent = self.base / "agent"
        self.last_version = self.base / "agent.other"  # while another one is being installed
        self.data = self.base / "data"
        self.log = folder / "system/var/log/harlen.log"
        self.installer_log = self.log.with_name("harlen-installer.log")
        self.shadow = folder / "system/etc/shadow"
        self.build = build
        self.keys = build / "keys"  # the publisher's
        self._started = []
        self._environment = os.environ | {"HARLEN_HOST_ROOT": str(folder)}

        # Right after its start a machine installs no upgrades.
        self.write("machine.json", '{"sessions": [], "uptime": 3600}')
        self.write("system/etc/passwd", "alice:x:1000:1000::/:/bin/sh\n")
        self.write("system/etc/group", "alice:x:1000:\n")
        self.write("system/etc/shadow", "alice:old:19000:0:99999:7:::\n")
        for real in "etc/os-release", "etc/resolv.conf", "proc", "sys":
            (folder / "system" / real).symlink_to("/" + real)

    def write(self, name, content):
        path = self.folder / name
        path.parent.mkdir(parents=True, exist_ok=True)
        path.write_text(content)
        return path

    def make_site(self, port, authority, host="localhost", company="demo"):
        run(SOURCE / "tools/vorla-sign", "site", self.build / "keys/site.key",
            self.folder / "server.lic", f"COMPANY={company}", "PRODUCT=tolvane", f"WWWHOST={host}",
            f"HOSTS={host}:{port}", "ACCEPT_CODE_SIGNING_CERT_SUBJECTS=/O=Development;",
            "--authorities", authority)

    def make_installer(self, name, version=None, change=lambda folder: None, parameters=()):
        """One that appliances can send. `change` gets the folder of what it will install."""
        file = self.folder / name
        options = make_installer.parse_options(
            [str(self.build), str(file), "--site", str(self.folder / "server.lic"),
             "--publisher", str(self.keys / "publisher.pem"), *parameters])
        with tempfile.TemporaryDirectory() as folder:
            make_installer.fill(Path(folder), options)
            if version:
                names = "build_version", "build_revision", "build_date"
                (Path(folder) / "build").write_text(
                    "".join(f"{name}={value}\n" for name, value in zip(names, version.split(";"))))
            change(Path(folder))
            make_installer.pack(Path(folder), file)
        self.sign(file)
        return file

    def sign(self, program):
        run(SOURCE / "tools/vorla-sign", "installer", self.keys / "publisher.key",
            self.keys / "publisher.pem", program)

    def offer_session(self, appliance, script):
        """The appliance gives the agent this program to enter sessions with."""
        program = self.write("client.run", script)
        self.sign(program)
        content = program.read_bytes()
        answer = self.folder / "answer"
        answer.write_bytes(f"0 Successful\nclient.run\n{sha256(content).hexdigest()}\n".encode()
                           + content)
        appliance.do({"answer": 200, "file": str(answer)}, on="/get_wqc")

    def install(self, file, *arguments):
        return run(file, *arguments, env=self._environment).strip()

    def start(self, program=None, *arguments):
        """Starts the agent as the machine does, or another program that goes on alone."""
        with self.installer_log.open("a") as log:
            self._started.append(subprocess.Popen(
                [program or self.agent / "harlen-services", *arguments],
                env=self._environment, stdout=subprocess.DEVNULL, stderr=log, start_new_session=True))
        return self._started[-1]

    def registrations(self):
        """What the machine knows of the agent."""
        places = ("products.json", "services", "trust", "system/etc/xdg/autostart/harlen-ui.desktop",
                  "system/usr/share/applications/harlen-screen.desktop",
                  "system/usr/share/applications/harlen-url-harlen-demo.desktop")
        return [place for place in places if (self.folder / place).exists()]

    def run(self, program, *arguments, **variables):
        return run(self.agent / program, *arguments, env=self._environment | variables)

    def processes(self, program=""):
        """Those that run a program of the agent."""
        for path in Path("/proc").glob("[0-9]*/exe"):
            with suppress(OSError):
                file = path.readlink()
                if self.base.resolve() in file.parents and program in file.name:
                    yield int(path.parent.name)

    @property
    def supervisor(self):
        return next(self.processes("harlen-services"))

    def end(self):
        """As when its power fails."""
        def scripts():  # of the installer
            for path in Path("/proc").glob("[0-9]*/cmdline"):
                with suppress(OSError):
                    if f"{self.folder}/".encode() in path.read_bytes():
                        yield int(path.parent.name)

        while processes := {*self.processes(), *scripts()}:
            for process in processes:
                with suppress(ProcessLookupError):
                    end = os.pidfd_open(process)
                    os.kill(process, signal.SIGKILL)
                    select([end], [], [])  # its locks are free then
                    os.close(end)
            for process in self._started:
                process.poll()


@contextmanager
def machine_and_appliance(build, report=lambda text: None):
    """A machine without an agent, and the appliance whose site it belongs to. The appliance's
    events are told to `report`."""
    with (tempfile.TemporaryDirectory(prefix="harlen-") as folder,
          running(sys.executable, "-B", SOURCE / "tests/appliance", "--json",
                  stdin=subprocess.PIPE, stdout=subprocess.PIPE) as process):
        machine = Machine(Path(folder), build)
        appliance = Appliance(process, report)
        listening = appliance.wait("listening")
        machine.appliance = listening["port"], listening["authority"]
        machine.make_site(*machine.appliance)
        try:
            yield machine, appliance
        except Failure:
            for log in machine.installer_log, machine.log:
                if log.exists():
                    print(f"\n{log.name} ends so:",
                          *log.read_text(errors="replace").splitlines()[-30:],
                          sep="\n", file=sys.stderr)
            raise
        finally:
            machine.end()


@contextmanager
def installed(build, report=lambda text: None):
    """The same with the agent, which runs."""
    with machine_and_appliance(build, report) as (machine, appliance):
        machine.install(machine.make_installer("setup.run"))
        yield machine, appliance
