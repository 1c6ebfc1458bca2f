"""What the appliance does, and when."""

import json
import re
import shlex
from collections import defaultdict, deque
from functools import partial
from hashlib import sha256
from itertools import count

import languages
from connection import Connection

FIELD = re.compile(r"\w+=")

# Stands for the program in which a support session runs.
SESSION_CLIENT = "#!/bin/sh\nexec sleep 60\n"

# The address of a way for users to ask for a session, on agents whose configuration has
# callbackButtonHarlenClientId=4711 and a callbackButtonProfileClock.
CALLBACK_BUTTON = "/harlen_client/4711/callback_button"
GREY_DOT = ("iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGNoAAAAggCBd81ytgAAAABJRU5E"
            "rkJggg==")


def _page(content):
    return [{"answer": 200, "body": json.dumps(content), "type": "application/json"}]


# What it does of itself when one of these things happens.
MANNERS = {
    "upgrade": [{"answer": 101}],
    "/np": [{"answer": 204}],
    "/get_locale_list": [{"answer": 200, "body": languages.LIST}],
    "/get_rdf": [{"answer": 200, "body": languages.PACK}],
    "asksForBuild": [{"answer": 101}, {"line": "25.1;r2;d2;"}],
    "needsUpdate": [{"close": None}],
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
    "/get_wqc": [{"answer": 200, "body": "\n".join((
        "0 Successful", "client.run", sha256(SESSION_CLIENT.encode()).hexdigest(),
        SESSION_CLIENT))}],
    CALLBACK_BUTTON + "_profile": _page({"profile_data": {
        "title": "Help", "short_title": "IT", "menu_shortcut": True, "desktop_shortcut": True,
        "shortcut_icon_format": "png", "shortcut_icon_data": GREY_DOT,
        "profile_icon_format": "png", "profile_icon_data": GREY_DOT}}),
    CALLBACK_BUTTON + "_behavior": _page(
        {"title": "Help", "short_title": "IT", "allow_access_key": True}),
    **{f"{CALLBACK_BUTTON}/submit_{way}": _page({"startInfo": "110x7731", "elevationMode": 0})
       for way in ("direct", "access_key", "frontend_survey")},
}


def parse(line):
    """Reads a command: a JSON object, or the same in words: send thinControlQuit reason=bye"""
    if isinstance(line, dict):
        return line
    if line.startswith("{"):
        return json.loads(line)
    action, *words = shlex.split(line)
    argument = words.pop(0) if words and not FIELD.match(words[0]) else None
    return {action: _parse_value(argument)} | {
        name: _parse_value(value) for name, value in (word.split("=", 1) for word in words)}


def _parse_value(word):
    return json.loads(word) if word and word[0] in "{[" else word


class Script:
    def __init__(self, report, refuse):
        self._report = report
        self._refuse = refuse
        self._manners = dict(MANNERS)
        self._once = defaultdict(deque)  # what comes before them, each for one time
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
        keeps it for later."""
        try:
            command = parse(line)
            actions = [parse(action) for action in command.get("do", [command])]
            if "on" in command:
                self._manners[command["on"]] = actions
            elif "once" in command:
                self._once[command["once"]].append(actions)
            elif "refuse" in command:
                self._refuse(float(command["refuse"]))
            else:
                number = command.pop("connection", max(self._connections, default=0))
                self._perform(int(number), actions)
        except (ValueError, LookupError) as error:
            self._report({"event": "error", "text": f"{line.strip()}: {error!r}"})

    def _happened(self, number, event, **details):
        """Whether it knows what to do then."""
        self._report({"event": event, "connection": number} | details)
        once = self._once[event]
        actions = once.popleft() if once else self._manners.get(event)
        if actions:
            self._perform(number, actions)
        return actions is not None

    def _perform(self, number, actions):
        if number not in self._connections:
            self._report({"event": "error", "text": f"{actions}: there is no such connection"})
            return
        try:
            self._connections[number].perform(actions)
        except Exception as error:  # A slip in a command is no reason to end the appliance.
            self._report({"event": "error", "text": f"{actions}: {error!r}"})
