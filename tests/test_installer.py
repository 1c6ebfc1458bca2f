"""What the agent's installer promises, above all when something goes wrong.

    python3 tests/test_installer.py build/release
"""

import os
import re
import shutil
import signal
import subprocess
import sys
import tempfile
import time
import unittest
from contextlib import contextmanager
from pathlib import Path
from unittest import mock

from installed import PROMPT, SOURCE, Failure, machine_and_appliance, run, versions, wait_for

import certificates  # from a folder that `installed` has made known

BUILD = Path(sys.argv.pop(1)).resolve()
OLD, NEW, NEXT = versions(BUILD)
MARKER = "3B8C36A7-A937-4B22-A96A-5857B2F22C32"
# What appliances of many agents tell them: each may come once an hour.
LARGE_FLEET = PROMPT | {"totalHarlenClientCount": 36000, "activeHarlenClientCount": 36000,
                        "serverConnectionsPerSecond": 10}


def mount(test, *arguments):
    """Until the test ends. The folder comes last."""
    subprocess.run(["mount", *map(str, arguments)], check=True)
    test.addCleanup(subprocess.run, ["umount", "--lazy", arguments[-1]], check=True)


@contextmanager
def read_only(folder):
    subprocess.run(["mount", "--bind", "-o", "ro", folder, folder], check=True)
    try:
        yield
    finally:
        subprocess.run(["umount", "--lazy", folder], check=True)


def with_client(script):
    """Lets a script of the new version stand before its program. It gets the same arguments."""
    def change(folder):
        client = folder / "harlen-client"
        client.rename(folder / "harlen-client-real")
        client.write_text(f'#!/bin/sh\n{script}\nexec "${{0%/*}}/harlen-client-real" "$@"\n')
        client.chmod(0o755)
    return change


@unittest.skipIf(subprocess.call(["unshare", "--mount", "true"], stderr=subprocess.DEVNULL),
                 "needs root, and the right to mount")
class Installer(unittest.TestCase):
    def setUp(self):
        disk = self.enterContext(tempfile.TemporaryDirectory(prefix="harlen-disk-"))
        mount(self, "-t", "tmpfs", "-o", "size=100m", "harlen", disk)
        self.enterContext(mock.patch("tempfile.tempdir", disk))
        self.machine, self.appliance = self.enterContext(machine_and_appliance(BUILD))
        self.appliance.welcome("key", PROMPT)
        self.machine.keys = self.machine.folder / "publisher"
        certificates.make_publisher(self.machine.keys, "Development")
        self.setup = self.machine.make_installer("setup.run")
        self.machine.install("bash", "-e", self.setup)  # as some people and tools do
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

    def install_while(self, command, script, *arguments):
        """The script runs when the installer calls that command."""
        program = self.machine.write(f"path/{command}", f"""#!/bin/sh
            {script}
            exec {shutil.which(command)} "$@" """)
        program.chmod(0o755)
        self.machine.install("env", f"PATH={program.parent}:{os.environ['PATH']}", self.setup,
                             *arguments)

    def fill_logs(self):
        mount(self, "-t", "tmpfs", "-o", "size=4k", "harlen", self.machine.log.parent)
        self.machine.log.write_bytes(bytes(4096))

    def files(self):
        return {path: path.read_bytes() for path in self.machine.agent.rglob("*")
                if path.is_file()}

    def test_a_version_that_gets_nowhere_gives_way_to_the_last(self):
        # It runs, and all that it can't is to reach its appliance. Nobody hears of it.
        upgrade = self.machine.make_installer("upgrade.run", NEW, with_client(
            'if [ "$1" = --verify-online ]; then sleep 2; exit 13; fi'))
        before = self.files()
        self.fill_logs()
        installer = self.machine.start(upgrade)
        wait_for("the new version", lambda: self.machine.last_version.exists()
                 and b"=next\n" in (self.machine.agent / "build").read_bytes())
        os.killpg(installer.pid, signal.SIGINT)  # somebody is tired of waiting
        self.assertEqual(installer.wait(60), 1)
        self.assertEqual(self.files(), before)
        self.await_login(OLD)

    def test_the_right_installer_repairs_what_a_wrong_one_has_done(self):
        port, authority = self.machine.appliance
        self.machine.run("setup", "--remove")
        self.machine.make_site(1, authority, company="wrong")
        self.machine.install(self.machine.make_installer("wrong.run", parameters=["vc_tag=wrong"]))
        self.machine.make_site(port, authority)
        for _ in self.appliance.news():
            pass
        self.machine.install(self.machine.make_installer("right.run", parameters=["vc_tag=right"]))
        self.assertIn("right", str(self.appliance.wait("thinHarlenAuthenticate")["deployment"]))

    def test_misses_the_known_authorities_unless_the_site_brings_its_own(self):
        site = self.machine.folder / "server.lic"
        for authorities in ["--authorities", self.machine.appliance[1]], []:
            self.machine.run("setup", "--remove")
            run(SOURCE / "tools/vorla-sign", "site", BUILD / "keys/site.key", site, "COMPANY=demo",
                "PRODUCT=tolvane", "WWWHOST=localhost", "HOSTS=localhost:1",
                "ACCEPT_CODE_SIGNING_CERT_SUBJECTS=/O=Development;", *authorities)
            said = self.machine.install(self.machine.make_installer("first.run"))
            self.assertEqual("without the package ca-certificates" in said, not authorities)

    def test_agents_follow_their_company_to_another_address(self):
        site = self.machine.agent / "server.lic"
        port, authority = self.machine.appliance
        for settings, does_follow in ({"host": "127.0.0.1"}, True), ({"company": "other"}, False):
            with self.subTest(**settings):
                before = site.read_bytes()
                self.machine.make_site(port, authority, **settings)
                upgrade = self.machine.make_installer("upgrade.run", NEW)
                if does_follow:
                    self.machine.install(upgrade)
                else:
                    with self.assertRaisesRegex(Failure, "keeps the site of another company"):
                        self.machine.install(upgrade)
                self.await_login(NEW)
                self.assertEqual(site.read_bytes() != before, does_follow)

    def test_only_upgrades_of_its_own_company_bring_another_publisher(self):
        own, second = self.machine.keys, self.machine.folder / "second"
        certificates.make_publisher(second, "Development")
        self.machine.make_site(*self.machine.appliance, company="other")
        self.machine.keys = second
        with self.assertRaisesRegex(Failure, "keeps the site of another company"):
            self.machine.install(self.machine.make_installer("foreign.run", NEW))
        self.await_login(NEW)

        # The own one has a new name, and a new certificate beside the old one.
        with (own / "publisher.pem").open("ab") as certificates_file:
            certificates_file.write((second / "publisher.pem").read_bytes())
        for keys, version in (own, NEXT), (second, OLD):
            self.machine.keys = keys
            self.appliance.order(self.machine.make_installer("upgrade.run", version))
            self.await_login(version)
            wait_for("the end of the installation",
                     lambda: not self.machine.last_version.exists())

    def test_is_whole_though_its_file_is_made_anew_meanwhile(self):
        self.install_while("tar", f"rm {self.setup} && touch {self.setup}", "REMOVE_INSTALLER=1")
        self.assertTrue(self.setup.exists())  # it is another's now
        self.machine.run("setup", "--remove")
        self.assertFalse(self.machine.agent.exists())

    def test_waits_for_no_program_of_a_user(self):
        program = self.machine.agent / "harlen-services"
        users = self.machine.start("unshare", "--mount", "sh", "-c", f"""
            mount --bind {shutil.which("sleep")} {program} && trap "" TERM &&
            exec setpriv --reuid 1000 --clear-groups {program} 600""")
        wait_for("the user's program", lambda: users.pid in self.machine.processes(program.name))
        self.machine.install(self.setup)
        self.assertIsNone(users.poll())

    def test_upgrades_where_the_folder_is_elsewhere(self):
        self.machine.end()
        opt = self.machine.base.parent
        opt.rename(self.machine.folder / "disk")
        opt.symlink_to(self.machine.folder / "disk")
        self.start_machine()
        self.await_login(OLD)
        self.machine.install(self.machine.make_installer("upgrade.run", NEW))
        self.await_login(NEW)
        self.machine.install("bash", self.machine.agent / "setup", "--remove")
        self.assertEqual([*self.machine.processes()], [])

    def test_works_where_somebody_has_moved_or_deleted_its_folder(self):
        moved = self.machine.folder / "srv/harlen"
        moved.parent.mkdir()
        settings = self.machine.data / "secure/settings.ini"
        wait_for("the agent's key", lambda: "authKey=key\n" in settings.read_text())
        self.machine.base.rename(moved)  # while it runs
        self.machine.data.mkdir(parents=True)  # by the agent, sooner or later
        self.machine.install(self.setup, f"INSTALLDIR={moved.parent}/.//harlen/")
        login = self.appliance.wait("thinHarlenAuthenticate")
        self.assertEqual(login["key"], "key")  # as its appliance knows it

        record = self.machine.folder / "services/harlen-client.json"
        before = record.stat()
        self.machine.install(self.machine.make_installer("upgrade.run", NEW))
        self.await_login(NEW)
        self.assertEqual(record.stat(), before)
        shutil.rmtree(moved, ignore_errors=True)  # the agent goes on and stores that there
        self.appliance.do("cut")
        self.appliance.wait("thinHarlenAuthenticate")
        settings = moved / "data/secure/settings.ini"
        wait_for("what it stores", lambda: settings.exists() and "online_" in settings.read_text())
        self.machine.install(self.machine.make_installer("again.run", parameters=["vc_tag=till"]),
                             f"INSTALLDIR={moved}")
        self.assertIn("till", str(self.appliance.wait("thinHarlenAuthenticate")["deployment"]))

        self.machine.end()
        shutil.rmtree(moved)
        self.machine.install(self.setup)
        self.await_login(OLD)

    def test_goes_well_with_what_starts_the_agent_again_at_once(self):
        self.machine.end()
        program = self.machine.agent / "harlen-services"
        self.machine.start("sh", "-c", f"while :; do {program}; sleep 0.1; done")
        self.await_login(OLD)
        self.machine.install(self.machine.make_installer("upgrade.run", NEW))
        self.await_login(NEW)
        self.appliance.order(self.machine.make_installer("next.run", NEXT))
        self.await_login(NEXT)
        wait_for("the end of the installation", lambda: not self.machine.last_version.exists())
        with read_only(self.machine.folder / "system/etc"):
            self.appliance.do({"send": "thinHarlenUnharl", "reason": "retired"})
            self.await_login(NEXT)
        self.machine.run("setup", "--remove")
        self.assertEqual([*self.machine.processes()], [])

    def test_says_when_a_removal_has_been_ordered_meanwhile(self):
        upgrade = self.machine.make_installer("upgrade.run", NEW, with_client(
            f'''case $0$1 in */agent.other/*--reencode-ini)
                setsid {self.machine.agent}/setup --remove >/dev/null 2>&1 &
                sleep 1
            esac'''))
        with self.assertRaisesRegex(Failure, "about to be removed"):
            self.machine.install(upgrade)
        wait_for("the end of the removal", lambda: not self.machine.agent.exists())
        self.machine.install("/bin/sh", "-c", f"{self.setup} >&-")  # now it can
        self.await_login(OLD)

    def test_upgrades_where_folders_can_not_be_exchanged(self):
        self.machine.end()
        for layer in "upper", "work":
            (self.machine.folder / layer).mkdir()
        mount(self, "-t", "overlay", "-o", f"lowerdir={self.machine.base},"
              f"upperdir={self.machine.folder}/upper,workdir={self.machine.folder}/work",
              "harlen", self.machine.base)
        self.start_machine()
        self.await_login(OLD)
        self.machine.install(self.machine.make_installer("upgrade.run", NEW))
        self.await_login(NEW)
        self.assertIn("can't exchange", self.machine.installer_log.read_text())

    def test_takes_the_place_of_one_that_a_power_failure_has_emptied(self):
        self.machine.end()
        for folder in self.machine.base, self.machine.folder / "services":
            for path in folder.rglob("*"):
                if path.is_file():
                    os.truncate(path, 0)
        self.machine.install(self.setup)
        self.await_login(OLD)

    def test_connects_at_once_in_a_large_fleet_though_the_disk_fills(self):
        self.appliance.welcome("key", LARGE_FLEET)
        self.appliance.do("cut")
        self.await_login(OLD)
        upgrade = self.machine.make_installer("upgrade.run", NEW, with_client(
            f'''case $0$1 in */agent.other/*--reencode-ini)
                cat /dev/zero >{self.machine.folder}/rest
                dd if=/dev/zero bs=1 >>{self.machine.folder}/rest
            esac'''))
        self.machine.install(upgrade)
        self.await_login(NEW)

    def test_needs_no_room_for_its_log(self):
        self.fill_logs()
        said = self.machine.install(self.machine.make_installer("upgrade.run", NEW))
        self.assertNotIn("qt5", said)
        self.await_login(NEW)
        self.machine.run("setup", "--remove")

    def test_upgrades_whatever_the_machines_variables_say(self):
        run("localedef", "-i", "zh_CN", "-f", "GBK", self.machine.folder / "zh_CN.GBK")
        self.machine.install("env", f"LOCPATH={self.machine.folder}", "LC_ALL=zh_CN.GBK",
                             "PATH=$PATH:/opt/tools/bin",
                             self.machine.make_installer("upgrade.run", NEW))
        self.await_login(NEW)

    def test_one_that_is_mistaken_changes_nothing(self):
        run(SOURCE / "tools/vorla-sign", "keys", self.machine.folder / "foreign")
        own, other = (b"".join((keys / "site.pem").read_bytes().splitlines()[1:-1])
                      for keys in (BUILD / "keys", self.machine.folder / "foreign"))
        before, running = self.files(), set(self.machine.processes())
        with self.assertRaisesRegex(Failure, "INSTALLDIR=FOLDER"):
            self.machine.install(self.setup, "INSTALDIR=/srv")
        for line in "cat {} | sh", "cat {} | sh /dev/stdin", "bash <(cat {})":
            with self.assertRaisesRegex(Failure, "Save this as a file"):
                self.machine.install("bash", "-c", line.format(self.setup))
        kind = (BUILD / "bin/harlen-services").read_bytes()[16:20]  # of file and of processor
        for program, old, new, reason in (
                ("harlen-client", own, other, "doesn't accept the settings of the site"),
                ("harlen-client", b"GLIBC_2.3", b"GLIBC_9.3", "made on a newer Debian"),
                ("harlen-services", kind, b"\3\0\x08\0", "with another processor")):
            mistaken = self.machine.make_installer(
                "mistaken.run", NEW, lambda folder: (folder / program).write_bytes(
                    (folder / program).read_bytes().replace(old, new)))
            with self.assertRaises(Failure):
                self.machine.install(mistaken)
            self.assertIn(reason, self.machine.installer_log.read_text())
        self.assertEqual((self.files(), set(self.machine.processes())), (before, running))

    def test_appliances_may_let_it_run_in_any_way(self):
        for name, version, behavior in (
                ("a.run", NEW, 2), ("b.run", NEXT, 3), ("c.msi", OLD, 2)):
            self.appliance.order(self.machine.make_installer(name, version), behavior)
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

    def test_a_removal_does_all_or_nothing(self):
        with read_only(self.machine.folder / "system/etc"):
            with self.assertRaisesRegex(Failure, "can't be removed, as .*/etc"):
                self.machine.run("setup", "--remove")
            self.await_login(OLD)

        (self.machine.last_version / "left").mkdir(parents=True)  # by an interrupted upgrade
        for moment in range(100):
            removal = self.machine.start(self.machine.agent / "setup", "--remove", "SEND_FAREWELL=")
            time.sleep(moment * 0.1)
            os.killpg(removal.pid, signal.SIGKILL)
            if not (self.machine.agent / "setup").exists():
                break
        # In its last moment there is still the marked folder, which the next installation takes.
        left = {*self.machine.base.rglob("*")} - {self.machine.agent, self.machine.agent / MARKER}
        self.assertFalse(left or self.machine.registrations())

    def test_it_believes_no_folder_of_others(self):
        share = self.machine.folder / "share"
        share.mkdir()
        (share / "harlen-client").write_text(f"#!/bin/sh\ntouch {self.machine.folder}/taken_in\n")
        (share / "harlen-client").chmod(0o755)
        (share / MARKER).touch()
        os.mkfifo(share / "settings.ini")  # whoever opens it waits for ever
        for path in share, *share.iterdir():
            os.chown(path, 1000, 1000)
        setup = shutil.copy(self.setup, share)
        content = {*share.iterdir()}

        self.machine.install(setup)  # where the agent is
        with self.assertRaisesRegex(Failure, f"The agent .* is in {self.machine.agent}"):
            self.machine.install(setup, f"INSTALLDIR={share}")
        self.machine.agent.chmod(0o775)
        self.machine.install(setup)  # root's group is nobody else
        self.machine.agent.chmod(0o775)
        os.chown(self.machine.agent, 0, 1000)
        with self.assertRaisesRegex(Failure, f"others can change {self.machine.agent}"):
            self.machine.install(setup)
        for _ in self.appliance.news():
            pass
        with self.assertRaisesRegex(Failure, f"others can change {self.machine.agent}. It goes on"):
            self.machine.run("setup", "--remove")
        self.await_login(OLD)
        os.chown(self.machine.agent, 0, 0)
        self.machine.run("setup", "--remove")
        for owner in 1000, 0:
            os.chown(share, owner, 1000)
            share.chmod(0o775)
            with self.assertRaisesRegex(Failure, f"others can change {share}"):
                self.machine.install(setup, f"INSTALLDIR={share}")
        self.assertEqual({*share.iterdir()}, content)
        self.machine.write("srv/data/secure/theirs", "")
        with self.assertRaisesRegex(Failure, "srv/data isn't the agent's"):
            self.machine.install(setup, f"INSTALLDIR={self.machine.folder}/srv")
        data = self.machine.folder / "srv/data"
        shutil.rmtree(data / "secure")
        os.chown(data, 1000, 0)
        with self.assertRaisesRegex(Failure, f"Others can change {data}"):
            self.machine.install(setup, f"INSTALLDIR={data.parent}")

        # What counts is where a link leads, and the way there.
        data.rmdir()
        (self.machine.folder / "disk").mkdir()
        (share / "link").symlink_to("../disk")
        data.symlink_to("../share/link")
        with self.assertRaisesRegex(Failure, "Others can change .*share"):
            self.machine.install(setup, f"INSTALLDIR={data.parent}")
        data.unlink()
        data.symlink_to("../disk")
        self.machine.install(setup, f"INSTALLDIR={data.parent}")
        self.await_login(OLD)
        (data / "job-output").mkdir()
        self.machine.install(data.parent / "agent/setup", "--remove")
        self.assertEqual([*(self.machine.folder / "disk").iterdir()], [])

        late = self.machine.folder / "late"
        with self.assertRaisesRegex(Failure, f"Others can change {late}"):
            self.install_while("flock", f"mkdir {late} && chown 1000 {late}", f"INSTALLDIR={late}")
        self.assertFalse((self.machine.folder / "taken_in").exists())


if __name__ == "__main__":
    unittest.main(warnings="ignore")  # of what is left open at the end
