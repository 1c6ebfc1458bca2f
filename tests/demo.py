"""Shows what passes between an agent and its appliance.

Both run on this machine, the agent as a service that thinks the folder of this run to be its
machine: the accounts that it changes are only there.
"""

import signal
import sys
from pathlib import Path
from urllib.parse import quote
from uuid import uuid4

from installed import PROMPT, Failure, desktop, machine_and_appliance, say, versions, wait_for

KEY = "the agent's key"
CONFIGURATION = PROMPT | {
    "isAdHocSpawningEnabled": 1,
    "statsUpdateAttributes": ["computerName", "operatingSystem", "CPU", "disk", "uptime",
                              "networkInterfaces", "consoleUser"]}
INTERRUPTIONS = signal.SIGINT, signal.SIGTERM, signal.SIGHUP


def title(text):
    print(f"\n{text}", flush=True)


def show_job(machine, appliance):
    title("The appliance has a job for the machine: a script that greets.")
    appliance.do({"send": "thinHarlenDeliverEndpointJob", "job": {
        "type": 1, "id": 1, "script": 'echo "Hello from $(uname -n), which runs $(uname -sr)."'}})
    output = machine.data / "job-output/1-1.log"
    say("The script says: " + wait_for("the job's output", lambda: output.exists()
                                       and output.read_text()).strip())


def show_session(machine, appliance):
    title("Somebody clicks a link to a support session. The agent fetches the program for it.")
    invitation = machine.folder / "invitation"
    machine.offer_session(appliance, f'#!/bin/sh\necho "$2" >{invitation}\nexit\n')
    session = "session 4711 of the demonstration"
    with desktop() as display:
        machine.run("harlen-client", "--launch-session",
                    f"harlen-demo:?supportSessionStartInfo={quote(session)}", DISPLAY=display)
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


def show_upgrade(machine, appliance):
    title("The appliance has another version for the agent: one file, which installs itself.")
    _, version, _ = versions(machine.build)
    appliance.order(machine.make_installer("upgrade.run", version))
    while (login := appliance.wait("thinHarlenAuthenticate"))["version"] != version:
        say("That is the old version, which goes on until the new one is there")
    if login["key"] != KEY:
        raise Failure("the agent has lost its key")
    say("The new version has logged in, with the key of the old one")
    wait_for("the end of the installation", lambda: not machine.last_version.exists())


def show_removal(machine, appliance):
    title("The appliance orders the agent's removal.")
    appliance.do({"send": "thinHarlenUnharl", "reason": "retired"})
    wait_for("the end of the removal", lambda: not machine.base.exists() and
             not [*machine.processes()])
    if left := machine.registrations():
        raise Failure(f"{left} is left")
    say("Its processes, files and registrations are gone")


def show(machine, appliance):
    title("The agent's installer runs. The agent starts as a service and logs in.")
    appliance.welcome(KEY, CONFIGURATION)
    say(machine.install(machine.make_installer("setup.run")))
    appliance.wait("thinHarlenAuthenticate")
    title("The appliance wants to know more of the machine.")
    appliance.wait("thinHarlenStatsUpdate")
    show_job(machine, appliance)
    show_session(machine, appliance)
    show_password(machine, appliance)
    show_upgrade(machine, appliance)
    show_removal(machine, appliance)


def interrupt(*_):
    for number in INTERRUPTIONS:  # the next may not keep us from tidying up
        signal.signal(number, signal.SIG_IGN)
    raise KeyboardInterrupt


def main(build):
    for number in INTERRUPTIONS:
        signal.signal(number, interrupt)
    with machine_and_appliance(build, report=say) as (machine, appliance):
        show(machine, appliance)
    print("\nAll of it worked.")


if __name__ == "__main__":
    try:
        main(Path(sys.argv[1]).resolve())
    except Failure as failure:
        sys.exit(f"\nThat didn't work: {failure}")
    except KeyboardInterrupt:
        sys.exit(130)
