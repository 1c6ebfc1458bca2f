"""Shows what passes between an agent and its appliance.

Both run on this machine, the agent as a service that thinks the folder of this run to be its
machine: the accounts that it changes are only there.
"""

import signal
import sys
from pathlib import Path
from urllib.parse import quote
from uuid import uuid4

from installed import SERVICE, Failure, installed, say, wait_for

INTERRUPTIONS = signal.SIGINT, signal.SIGTERM, signal.SIGHUP


def title(text):
    print(f"\n{text}", flush=True)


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
    machine.offer_session(appliance, f'#!/bin/sh\necho "$2" >{invitation}\nexit\n')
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
    with installed(build, report=say) as (machine, appliance):
        show(machine, appliance)
    print("\nAll of it worked.")


if __name__ == "__main__":
    try:
        main(Path(sys.argv[1]).resolve())
    except Failure as failure:
        sys.exit(f"\nThat didn't work: {failure}")
    except KeyboardInterrupt:
        sys.exit(130)
