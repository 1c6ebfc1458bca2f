"""One agent on the line: its HTTP request, and what agent and appliance speak after that."""

import asyncio
import re
import socket
import struct
from http import HTTPStatus
from pathlib import Path
from urllib.parse import parse_qsl

from frames import Malformed
from session import Session
from upgrade import Upgrade

PAGE = re.compile(
    r"[A-Z]+ (?P<path>/[^\s?]*)(?:\?(?P<query>\S*))? HTTP/1\.[01]\r\n"
    r"(?P<headers>(?:[^\r\n]+\r\n)*)"
    r"\r\n")
HEADER = re.compile(r"\n([^:\s]+): ([^\r]*)")
UPGRADE = re.compile(
    r"GET /ns HTTP/1\.1\r\n"
    r"Connection: upgrade\r\n"
    r"host: (?P<host>[^\r\n]+)\r\n"
    r"Upgrade: (?P<protocol>[^\r\n]+)\r\n"
    r"(?:X-Ns-Company: (?P<company>[^\r\n]+)\r\n)?"
    r"\r\n")

# What takes over after an upgrade, by the name of the protocol.
PROTOCOLS = {"tolvane support desk harlen client full thin": Session,
             "tolvane support desk harlen client upgrade": Upgrade}


class Connection:
    """Reports what the agent does, and does what it is told.

    An action is an object that names one of ACTIONS with its argument, and further arguments:
    {"send": "thinHarlenUnharl", "reason": "retired"}. What is spoken after the upgrade has actions
    of its own.
    """

    ACTIONS = "answer", "raw", "stall", "resume", "close", "cut"

    def __init__(self, reader, writer, happened):
        self._reader = reader
        self._writer = writer
        self._happened = happened
        self._headers = ""  # for the answer to the agent's request
        self._session = None
        self._unsent = b""
        self._awake = asyncio.Event()
        self._awake.set()

    async def serve(self):
        try:
            head = (await self._reader.readuntil(b"\r\n\r\n")).decode("latin-1")
            headers = {name.lower(): value for name, value in HEADER.findall(head)}
            body = await self._reader.readexactly(int(headers.get("content-length", 0)))
            self._receive_request(head, headers, body.decode(errors="replace"))
            while self._session and not self._writer.is_closing():
                message = await self._session.read(self._reader)
                await self._awake.wait()
                self._session.receive(message)
                await self._writer.drain()
            if not self._writer.is_closing():
                await self._reader.read()  # A web request: its answer ends the connection.
        except Malformed as error:
            self._happened("complaint", text=f"{error}; closing the connection")
        except (asyncio.IncompleteReadError, asyncio.LimitOverrunError, OSError):
            pass  # The agent hung up, or it never was one.
        except asyncio.CancelledError:
            pass  # The appliance ends. Its server would log this as an error.
        finally:
            self._writer.close()

    def perform(self, actions):
        """All that they say leaves in one write."""
        try:
            for action in actions:
                self._perform(**action)
        finally:
            self._flush()

    def _perform(self, **action):
        doers = {name: doer for doer in (self, self._session) if doer for name in doer.ACTIONS}
        for name in doers:
            if name in action:
                return getattr(doers[name], name)(action.pop(name), **action)
        raise ValueError(f"{action} names none of {', '.join(doers)}")

    def answer(self, status, body="", type="text/plain", file=None):
        """Answers the agent's HTTP request, with the body if there is one, or with a file's
        content. Any status but 101 ends the connection."""
        if file:
            body = Path(file).read_bytes()
        elif isinstance(body, str):
            body = body.encode()
        status = HTTPStatus(int(status))
        self._say(f"HTTP/1.1 {status} {status.phrase}\r\n".encode())
        if status == HTTPStatus.SWITCHING_PROTOCOLS:
            self._say(f"Connection: upgrade\r\n{self._headers}\r\n".encode())
        else:
            self._say(f"Connection: close\r\nContent-Type: {type}\r\n"
                      f"Content-Length: {len(body)}\r\n{self._headers}\r\n".encode() + body)
            self.close()

    def raw(self, digits):
        """Sends any bytes, given as hexadecimal digits."""
        self._say(bytes.fromhex(digits))

    def stall(self, _):
        """Stops reading."""
        self._awake.clear()

    def resume(self, _=None):
        """Goes on reading."""
        self._awake.set()

    def close(self, _=None):
        """Ends the connection in good order."""
        self._flush()
        self._writer.close()
        self.resume()

    def cut(self, _):
        """Breaks the connection, as a router would that has forgotten it."""
        self._flush()
        line = self._writer.get_extra_info("socket")
        line.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
        self._writer.transport.abort()
        self.resume()

    def _say(self, data):
        self._unsent += data

    def _flush(self):
        if self._unsent and not self._writer.is_closing():
            self._writer.write(self._unsent)
        self._unsent = b""

    def _receive_request(self, head, headers, body):
        upgrade, page = UPGRADE.fullmatch(head), PAGE.fullmatch(head)
        if upgrade and upgrade["protocol"] in PROTOCOLS:
            self._session = PROTOCOLS[upgrade["protocol"]](self._say, self._happened)
            self._headers = f"Upgrade: {upgrade['protocol']}\r\n"
            self._happened(self._session.BEGINNING,
                           host=upgrade["host"], company=upgrade["company"] or "")
            return
        if page:
            self._headers = "".join(re.findall("X-Request-Id: .*\n", page["headers"]))
            query = dict(parse_qsl(page["query"] or "", keep_blank_values=True))
        if not page or not self._happened(page["path"], query=query, headers=headers, body=body):
            self.answer(HTTPStatus.NOT_FOUND)
            raise Malformed(f"unknown request {head!r}")
