"""The thin protocol, which agents speak to be managed."""

from base64 import b64decode

import credentials
from frames import COMPRESS_RESET, COMPRESSED, Codec, Frame, Malformed
from messages import BY_NAME, BY_TYPE


class Session:
    BEGINNING = "upgrade"
    ACTIONS = "send", "echo", "rotate", "repeat"

    def __init__(self, say, happened):
        self._say = say
        self._happened = happened
        self._codec = None
        self._heard = {}  # the fields of the last message from the agent
        self._said = None
        self._certificates = {}  # the agent's, by the request

    async def read(self, reader):
        return await Frame.receive(reader)

    def receive(self, frame):
        compressed = frame.type == COMPRESSED
        if compressed:
            if not self._codec:
                raise Malformed("a compressed message while compression is off")
            frame = self._codec.unwrap(frame)
        message = BY_TYPE.get(frame.type)
        try:
            if not message or not message.does:
                raise Malformed(f"agents don't send messages of type {frame.type:#x}")
            self._heard = message.unpack(frame)
        except Malformed as error:
            self._happened("complaint", text=str(error))
            return
        if "certificate" in self._heard:
            self._certificates[self._heard["requestId"]] = b64decode(self._heard["certificate"])
        self._follow_reset(frame)
        self._happened(message.name, request=frame.request, compressed=compressed, **self._heard)

    def send(self, message, /, request=0, **fields):
        """Sends a message, without the fields left out at its end. With request=NUMBER it asks
        for an answer."""
        self._send(BY_NAME[message].pack(fields, int(request)))

    def echo(self, message):
        """Sends a message with the fields of the one that came last."""
        self.send(message, **self._heard)

    def rotate(self, accounts, requestId=None):
        """Sends new passwords, {"7": {"username": "alice", "password": "new"}}, encrypted to the
        certificate that the agent has made for the request, by default the one just heard of."""
        requestId = requestId or self._heard["requestId"]
        encrypted = credentials.encrypt(accounts, self._certificates[requestId])
        self.send("thinAccountRotate", requestId=requestId, credentials=encrypted)

    def repeat(self, times=None):
        """Sends the last message once more, or so many times."""
        for _ in range(int(times or 1)):
            self._send(self._said)

    def _send(self, frame):
        self._said = frame
        if self._codec and len(frame.payload) > 100 and frame.type != COMPRESS_RESET:
            frame = self._codec.wrap(frame)
        self._say(frame.pack())
        self._follow_reset(frame)

    def _follow_reset(self, frame):
        """A reset starts both directions afresh, whoever sends it."""
        if frame.type == COMPRESS_RESET:
            self._codec = Codec() if frame.payload == b"\1" else None
