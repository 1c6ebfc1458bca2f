"""An appliance for this machine, to try the agent against.

It accepts every agent, configures it, asks for its statistics and prints what it says. Type
commands to make it do more, for instance

    send thinAccountDiscovery jobId=1
    cut

A test runs it with --json and gets each event as a JSON object on a line of its own:

    {"event": "listening", "port": 40123, "authority": "/tmp/appliance-x/authority.pem"}
    {"event": "connected", "connection": 1}
    {"event": "upgrade", "connection": 1, "host": "localhost", "company": ""}
    {"event": "thinHarlenUnharl", "connection": 1, "request": 0, "compressed": false, "reason": ""}

An event is named after the message that arrives, or the path of a web request. The others are the
first three above, "closed", "complaint" (the agent broke the protocol: tests should fail), "error"
(a command was wrong) and "done" (with a command).

Told to upgrade, an agent connects once more and "asksForBuild". It finds its own "good", is
"leaving" because it may not upgrade now, or "needsUpdate":

    {"on": "asksForBuild", "do": ["answer 101", "build setup.run"]}
    {"on": "needsUpdate", "do": ["install setup.run", "close"]}
    {"send": "thinVersioningBeginUpgrade",
     "protocol": "tolvane support desk harlen client upgrade", "reset": 0}

Commands may be JSON too. They are for the newest connection, unless "connection" names another:

    {"send": "thinHarlenUnharl", "reason": "retired"}
    {"do": ["send thinHarlenRequestStatsUpdate", "close"], "connection": 1}
    {"on": "upgrade", "do": ["answer 503"]}
    {"once": "thinHarlenAuthenticate", "do": ["send thinHarlenAuthenticateFailure reason=no"]}

What stands together in a "do" leaves in one write. "on" says what to do whenever an event happens,
in place of what was done before; "once" only the next time, or the time after an earlier "once".

Nobody can connect for two seconds after {"refuse": 2}.
"""

import argparse
import asyncio
import json
import signal
import ssl
import sys
import tempfile
import threading
from contextlib import suppress
from pathlib import Path

import certificates
from connection import Connection
from messages import MESSAGES
from script import Script
from session import Session
from upgrade import Upgrade
from words import tell


def describe_commands():
    actions = "\n".join(f"  {name:8}{' '.join(getattr(doer, name).__doc__.split())}"
                        for doer in (Connection, Session, Upgrade) for name in doer.ACTIONS)
    messages = "\n".join(" ".join(("  " + message.name, *message.fields)) for message in MESSAGES)
    return (f"actions:\n{actions}\n\nmessages of both sides and their fields "
            f"(records.py lists those of configuration and statistics):\n{messages}")


def parse_options():
    parser = argparse.ArgumentParser(
        "appliance", description=__doc__, epilog=describe_commands(),
        formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--port", type=int, default=0, help="the port to listen on (any free one)")
    parser.add_argument("--json", action="store_true",
                        help="print JSON, and end when the input does")
    parser.add_argument("--certificates", type=Path, metavar="FOLDER",
                        help="a folder with authority.pem, server.pem and server.key, which are "
                             "made there if missing (new ones every time)")
    parser.add_argument("--names", nargs="+", default=["localhost", "127.0.0.1"],
                        help="the host names to make the certificate for (localhost and 127.0.0.1)")
    return parser.parse_args()


def read_commands(loop, command, end):
    # sys.stdin can't be closed at exit while another thread reads from it.
    with open(0, closefd=False) as commands, suppress(RuntimeError):  # raised if it has ended
        for line in commands:
            if line.strip():
                loop.call_soon_threadsafe(command, line)
    loop.call_soon_threadsafe(end)


async def run(options, folder):
    tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    tls.load_cert_chain(folder / "server.pem", folder / "server.key")

    def report(event):
        print(json.dumps(event) if options.json else tell(event), flush=True)

    async def listen(port):
        return await asyncio.start_server(script.accept, "127.0.0.1", port, ssl=tls)

    async def listen_again():
        nonlocal server
        if not server.is_serving():
            server = await listen(port)

    def refuse(seconds):
        server.close()
        loop.call_later(seconds, lambda: tasks.add(loop.create_task(listen_again())))

    loop = asyncio.get_running_loop()
    tasks = set()  # the loop forgets them
    script = Script(report, refuse)
    server = await listen(options.port)
    port = server.sockets[0].getsockname()[1]
    report({"event": "listening", "port": port, "authority": str(folder / "authority.pem")})

    def command(line):
        script.command(line)
        if options.json:
            report({"event": "done"})

    ended = asyncio.Event()
    for number in signal.SIGINT, signal.SIGTERM:
        loop.add_signal_handler(number, ended.set)
    threading.Thread(target=read_commands, daemon=True, args=(
        loop, command, ended.set if options.json else lambda: None)).start()
    await ended.wait()


def main():
    options = parse_options()
    with tempfile.TemporaryDirectory(prefix="appliance-") as temporary:
        folder = options.certificates or Path(temporary)
        try:
            if not (folder / "server.pem").exists():
                folder.mkdir(parents=True, exist_ok=True)
                certificates.make(folder, options.names)
            asyncio.run(run(options, folder))
        except (OSError, OverflowError) as error:
            sys.exit(error)


main()
