"""What deploy/make_installer.py refuses, and whom it shows a key. Whom tools/vorla-sign signs for.

    python3 tests/test_make_installer.py build/release
"""

import io
import subprocess
import sys
import tarfile
import tempfile
import unittest
from contextlib import nullcontext
from pathlib import Path

from installed import SOURCE, make_installer

import certificates  # from a folder that `installed` has made known

BUILD = Path(sys.argv.pop(1)).resolve()


def run(program, *arguments):
    return subprocess.run([SOURCE / program, *map(str, arguments)], capture_output=True, text=True)


def openssl(*arguments):
    subprocess.run(["openssl", *map(str, arguments)], check=True, capture_output=True)


class MakeInstaller(unittest.TestCase):
    def setUp(self):
        self.folder = Path(self.enterContext(tempfile.TemporaryDirectory()))
        self.file = self.folder / "setup.run"

    def make(self, *arguments):
        return run("deploy/make_installer.py", BUILD, self.file, *arguments)

    def sign_site(self, name, key, *settings):
        site = self.folder / name
        done = run("tools/vorla-sign", "site", key, site, "COMPANY=acme", "PRODUCT=zask",
                   "HOSTS=a.example:443", "WWWHOST=a.example",
                   "ACCEPT_CODE_SIGNING_CERT_SUBJECTS=/O=Development", *settings)
        self.assertEqual(done.returncode, 0, done.stderr)
        return site

    def make_publisher(self):
        """Beside his certificate for code and its key lie others."""
        folder = self.folder / "publisher"
        certificates.make_publisher(folder, "Development")
        openssl("x509", "-in", folder / "publisher.pem", "-signkey", folder / "publisher.key",
                "-days", "0", "-out", folder / "expired.pem")
        certificates.make(folder, ["acme.example"])
        openssl("pkcs12", "-export", "-passout", "pass:", "-inkey", folder / "publisher.key",
                "-in", folder / "publisher.pem", "-certfile", folder / "issuer.pem",
                "-out", folder / "bought.pfx")
        openssl("pkcs12", "-in", folder / "bought.pfx", "-passin", "pass:", "-noenc",
                "-out", folder / "bought.pem")
        for name, parts in {"renewed": ["expired.pem", "issuer.pem", "publisher.pem", "issuer.pem"],
                            "reversed": ["issuer.pem", "publisher.pem"]}.items():
            (folder / f"{name}.pem").write_text(
                "".join((folder / part).read_text() for part in parts))
        return folder

    def test_refuses_what_agents_would_ignore(self):
        own, keys = BUILD / "keys/site.key", self.folder / "keys"
        run("tools/vorla-sign", "keys", keys, "--publisher", "Acme")
        publisher = self.make_publisher()
        bought = self.folder / "bought"
        certificates.make_publisher(bought, "Development, Inc.")
        for reason, arguments in (
                ("know no 'vc_nam'", ["vc_nam=till"]),
                ("no vc_ephemeral that", ["vc_ephemeral=yes"]),
                ("no vc_max_offline_minutes that", ["vc_max_offline_minutes=1h"]),
                ("vc_session_policy means nothing", ["vc_session_policy=x"]),
                ("'CN=Development, Inc.' has a ','", ["--publisher", bought / "publisher.pem"]),
                ("expired", ["--publisher", publisher / "expired.pem"]),
                ("isn't for signing programs", ["--publisher", publisher / "server.pem"]),
                ("isn't signed with the key",
                 ["--site", self.sign_site("foreign", keys / "site.key")]),
                ("wouldn't take upgrades", ["--site", self.sign_site("own", own),
                                            "--publisher", keys / "publisher.pem"]),
                ("no language pack", ["--language-pack", keys / "site.pem"]),
                ("No such file", ["--site", keys / "site.lic"]),
                ("No such file", ["--language-pack", keys / "acme.rdf"])):
            with self.subTest(reason):
                done = self.make(*arguments)
                self.assertNotEqual(done.returncode, 0)
                self.assertIn(reason, done.stderr)
                self.assertNotIn("Traceback", done.stderr)
                self.assertFalse(self.file.exists())
        for good in bought / "issuer.pem", publisher / "renewed.pem":
            done = self.make("--publisher", good)
            self.assertEqual(done.returncode, 0, done.stderr)
        site = self.sign_site("both", own, "ACCEPT_CODE_SIGNING_CERT_SUBJECTS=/O=Other;/O=Acme")
        done = self.make("--site", site, "--publisher", keys / "publisher.pem",
                         "vc_session_policy=x")
        self.assertEqual(done.returncode, 0, done.stderr)

    def test_refuses_versions_that_agents_would_make_room_for(self):
        build = self.folder / "build"
        for version, is_good in ("25.1", True), ("24.3.1", True), ("24.3", False), ("1.0", False):
            build.write_text(f"build_version={version}\n")
            with self.subTest(version), nullcontext() if is_good else self.assertRaises(SystemExit):
                make_installer.check_version(build)

    def test_shows_a_key_only_to_its_owner(self):
        key = self.folder / "key"
        key.write_bytes(b"\xef\xbb\xbf1the key\r\n")  # as an editor of Windows may save it
        self.file.touch()  # where everybody could read an earlier one
        for arguments, mode in ([], 0o755), (["--key-info", key], 0o700):
            self.assertEqual(self.make(*arguments).returncode, 0)
            self.assertEqual(self.file.stat().st_mode & 0o777, mode)

    def test_shows_the_publishers_key_to_nobody(self):
        publisher = self.make_publisher()
        done = self.make("--publisher", publisher / "bought.pem")
        self.assertEqual(done.returncode, 0, done.stderr)
        content = self.file.read_bytes()
        with tarfile.open(fileobj=io.BytesIO(content[content.index(b"\x1f\x8b"):])) as files:
            installed = files.extractfile("./publisher.pem").read().decode()
        self.assertEqual(installed, "".join((publisher / name).read_text()
                                            for name in ("publisher.pem", "issuer.pem")))

    def test_signs_with_the_certificate_of_the_key(self):
        publisher = self.make_publisher()
        for key, certificate, reason in (
                ("publisher.key", "publisher.pem", ""),
                ("bought.pem", "bought.pem", ""),
                ("publisher.key", "reversed.pem", ""),
                ("publisher.key", "renewed.pem", ""),
                ("publisher.key", "expired.pem", "expired"),
                ("server.key", "bought.pem", "belongs to no certificate"),
                ("server.key", "server.pem", "isn't for signing programs"),
                ("server.pem", "server.pem", "failed"),
                ("publisher.key", "bought.pfx", "holds no certificate")):
            with self.subTest(key=key, certificate=certificate):
                self.file.write_text("exit\n")
                done = run("tools/vorla-sign", "installer", publisher / key,
                           publisher / certificate, self.file)
                self.assertEqual(done.returncode == 0, not reason, done.stderr)
                self.assertIn(reason, done.stderr)
                self.assertEqual(self.file.read_bytes().endswith(b"HARLSIG1"), not reason)

    def test_installers_know_their_arguments(self):
        self.make()
        done = subprocess.run(["sh", self.file, "vc_name=till"], capture_output=True, text=True)
        self.assertEqual(done.returncode, 2)
        self.assertIn("doesn't know vc_name=till", done.stderr)
        self.assertIn("INSTALLDIR=", done.stdout)


if __name__ == "__main__":
    unittest.main()
