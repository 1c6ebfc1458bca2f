"""What the agent's installer promises, above all when something goes wrong.

    python3 tests/test_installer.py build/release
"""

import os
import re
import signal
import subprocess
import sys
import time
import unittest
from pathlib import Path

from installed import PROMPT, SOURCE, Failure, machine_and_appliance, run, wait_for

BUILD = Path(sys.argv.pop(1)).resolve()
OLD, NEW = "25.1;a;2026-12-24;", "25.2;b;2026-12-24;"


@unittest.skipIf(os.geteuid() != 0, "the agent is installed by root")
class Installer(unittest.TestCase):
    def setUp(self):
        self.machine, self.appliance = self.enterContext(machine_and_appliance(BUILD))
        self.appliance.welcome("key", PROMPT)
        self.setup = self.machine.make_installer("setup.run", OLD)
        self.machine.install(self.setup)
        self.await_login(OLD)

    def await_login(self, *versions):
        """Of one of these versions. Those of others don't count."""
        while (login := self.appliance.wait("thinHarlenAuthenticate"))["version"] not in versions:
            pass
        return login["version"]

    def start_machine(self):
        """The agent connects without the delay that spares its appliance."""
        settings = self.machine.data / "secure/settings.ini"
        settings.write_text(re.sub("reconnect_timestamp=.*\n", "", settings.read_text()))
        self.machine.start()

    def files(self):
        return {path: path.read_bytes() for path in self.machine.agent.rglob("*")
                if path.is_file()}

    def test_a_version_that_gets_nowhere_gives_way_to_the_last(self):
        # It runs, and all that it can't is to reach its appliance.
        upgrade = self.machine.make_installer("upgrade.run", NEW, lambda folder: (
            (folder / "harlen-client").rename(folder / "harlen-client-real"),
            (folder / "harlen-client").write_text(
                '#!/bin/sh\n[ "$1" != --verify-online ] || exit 13\n'
                'exec "${0%/*}/harlen-client-real" "$@"\n'),
            (folder / "harlen-client").chmod(0o755)))
        before = self.files()
        with self.assertRaisesRegex(Failure, "failed with 1"):
            self.machine.install(upgrade)
        self.assertEqual(self.files(), before)
        self.assertIn("The new version doesn't reach its appliance",
                      self.machine.installer_log.read_text())
        self.await_login(OLD)

    def test_an_installer_for_another_key_changes_nothing(self):
        run(SOURCE / "tools/vorla-sign", "keys", self.machine.folder / "foreign")
        own, other = (b"".join((keys / "site.pem").read_bytes().splitlines()[1:-1])
                      for keys in (BUILD / "keys", self.machine.folder / "foreign"))
        foreign = self.machine.make_installer(
            "foreign.run", NEW, lambda folder: (folder / "harlen-client").write_bytes(
                (folder / "harlen-client").read_bytes().replace(own, other)))
        before, running = self.files(), set(self.machine.processes())
        with self.assertRaises(Failure):
            self.machine.install(foreign)
        self.assertEqual((self.files(), set(self.machine.processes())), (before, running))
        self.assertIn("this version doesn't accept the settings of the site",
                      self.machine.installer_log.read_text())

    def test_appliances_may_let_it_run_in_any_way(self):
        self.appliance.do("answer 101", on="asksForBuild")
        for number, (name, behavior) in enumerate(
                (("a.run", 2), ("b.run", 3), ("c.msi", 2)), start=2):
            version = f"25.{number};x;2026-12-24;"
            upgrade = self.machine.make_installer(name, version)
            self.appliance.do("answer 101", f"line {version}", on="asksForBuild")
            self.appliance.do({"install": str(upgrade), "behavior": behavior}, "close",
                              on="needsUpdate")
            self.appliance.do({"send": "thinVersioningBeginUpgrade", "reset": 1,
                               "protocol": "tolvane support desk harlen client upgrade"})
            self.await_login(version)
            wait_for("the end of the installation",
                     lambda: not self.machine.last_version.exists())

    def test_whenever_it_is_killed_an_agent_starts(self):
        upgrades = [self.setup, self.machine.make_installer("upgrade.run", NEW)]
        for moment in range(20):
            with self.subTest(moment=moment):
                installer = self.machine.start(upgrades[moment % 2])
                time.sleep(moment * 0.15)
                os.killpg(installer.pid, signal.SIGKILL)
                wait_for("a running agent", lambda: [*self.machine.processes("harlen-client")])
                self.machine.end()
                for _ in self.appliance.news():
                    pass
                self.start_machine()
                self.await_login(OLD, NEW)

    def test_a_removal_that_fails_leaves_the_agent(self):
        subprocess.run(["mount", "--bind", self.machine.agent, self.machine.agent], check=True)
        try:
            with self.assertRaises(Failure):
                self.machine.run("setup", "--remove")
            self.assertIn("can't be removed", self.machine.installer_log.read_text())
            self.await_login(OLD)
        finally:
            self.machine.end()
            subprocess.run(["umount", "--lazy", self.machine.agent], check=True)


if __name__ == "__main__":
    unittest.main(warnings="ignore")  # of what is left open at the end
