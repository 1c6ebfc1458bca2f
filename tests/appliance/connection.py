"""One agent on the line: the request to speak the thin protocol, then its messages."""

import asyncio
import re
import socket
import struct
from http import HTTPStatus

from frames import COMPRESS_RESET, COMPRESSED, Codec, Frame, Malformed
from messages import BY_NAME, BY_TYPE

UPGRADE = re.compile(
    r"GET /ns HTTP/1\.1\r\n"
    r"Connection: upgrade\r\n"
    r"host: (?P<host>[^\r\n]+)\r\n"
    r"Upgrade: (?P<protocol>tolvane support desk harlen client full thin)\r\n"
    r"(?:X-Ns-Company: (?P<company>[^\r\n]+)\r\n)?"
    r"\r\n")


class Connection:
    """Reports what the agent does, and does what it is told.

    An action is an object that names one of ACTIONS with its argument, and further arguments:
    {"send": "thinHarlenUnharl", "reason": "retired"}.
    """

    ACTIONS = "answer", "send", "echo", "raw", "stall", "resume", "close", "cut"

    def __init__(self, reader, writer, happened):
        self._reader = reader
        self._writer = writer
        self._happened = happened
        self._protocol = ""
        self._codec = None
        self._last = {}
        self._awake = asyncio.Event()
        self._awake.set()

    async def serve(self):
        try:
            await self._serve_request()
            while not self._writer.is_closing():
                frame = await Frame.receive(self._reader)
                await self._awake.wait()
                self._receive(frame)
                await self._writer.drain()
        except Malformed as error:
            self._happened("complaint", text=f"{error}; closing the connection")
        except (asyncio.IncompleteReadError, asyncio.LimitOverrunError, OSError):
            pass  # The agent hung up, or it never was one.
        except asyncio.CancelledError:
            pass  # The appliance ends. Its server would log this as an error.
        finally:
            self._writer.close()

    def perform(self, action):
        arguments = dict(action)
        for name in self.ACTIONS:
            if name in arguments:
                return getattr(self, name)(arguments.pop(name), **arguments)
        raise ValueError(f"{action} names none of {', '.join(self.ACTIONS)}")

    def answer(self, status):
        """Answers the agent's HTTP request. Any status but 101 ends the connection."""
        status = HTTPStatus(int(status))
        headers = "Connection: close\r\nContent-Length: 0\r\n"
        if status == HTTPStatus.SWITCHING_PROTOCOLS:
            headers = f"Connection: upgrade\r\nUpgrade: {self._protocol}\r\n"
        self._writer.write(f"HTTP/1.1 {status} {status.phrase}\r\n{headers}\r\n".encode())
        if status != HTTPStatus.SWITCHING_PROTOCOLS:
            self._writer.close()

    def send(self, message, /, request=0, **fields):
        """Sends a message, without the fields left out at its end. With request=NUMBER it asks
        for an answer."""
        frame = BY_NAME[message].pack(fields, int(request))
        if self._codec and len(frame.payload) > 100 and frame.type != COMPRESS_RESET:
            frame = self._codec.wrap(frame)
        self._writer.write(frame.pack())
        self._follow_reset(frame)

    def echo(self, message):
        """Sends a message with the fields of the one that came last."""
        self.send(message, **self._last)

    def raw(self, digits):
        """Sends any bytes, given as hexadecimal digits."""
        self._writer.write(bytes.fromhex(digits))

    def stall(self, _):
        """Stops reading."""
        self._awake.clear()

    def resume(self, _=None):
        """Goes on reading."""
        self._awake.set()

    def close(self, _):
        """Ends the connection in good order."""
        self._writer.close()
        self.resume()

    def cut(self, _):
        """Breaks the connection, as a router would that has forgotten it."""
        line = self._writer.get_extra_info("socket")
        line.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
        self._writer.transport.abort()
        self.resume()

    async def _serve_request(self):
        head = (await self._reader.readuntil(b"\r\n\r\n")).decode("latin-1")
        upgrade = UPGRADE.fullmatch(head)
        if not upgrade:
            # Web requests, and the connection that upgrades come over, will branch off here.
            self.answer(HTTPStatus.NOT_FOUND)
            raise Malformed(f"unknown request {head!r}")
        self._protocol = upgrade["protocol"]
        self._happened("upgrade", host=upgrade["host"], company=upgrade["company"] or "")

    def _receive(self, frame):
        compressed = frame.type == COMPRESSED
        try:
            if compressed:
                frame = self._unwrap(frame)
            message = BY_TYPE.get(frame.type)
            if not message or not message.does:
                raise Malformed(f"agents don't send messages of type {frame.type:#x}")
            self._last = message.unpack(frame)
        except Malformed as error:
            self._happened("complaint", text=str(error))
            return
        self._follow_reset(frame)
        self._happened(message.name, request=frame.request, compressed=compressed, **self._last)

    def _unwrap(self, frame):
        if not self._codec:
            raise Malformed("a compressed message while compression is off")
        try:
            return self._codec.unwrap(frame)
        except Malformed:
            self.send("thinCompressReset", codec=1)
            raise

    def _follow_reset(self, frame):
        """A reset starts both directions afresh, whoever sends it."""
        if frame.type == COMPRESS_RESET:
            self._codec = Codec() if frame.payload == b"\1" else None
