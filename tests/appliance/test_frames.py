import asyncio
import unittest
import zlib
from io import BytesIO

from frames import Codec, Frame, Malformed, read_number, write_number

HEADERS = {
    "a ping": (Frame(11, bytes(8)), "02 0B 08"),
    "a request": (Frame(0x1100065, bytes(300), request=7), "08 01 82 2C 07 88 C0 80 65"),
    "a request without payload": (Frame(0x1234, request=5), "05 01 00 05 A4 34"),
    "a response": (Frame(2, b"\x28", request=5), "04 02 01 05 01"),
}


def receive(data):
    """Receives the first frame of what arrives byte by byte."""
    async def arrive():
        stream = asyncio.StreamReader()
        receiving = asyncio.create_task(Frame.receive(stream))
        for byte in data:
            stream.feed_data(bytes([byte]))
            await asyncio.sleep(0)
        stream.feed_eof()
        return await receiving
    return asyncio.run(arrive())


class Frames(unittest.TestCase):
    def test_numbers_start_with_their_highest_bits(self):
        for value, digits in ((0, "00"), (127, "7F"), (128, "81 00"), (300, "82 2C"),
                              (16384, "81 80 00"), (100000, "86 8D 20"),
                              (4294967295, "8F FF FF FF 7F")):
            with self.subTest(value):
                self.assertEqual(write_number(value), bytes.fromhex(digits))
                self.assertEqual(read_number(BytesIO(bytes.fromhex(digits))), value)

    def test_frames_look_as_agreed_and_may_arrive_in_pieces(self):
        for name, (frame, header) in HEADERS.items():
            with self.subTest(name):
                data = bytes.fromhex(header) + frame.payload
                self.assertEqual(frame.pack(), data)
                self.assertEqual(receive(data), frame)

    def test_odd_headers_are_refused(self):
        for name, header in {
            "nothing in it": "00",
            "no length": "01 0B",
            "a number longer than it need be": "03 80 0B 00",
            "a number without end": "06 FF FF FF FF FF 00",
            "something behind the fields": "03 0B 00 00",
            "an answer marked otherwise than by 1": "04 02 00 05 02",
            "two gigabytes": "06 0B 88 80 80 80 00",
        }.items():
            with self.subTest(name), self.assertRaises(Malformed):
                receive(bytes.fromhex(header))


class Compression(unittest.TestCase):
    def test_one_stream_runs_through_all_messages(self):
        deflate, codec = zlib.compressobj(), Codec()
        for payload in b"a" * 200, b"b" * 200, b"a" * 200:
            inner = bytes.fromhex("03 0B 81 48") + payload
            packed = deflate.compress(inner) + deflate.flush(zlib.Z_SYNC_FLUSH)
            outer = Frame(3, bytes.fromhex("81 4C") + bytes([len(packed)]) + packed)
            self.assertEqual(codec.unwrap(outer), Frame(11, payload))
            self.assertEqual(codec.wrap(Frame(11, payload)), outer)

    def test_a_small_message_that_unpacks_to_a_huge_one_is_refused(self):
        deflate = zlib.compressobj()
        packed = deflate.compress(bytes(10 ** 8)) + deflate.flush(zlib.Z_SYNC_FLUSH)
        with self.assertRaises(Malformed):
            Codec().unwrap(Frame(3, write_number(200) + write_number(len(packed)) + packed))
