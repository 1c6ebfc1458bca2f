import json
import socket
import ssl
import subprocess
import sys
import time
import unittest
import zlib
from contextlib import suppress
from pathlib import Path

UPGRADE = (b"GET /ns HTTP/1.1\r\nConnection: upgrade\r\nhost: localhost\r\n"
           b"Upgrade: tolvane support desk harlen client full thin\r\n\r\n")
RESET = bytes.fromhex("03 81 04 01 01")
PING = bytes.fromhex("02 0B 08 01 02 03 04 05 06 07 08")
PONG = bytes.fromhex("02 0C 08 01 02 03 04 05 06 07 08")
UNHARL = bytes.fromhex("05 88 C0 80 69 01 00")
LOGIN = (bytes.fromhex("06 88 C0 80 65 81 02") + b"\x03KEY\x04LAB7" + bytes(4)
         + b"\x08winNT-64" + b"\x6b" + json.dumps("x" * 105).encode())


def compressed(deflate, message):
    packed = deflate.compress(message) + deflate.flush(zlib.Z_SYNC_FLUSH)
    return bytes([2, 3, len(packed) + 3, 0x80 | len(message) >> 7, len(message) & 0x7F,
                  len(packed)]) + packed


class Appliance(unittest.TestCase):
    def setUp(self):
        self.process = subprocess.Popen(
            [sys.executable, Path(__file__).parent, "--json"],
            stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
        self.addCleanup(self.process.communicate)  # ends its input, and so the appliance
        self.listening = self.event("listening")

    def event(self, name):
        while True:
            event = json.loads(self.process.stdout.readline())
            if event["event"] == name:
                return event
            self.assertNotIn(event["event"], ("complaint", "error"), event)

    def tell(self, command):
        print(json.dumps(command), file=self.process.stdin, flush=True)

    def connect(self, request=UPGRADE):
        trust = ssl.create_default_context(cafile=self.listening["authority"])
        line = socket.create_connection(("127.0.0.1", self.listening["port"]), timeout=60)
        agent = trust.wrap_socket(line, server_hostname="localhost")
        self.addCleanup(agent.close)
        agent.sendall(request)
        return agent

    def log_in(self):
        agent = self.connect()
        self.assertTrue(self.read_head(agent).startswith(b"HTTP/1.1 101 "))
        agent.sendall(RESET)
        return agent

    def read_head(self, agent):
        head = b""
        while not head.endswith(b"\r\n\r\n"):
            head += agent.recv(1)
        return head

    def test_understands_compressed_logins(self):
        agent, deflate = self.log_in(), zlib.compressobj()
        for _ in range(2):
            agent.sendall(compressed(deflate, LOGIN))
            event = self.event("thinHarlenAuthenticate")
            self.assertEqual((event["key"], event["computerName"], event["compressed"]),
                             ("KEY", "LAB7", True))
        self.assertEqual(agent.recv(5), bytes.fromhex("05 88 C0 80 67"))

    def test_does_what_it_is_told(self):
        self.tell({"on": "thinControlPing", "do": [{"echo": "thinControlPong"},
                                                   {"send": "thinHarlenUnharl", "reason": ""}]})
        agent = self.log_in()
        agent.sendall(PING)
        self.assertEqual(agent.recv(len(PONG)), PONG)
        self.assertEqual(agent.recv(len(UNHARL)), UNHARL)

        self.tell({"stall": True})
        self.tell({"raw": "FF"})
        self.assertEqual(agent.recv(1), b"\xff")
        agent.sendall(PING)
        self.tell({"raw": "FE"})
        self.assertEqual(agent.recv(1), b"\xfe")
        self.tell({"resume": True})
        self.assertEqual(agent.recv(len(PONG)), PONG)

        self.tell({"stall": True})
        agent.sendall(PING)
        self.tell({"cut": True})
        # Python's TLS takes a reset for an ordinary end, so look at the line below it.
        with socket.socket(fileno=agent.detach()) as line, self.assertRaises(ConnectionResetError):
            line.settimeout(60)
            while line.recv(100):
                pass
        self.event("closed")

    def test_says_at_once_what_belongs_together(self):
        self.tell({"once": "thinControlPing", "do": ["send thinHarlenUnharl reason=''"]})
        self.tell({"once": "thinControlPing", "do": ["repeat", "send thinControlPong time=1"]})
        agent = self.log_in()
        for answer in (UNHARL, UNHARL + bytes.fromhex("02 0C 08 01 00 00 00 00 00 00 00"), PONG):
            agent.sendall(PING)
            self.assertEqual(agent.recv(1000), answer)

    def test_answers_web_requests(self):
        agent = self.connect(b"HEAD /np HTTP/1.1\r\nhost: localhost\r\nX-Request-Id: 7\r\n\r\n")
        self.assertIn(b"\r\nX-Request-Id: 7\r\n", self.read_head(agent))
        self.event("closed")

    def test_refuses(self):
        self.tell({"on": "upgrade", "do": [{"answer": 503}]})
        self.assertTrue(self.read_head(self.connect()).startswith(b"HTTP/1.1 503 "))
        self.event("closed")

    def test_is_gone_for_a_while(self):
        self.tell({"refuse": 1})
        self.event("done")
        with self.assertRaises(ConnectionRefusedError):
            self.connect()
        end = time.monotonic() + 60
        while time.monotonic() < end:
            with suppress(ConnectionRefusedError):
                return self.connect()
            time.sleep(0.1)
        self.fail("it stays away")

    def test_complains_and_goes_on(self):
        agent = self.log_in()
        agent.sendall(bytes.fromhex("05 88 C0 80 6A 00") + PING)
        self.event("complaint")
        self.event("thinControlPing")
        self.tell({"send": "thinNothing"})
        self.event("error")
        agent.sendall(b"\0")
        self.event("complaint")
        self.event("closed")
