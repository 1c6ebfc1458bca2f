"""Thin messages as bytes: the frame around a message, and the compressed stream."""

import zlib
from dataclasses import dataclass
from io import BytesIO

REQUEST, RESPONSE, COMPRESSED, COMPRESS_RESET = 1, 2, 3, 132

LONGEST = 67108864  # bytes of payload
UNPACKED_LIMIT = 5242880  # a compressed message is shorter than this


class Malformed(Exception):
    """The agent sent bytes that it must not send. The text says what is wrong with them."""


def take(stream, count):
    data = stream.read(count)
    if len(data) < count:
        raise Malformed(f"{count} bytes expected, {len(data)} left")
    return data


def read_number(stream):
    """Reads a number in groups of seven bits, the most significant group first."""
    value = 0
    for _ in range(5):
        byte = take(stream, 1)[0]
        value = value << 7 | byte & 0x7F
        if byte < 0x80:
            return value & 0xFFFFFFFF
    raise Malformed("a number longer than five bytes")


def write_number(value):
    if not 0 <= value < 1 << 32:
        raise ValueError(f"{value} doesn't fit 32 bits")
    groups = [value & 0x7F]
    while value := value >> 7:
        groups.append(value & 0x7F | 0x80)
    return bytes(reversed(groups))


def read_string(stream):
    return take(stream, read_number(stream))


def write_string(data):
    return write_number(len(data)) + data


@dataclass
class Frame:
    """One message on the wire. `request` is the number of the request that it makes or, as a
    response, answers."""

    type: int
    payload: bytes = b""
    request: int = 0

    def pack(self):
        return self._header(len(self.payload)) + self.payload

    @classmethod
    def unpack(cls, data):
        """Reads a frame that takes up the whole of `data`."""
        size = 1 + data[0] if data else 0
        frame, length = cls._read_header(data[:size])
        frame.payload = data[size:]
        if len(frame.payload) != length:
            raise Malformed(f"{length} bytes announced, {len(frame.payload)} there")
        return frame

    @classmethod
    async def receive(cls, stream):
        size = await stream.readexactly(1)
        frame, length = cls._read_header(size + await stream.readexactly(size[0]))
        frame.payload = await stream.readexactly(length)
        return frame

    def _header(self, length):
        if self.type == RESPONSE:
            fields = RESPONSE, length, self.request, 1
        elif self.request:
            fields = REQUEST, length, self.request, self.type
        else:
            fields = self.type, length
        header = b"".join(map(write_number, fields))
        return bytes([len(header)]) + header

    @classmethod
    def _read_header(cls, header):
        fields = BytesIO(header[1:])
        frame, length = cls(read_number(fields)), read_number(fields)
        if frame.type == REQUEST:
            frame.request, frame.type = read_number(fields), read_number(fields)
        elif frame.type == RESPONSE:
            frame.request = read_number(fields)

        # The agent writes every header in one way only: any other is a fault of its own.
        if frame._header(length) != header or length > LONGEST:
            raise Malformed(f"the frame header {header.hex(' ')}")
        return frame, length


class Codec:
    """Both directions of the compressed stream, which runs on from message to message."""

    def __init__(self):
        self._deflate = zlib.compressobj()
        self._inflate = zlib.decompressobj()

    def wrap(self, frame):
        inner = frame.pack()
        packed = self._deflate.compress(inner) + self._deflate.flush(zlib.Z_SYNC_FLUSH)
        return Frame(COMPRESSED, write_number(len(inner)) + write_string(packed))

    def unwrap(self, frame):
        fields = BytesIO(frame.payload)
        length, packed = read_number(fields), read_string(fields)
        try:
            # Not limited to `length`: the end of the flush would stay unread when it is reached.
            inner = self._inflate.decompress(packed, UNPACKED_LIMIT)
        except zlib.error as error:
            raise Malformed(f"a compressed message: {error}") from error
        if len(inner) != length or length >= UNPACKED_LIMIT:
            raise Malformed(f"a compressed message of {length} bytes unpacks to {len(inner)}")
        return Frame.unpack(inner)
