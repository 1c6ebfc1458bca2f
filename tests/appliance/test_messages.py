import unittest

from frames import Frame, Malformed
from messages import BY_NAME
from records import CONFIGURATION, DEPLOYMENT, STATISTICS

NODE = {"canonicalHostname": "node1", "isEnabled": True, "isMaster": False, "nodeID": 1,
        "port": 443, "timezoneOffset": -5}


class Messages(unittest.TestCase):
    def test_the_appliance_writes_what_agents_read(self):
        for name, fields, frame in (
            ("thinHarlenStartSession", {"key": "KEY", "quietMode": 2},
             "05 88 C0 80 6A 05 03 4B 45 59 02"),
            ("thinHarlenAuthenticateSuccess", {"key": "KEY"}, "05 88 C0 80 67 04 03 4B 45 59"),
            ("thinHarlenRequestStatsUpdate", {}, "05 88 C0 80 6B 00"),
            ("thinControlPong", {"time": 1}, "02 0C 08 01 00 00 00 00 00 00 00"),
            ("thinCompressReset", {"codec": 1}, "03 81 04 01 01"),
        ):
            with self.subTest(name):
                self.assertEqual(BY_NAME[name].pack(fields).pack(), bytes.fromhex(frame))
        with self.assertRaises(ValueError):
            BY_NAME["thinHarlenStartSession"].pack({"quietMode": 2})

    def test_the_appliance_reads_what_agents_write(self):
        for name, payload, fields in (
            ("thinControlSetEnvironment",
             b"\x04\x00\x00\x01\x032.2\x52\x010\x88\x82\x05\x0a1735689600\x00",
             {"values": {"ENV_RESERVED": "", "ENV_CLIENT_VERSION": "2.2", "ENV_TIME_OFFSET": "0",
                         "ENV_CLIENT_TIMESTART": "1735689600"}, "scope": ""}),
            ("thinHarlenAuthenticate",
             b"\x03KEY\x04LAB7\x0910.0.0.51\x0f22.3.1;r5;2025;\x00\x0aname=Lab 7\x08winNT-64"
             b'\x0a{"id":"7"}',
             {"key": "KEY", "computerName": "LAB7", "privateAddress": "10.0.0.51",
              "version": "22.3.1;r5;2025;", "updateToken": "", "deployment": {"name": "Lab 7"},
              "platform": "winNT-64", "systemId": {"id": "7"}}),
            ("thinAccountDiscoveryResult", b"\x041234\x00\x00\x00\x0c\x00",
             {"jobId": "1234", "count": 12, "message": ""}),
            ("thinEphemeralCertificateGot", b"\x011\x02\x30\xff\x00",
             {"requestId": "1", "certificate": "MP8=", "error": ""}),
            ("thinAccountRotateResult", b"\x011\x00\x082=a;10=b",
             {"requestId": "1", "error": "", "failures": {"2": "a", "10": "b"}}),
        ):
            with self.subTest(name):
                self.assertEqual(BY_NAME[name].unpack(Frame(0, payload)), fields)

    def test_messages_that_agents_must_not_send_are_refused(self):
        result = "thinAccountDiscoveryResult"
        for fault, name, payload in (
            ("a field is missing", result, b"\x011\x00\x00\x00\x0c"),
            ("there is more behind the fields", result, b"\x011\x00\x00\x00\x0c\x00\x00"),
            ("a flag that is neither 0 nor 1", "thinAccountDiscoveryAccount",
             b"\x011\x00\x00\x00\x02\x00\x00"),
            ("JSON with blanks", "thinHarlenAuthenticate", bytes(7) + b"\x04[ 1]"),
            ("a key that no record has", "thinHarlenStatsUpdate", b"\x04zz=1"),
            ("keys out of order", "thinHarlenStatsUpdate", b"\x09up=1;cn=A"),
        ):
            with self.subTest(fault), self.assertRaises(Malformed):
                BY_NAME[name].unpack(Frame(0, payload))


class Records(unittest.TestCase):
    def test_records_read_and_write_alike(self):
        for form, text, values in (
            (DEPLOYMENT, rb"name=Lab 7;tag=a=b\;c", {"name": "Lab 7", "tag": "a=b;c"}),
            (DEPLOYMENT, b"", {}),
            (STATISTICS, rb"cn=WKS1;disk=a=1\;b=2;ih=0;im=service;up=3600",
             {"computerName": "WKS1", "disk": {"a": "1", "b": "2"}, "isHeadless": False,
              "installMode": "service", "uptime": 3600}),
            (STATISTICS, b"tn=\\0\\n\\d\\\\\\;\xff", {"thumbnail": "AAp/XDv/"}),
            (STATISTICS, rb"ni=ip_ad=10.0.0.51\\\;ip_pf=20\;ip_nm=lo\;",
             {"networkInterfaces": [{"ipAddress": "10.0.0.51", "prefixLength": 20},
                                    {"name": "lo"}]}),
            (CONFIGURATION,
             rb"ahc=5;cn=canonicalHostname=node1\\\;isEnabled=1\\\;isMaster=0\\\;nodeID=1\\\;"
             rb"port=443\\\;timezoneOffset=-5\;;ct=2;sattr=cn\;hn\;",
             {"activeHarlenClientCount": 5, "clusterNodes": [NODE], "connectionType": 2,
              "statsUpdateAttributes": ["computerName", "fqdn"]}),
        ):
            with self.subTest(text):
                self.assertEqual(form.read(text), values)
                self.assertEqual(form.write(values), text)

    def test_people_see_no_secrets(self):
        text = STATISTICS.say({"computerName": "LAB7",
                               "manualProxyInfo": {"proxy": "p:1", "password": "swordfish"}})
        self.assertIn("computer name: LAB7", text)
        self.assertNotIn("swordfish", text)
