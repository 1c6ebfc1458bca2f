"""What the appliance does, and when."""

import json
import shlex
from functools import partial
from itertools import count

from connection import Connection

# What it does of itself when one of these things happens.
MANNERS = {
    "upgrade": [{"answer": 101}],
    "thinControlPing": [{"echo": "thinControlPong"}],
    "thinHarlenAuthenticate": [
        {"send": "thinHarlenAuthenticateSuccess", "key": "", "updateToken": "update-token"},
        {"send": "thinHarlenConfigUpdate", "configuration": {
            "connectionType": 1,
            "serverPingFrequency": 60,
            "statsUpdateAttributes": ["computerName", "operatingSystem", "CPU", "disk", "uptime",
                                      "networkInterfaces", "consoleUser"]}},
        {"send": "thinHarlenRequestStatsUpdate"},
    ],
}


def parse(line):
    """Reads a command: a JSON object, or the same in words: send thinControlQuit reason=bye"""
    if line.startswith("{"):
        return json.loads(line)
    action, *words = shlex.split(line)
    argument = words.pop(0) if words and "=" not in words[0] else None
    fields = dict(word.split("=", 1) for word in words)
    return {action: argument} | {
        name: json.loads(value) if value[:1] in ("{", "[") else value
        for name, value in fields.items()}


class Script:
    def __init__(self, report):
        self._report = report
        self._manners = dict(MANNERS)
        self._connections = {}
        self._numbers = count(1)

    async def accept(self, reader, writer):
        number = next(self._numbers)
        happened = partial(self._happened, number)
        self._connections[number] = Connection(reader, writer, happened)
        happened("connected")
        try:
            await self._connections[number].serve()
        finally:
            happened("closed")
            del self._connections[number]

    def command(self, line):
        """Does what the line says now, on the newest connection unless it names another, or
        keeps it for later: {"on": EVENT, "do": [ACTION, ...]}"""
        try:
            command = parse(line)
            if "on" in command:
                self._manners[command["on"]] = command["do"]
            else:
                number = int(command.pop("connection", max(self._connections, default=0)))
                self._perform(number, command)
        except (ValueError, LookupError) as error:
            self._report({"event": "error", "text": f"{line.strip()}: {error!r}"})

    def _happened(self, number, event, **details):
        self._report({"event": event, "connection": number} | details)
        for action in self._manners.get(event, ()):
            self._perform(number, action)

    def _perform(self, number, action):
        if number not in self._connections:
            self._report({"event": "error", "text": f"{action}: there is no such connection"})
            return
        try:
            self._connections[number].perform(action)
        except Exception as error:  # A slip in a command is no reason to end the appliance.
            self._report({"event": "error", "text": f"{action}: {error!r}"})
