"""The agent as it is installed, beside an appliance of its own.

It runs as a service that thinks a temporary folder to be its machine.
"""

import json
import os
import shutil
import signal
import subprocess
import sys
import tempfile
import time
from contextlib import contextmanager, suppress
from hashlib import sha256
from pathlib import Path
from queue import Empty, Queue
from threading import Thread

SOURCE = Path(__file__).resolve().parent.parent
sys.path.insert(0, str(SOURCE / "tests/appliance"))

from words import tell  # noqa: E402

PATIENCE = 60  # seconds
SERVICE = "harlen-client"


class Failure(Exception):
    pass


def say(text):
    print("  " + text.replace("\n", "\n  "), flush=True)


def run(*command, **options):
    done = subprocess.run([*map(str, command)], capture_output=True, text=True, **options)
    if done.returncode != 0:
        raise Failure(f"{Path(command[0]).name} failed with {done.returncode}: {done.stderr}")
    return done.stdout


def wait_for(what, find):
    end = time.monotonic() + PATIENCE
    while not (found := find()):
        if time.monotonic() > end:
            raise Failure(f"{what} is missing")
        time.sleep(0.1)
    return found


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
        self.agent = folder / "agent"
        self.log = folder / "log"
        self.shadow = folder / "system/etc/shadow"
        self._keys = build / "keys"
        self._environment = os.environ | {"HARLEN_HOST_ROOT": str(folder)}

        # The folder of the rules. From the one above root would leave a list in the build.
        run("cmake", "--install", build / "deploy", "--prefix", self.agent)
        self.write("machine.json", '{"sessions": []}')
        self.write("system/etc/passwd", "alice:x:1000:1000::/:/bin/sh\n")
        self.write("system/etc/group", "alice:x:1000:\n")
        self.write("system/etc/shadow", "alice:old:19000:0:99999:7:::\n")
        self.write("system/etc/harlen/tavlo.ini",
                   f"[tavlo/agent]\noutput={self.log}\ncategory.ALL=Info\n")
        for real in "etc/os-release", "etc/resolv.conf", "proc", "sys":
            (folder / "system" / real).symlink_to("/" + real)
        (folder / "trust/publishers").mkdir(parents=True)
        shutil.copy(self._keys / "publisher.pem", folder / "trust/publishers")

    def write(self, name, content):
        path = self.folder / name
        path.parent.mkdir(parents=True, exist_ok=True)
        path.write_text(content)
        return path

    def belong_to(self, port, authority):
        run(SOURCE / "tools/vorla-sign", "site", self._keys / "site.key",
            self.agent / "server.lic", "COMPANY=demo", "PRODUCT=tolvane", "WWWHOST=localhost",
            f"HOSTS=localhost:{port}", "ACCEPT_CODE_SIGNING_CERT_SUBJECTS=/O=Development;",
            "--authorities", authority)

    def sign(self, program):
        run(SOURCE / "tools/vorla-sign", "installer", self._keys / "publisher.key",
            self._keys / "publisher.pem", program)

    def offer_session(self, appliance, script):
        """The appliance gives the agent this program to enter sessions with."""
        program = self.write("client.run", script)
        self.sign(program)
        content = program.read_bytes()
        answer = self.folder / "answer"
        answer.write_bytes(f"0 Successful\nclient.run\n{sha256(content).hexdigest()}\n".encode()
                           + content)
        appliance.do({"answer": 200, "file": str(answer)}, on="/get_wqc")

    def supervisor(self):
        return running(self.agent / "harlen-services", env=self._environment,
                       stderr=self.log.open("a"))

    def run(self, program, *arguments):
        return run(self.agent / program, *arguments, env=self._environment)


@contextmanager
def installed(build, report=lambda text: None):
    """The machine, with the service registered but not running, and its appliance, whose events are
    told to `report`."""
    with (tempfile.TemporaryDirectory(prefix="harlen-") as folder,
          running(sys.executable, "-B", SOURCE / "tests/appliance", "--json",
                  stdin=subprocess.PIPE, stdout=subprocess.PIPE) as process):
        machine = Machine(Path(folder), build)
        appliance = Appliance(process, report)
        listening = appliance.wait("listening")
        machine.belong_to(listening["port"], listening["authority"])
        machine.run("harlen-services", "install", SERVICE, machine.agent / "harlen-client",
                    "--service", SERVICE)
        try:
            yield machine, appliance
        except Failure:
            print("\nThe agent's log ends so:",
                  *machine.log.read_text(errors="replace").splitlines()[-30:],
                  sep="\n", file=sys.stderr)
            raise
