"""Shows what passes between an agent and its appliance.

Both run on this machine, the agent as a service that thinks the folder of this run to be its
machine: the accounts that it changes are only there.
"""

import json
import os
import shutil
import signal
import subprocess
import sys
import tempfile
import time
from contextlib import ExitStack, contextmanager, suppress
from hashlib import sha256
from pathlib import Path
from queue import Empty, Queue
from threading import Thread
from urllib.parse import quote
from uuid import uuid4

SOURCE = Path(__file__).resolve().parent.parent
sys.path.insert(0, str(SOURCE / "tests/appliance"))

from words import tell  # noqa: E402

PATIENCE = 60  # seconds
SERVICE = "harlen-client"
INTERRUPTIONS = signal.SIGINT, signal.SIGTERM, signal.SIGHUP


class Failure(Exception):
    pass


def say(text):
    print("  " + text.replace("\n", "\n  "), flush=True)


def title(text):
    print(f"\n{text}", flush=True)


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
        try:
            process.wait(PATIENCE)
        except subprocess.TimeoutExpired:
            pass
        finally:
            with suppress(ProcessLookupError):
                os.killpg(process.pid, signal.SIGKILL)
            process.wait()


class Appliance:
    def __init__(self, process):
        self._process = process
        self._events = Queue()
        Thread(target=self._read, daemon=True).start()

    def _read(self):
        for line in self._process.stdout:
            self._events.put(json.loads(line))

    def do(self, *actions, on=None):
        command = {"do": actions} | ({"on": on} if on else {})
        print(json.dumps(command), file=self._process.stdin, flush=True)

    def wait(self, name):
        """Tells what happens until this does."""
        end = time.monotonic() + PATIENCE
        while True:
            try:
                event = self._events.get(timeout=max(0, end - time.monotonic()))
            except Empty:
                raise Failure(f"the appliance waits in vain for {name}") from None
            if event["event"] not in ("listening", "done"):
                say(tell(event))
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

    def supervisor(self):
        return running(self.agent / "harlen-services", env=self._environment,
                       stderr=self.log.open("a"))

    def run(self, program, *arguments):
        return run(self.agent / program, *arguments, env=self._environment)


def show_job(machine, appliance):
    title("The appliance has a job for the machine: a script that greets.")
    appliance.do({"send": "thinHarlenDeliverEndpointJob", "job": {
        "type": 1, "id": 1, "script": 'echo "Hello from $(uname -n), which runs $(uname -sr)."'}})
    output = machine.agent / "data/job-output/1-1.log"
    say("The script says: " + wait_for("the job's output", lambda: output.exists()
                                       and output.read_text()).strip())


def show_session(machine, appliance):
    title("Somebody clicks a link to a support session. The agent fetches the program for it.")
    invitation = machine.folder / "invitation"
    program = machine.write("client.run", f'#!/bin/sh\necho "$2" >{invitation}\nexit\n')
    machine.sign(program)
    content = program.read_bytes()
    answer = machine.folder / "answer"
    answer.write_bytes(f"0 Successful\nclient.run\n{sha256(content).hexdigest()}\n".encode()
                       + content)
    appliance.do({"answer": 200, "file": str(answer)}, on="/get_wqc")
    # Once it has reported, the agent knows that links are allowed.
    appliance.do({"send": "thinHarlenConfigUpdate", "configuration": {"isAdHocSpawningEnabled": 1}},
                 {"send": "thinHarlenRequestStatsUpdate"})
    appliance.wait("thinHarlenStatsUpdate")

    session = "session 4711 of the demonstration"
    machine.run("harlen-client", "--launch-session",
                f"harlen-demo:?supportSessionStartInfo={quote(session)}")
    appliance.wait("/get_wqc")
    if wait_for("the session", lambda: invitation.exists() and invitation.read_text()).strip() \
            != session:
        raise Failure("this is another session")
    say(f"The program has started, to enter {session}")


def show_password(machine, appliance):
    title("The appliance gives the account alice a new password, which only the agent can read.")
    before = machine.shadow.read_text()
    request = str(uuid4())
    appliance.do({"send": "thinEphemeralCertificateGet", "requestId": request})
    appliance.wait("thinEphemeralCertificateGot")
    appliance.do({"rotate": {"1": {"username": "alice", "password": "a new one"}},
                  "requestId": request})
    result = appliance.wait("thinAccountRotateResult")
    if result["error"] or result["failures"] or machine.shadow.read_text() == before:
        raise Failure("alice has her old password")
    say("alice has a new password")


def show(machine, appliance):
    with machine.supervisor():
        title("The agent starts as a service and logs in.")
        appliance.wait("thinHarlenAuthenticate")
        title("The appliance wants to know more of the machine.")
        appliance.wait("thinHarlenStatsUpdate")
        show_job(machine, appliance)
        show_session(machine, appliance)
        show_password(machine, appliance)

        title("The service is stopped.")
        machine.run("harlen-services", "stop", SERVICE)
        appliance.wait("closed")
        say("The service is " + machine.run("harlen-services", "status", SERVICE).strip())


def interrupt(*_):
    for number in INTERRUPTIONS:  # the next may not keep us from tidying up
        signal.signal(number, signal.SIG_IGN)
    raise KeyboardInterrupt


def main(build):
    for number in INTERRUPTIONS:
        signal.signal(number, interrupt)
    with ExitStack() as stack:
        folder = Path(stack.enter_context(tempfile.TemporaryDirectory(prefix="harlen-demo-")))
        machine = Machine(folder, build)
        process = stack.enter_context(running(
            sys.executable, "-B", SOURCE / "tests/appliance", "--json",
            stdin=subprocess.PIPE, stdout=subprocess.PIPE))
        appliance = Appliance(process)
        listening = appliance.wait("listening")
        machine.belong_to(listening["port"], listening["authority"])
        machine.run("harlen-services", "install", SERVICE, machine.agent / "harlen-client",
                    "--service", SERVICE)
        try:
            show(machine, appliance)
        except Failure:
            print("\nThe agent's log ends so:", *machine.log.read_text().splitlines()[-30:],
                  sep="\n", file=sys.stderr)
            raise
    print("\nAll of it worked.")


if __name__ == "__main__":
    try:
        main(Path(sys.argv[1]).resolve())
    except Failure as failure:
        sys.exit(f"\nThat didn't work: {failure}")
    except KeyboardInterrupt:
        sys.exit(130)
