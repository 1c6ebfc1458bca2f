"""The README's part on installing, line by line, in a Debian like this one that runs systemd.

    python3 tests/test_container.py [DEBIAN]

This machine makes the installer and has the appliance. The lines with sudo are for the other one,
which sees the same network and sources. There an image of a third machine is made, too. DEBIAN is
a folder where debootstrap has put systemd and the packages that the agent needs; it is changed.
Without one it is made, and so are later ones, in which the same installer has to work.
"""

import platform
import re
import socket
import subprocess
import sys
import tempfile
from concurrent.futures import ThreadPoolExecutor
from contextlib import ExitStack, contextmanager
from pathlib import Path
from shutil import copy
from urllib.parse import quote

from installed import (PROMPT, SOURCE, Appliance, Failure, Machine, desktop, run, running, say,
                       versions, wait_for)

RELEASES = ["bookworm", "trixie"]
PACKAGES = ["systemd", "systemd-sysv", "dbus", "sudo"]  # for the machine itself
# An agent that is installed so early can't start before its installer has ended.
EARLY = """[Unit]
DefaultDependencies=no
After=local-fs.target
Before=sysinit.target
ConditionPathExists=!/opt/harlen
[Service]
Type=oneshot
ExecStart=/root/setup.run
"""
# What changes without the agent, too.
RESTLESS = re.compile(r"(proc|sys|dev|run|tmp|var/log/journal|var/lib/systemd|var/cache)/|"
                      r"etc/machine-id|(etc|var)/\.updated")


class Container:
    """A machine of its own, as far as it can tell."""

    def __init__(self, folder):
        self._folder = folder
        self._process = None
        # As every Debian has that somebody has installed.
        (folder / "etc/hosts").write_text(f"127.0.0.1 localhost {socket.gethostname()}\n")

    @contextmanager
    def booted(self, *options):
        with running("systemd-nspawn", "--quiet", "--directory", self._folder, "--boot",
                     "--register=no", "--keep-unit", f"--bind-ro={SOURCE}", *options,
                     stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL) as self._process:
            wait_for("the machine", self.is_up)
            yield

    def is_up(self):
        try:
            return self.run("systemctl is-system-running || :").strip() in ("running", "degraded")
        except (Failure, ValueError):
            return False

    def run(self, line):
        tasks = Path(f"/proc/{self._process.pid}/task").glob("*/children")
        first = int("".join(task.read_text() for task in tasks))
        return run("nsenter", "--all", "--target", first, "sh", "-c", f"cd {SOURCE} && {line}")

    def files(self):
        names = {str(path.relative_to(self._folder)) for path in self._folder.rglob("*")
                 if path.is_symlink() or path.is_file()}
        return {name for name in names if not RESTLESS.match(name)}


def make_debians(folder, packages):
    """This machine's release, and those that have come since."""
    def make(release):
        debian = folder / release
        run("debootstrap", "--variant=minbase", f"--include={','.join(PACKAGES)}", release, debian)
        # It also knows packages by the names that they had before.
        run("chroot", debian, "env", "DEBIAN_FRONTEND=noninteractive", "apt-get", "install", "--yes",
            "--no-install-recommends", *packages)
        return debian

    own = platform.freedesktop_os_release()["VERSION_CODENAME"]
    with ThreadPoolExecutor() as pool:
        return [*pool.map(make, RELEASES[RELEASES.index(own):])]


def read_manual():
    return (SOURCE / "README.md").read_text().split("## Installing it")[1].split("\n## ")[0]


def read_packages():
    """Those that the agent needs, and those for its users."""
    lines = re.search(r"apt-get install ((?:.*\\\n)*.*)", read_manual())[1].split("\\\n")
    return " ".join(lines[:3]).split(), " ".join(lines[3:]).split()


def read_lines():
    """What the README says to type, by whom it is for."""
    lines = [line.partition("    #")[0].strip() for block in read_manual().split("```")[1::2]
             if "apt-get" not in block for line in block.splitlines() if line]
    return ([line for line in lines if not line.startswith(("sudo", "python3"))],
            [line for line in lines if line.startswith("sudo")])


def open_link(container, machine, appliance):
    """As a desktop does that finds the program for it."""
    machine.offer_session(appliance, '#!/bin/sh\necho "$2" >/root/invitation\nexit\n')
    entry = container.run("cat /usr/share/applications/harlen-url-harlen-example.desktop")
    program = re.search("Exec=(.*) %u", entry)[1]
    start = quote("session 4711, which begins with a link")
    with desktop() as display:  # the container shares it, like the network
        container.run(f"DISPLAY={display} {program} "
                      f"'harlen-example:?supportSessionStartInfo={start}'")
    wait_for("the session", lambda: "4711" in container.run("cat /root/invitation || :"))
    container.run("rm /root/invitation")


def agent_processes(container):
    return container.run("ls -l /proc/[0-9]*/exe | grep -o '[0-9]*/exe -> .*harlen.*' || :")


def administrate(container, appliance):
    """What ends or loses other services."""
    container.run("systemctl isolate multi-user.target && systemctl is-active harlen-services")
    container.run("systemctl kill -s HUP harlen-services || :")  # it can't reach all in a container
    appliance.wait("thinHarlenAuthenticate")


def upgrade(container, machine, appliance):
    """As its appliance orders it, by an installer that the service starts and that outlives it."""
    machine.make_site(8443, SOURCE / "build/appliance/authority.pem", company="example")
    _, version, _ = versions(machine.build)
    appliance.order(machine.make_installer("upgrade.run", version))
    while appliance.wait("thinHarlenAuthenticate")["version"] != version:
        pass
    wait_for("the end of the upgrade", lambda: "other" not in container.run("ls /opt/harlen"))


def make_image(container, image):
    """Of a machine with the agent, beside the one of this machine."""
    before = agent_processes(container)
    file = image / "root/setup.run"
    copy(SOURCE / "build/vorla-client.run", file)
    container.run("mount -t proc proc /mnt/proc && mount --bind /run /mnt/run")
    say(container.run("chroot /mnt /root/setup.run").strip())
    container.run("chroot /mnt /opt/harlen/agent/setup --remove")
    container.run("chroot /mnt /root/setup.run INSTALLDIR=/srv")
    container.run("chroot /mnt /srv/agent/setup --remove && ls -d /mnt/srv")  # the system's own
    container.run("chroot /mnt /root/setup.run")
    container.run("umount /mnt/run /mnt/proc")
    state = container.run("/opt/harlen/agent/harlen-services status harlen-client")
    if before != agent_processes(container) or state != "running\n":
        raise Failure("the installation in an image has touched the agent of this machine")


def identify(appliance):
    """By what its appliance knows the machine that logs in."""
    system = appliance.wait("thinHarlenAuthenticate")["systemId"]
    return system["soft"], appliance.wait("thinHarlenStatsUpdate")["statistics"]["uniqueId"]


def boot_image(image, prepare, appliance):
    """Returns the ids of the machines that are made from it. The second is a copy of the first,
    after the lines that prepare for that; the third installs the agent while it starts."""
    machine = Container(image)
    with machine.booted():
        yield identify(appliance)
        for line in prepare:
            machine.run(line)
    with machine.booted():
        yield identify(appliance)
        machine.run("/opt/harlen/agent/setup --remove")
        appliance.wait("thinHarlenUnharl")
    (image / "etc/systemd/system/early.service").write_text(EARLY)
    wants = image / "etc/systemd/system/sysinit.target.wants"
    wants.mkdir(exist_ok=True)
    (wants / "early.service").symlink_to("../early.service")
    with machine.booted():
        yield identify(appliance)


def install_for_user(container):
    """His agent goes on, also after root has run one of its programs."""
    setup = f"runuser -l till -c '{SOURCE}/build/vorla-client.run ALLUSERS='"
    with container.booted():
        container.run(f"useradd --create-home till && {setup}")
        container.run("/home/till/.local/share/harlen/agent/harlen-client --verify-online")
        container.run(setup)


def serve_later_release(container, install, appliance):
    with container.booted():
        container.run(install)
        appliance.wait("thinHarlenAuthenticate")
        # This program knows a library by its name in each release, and fails without it.
        container.run("echo {} >/root/question && /opt/harlen/agent/harlen-domain /root/question")


def main(debian=None):
    needed, for_users = read_packages()
    with ExitStack() as stack:
        # Only ours, as folders in it are "/" for all users there.
        folder = Path(stack.enter_context(tempfile.TemporaryDirectory()))
        debian, *later = [Path(debian)] if debian else make_debians(folder, needed)
        container = Container(debian)
        image = folder / "image"
        run("cp", "-a", debian, image)
        here, there = read_lines()
        install, verify, remove, *prepare = there
        for line in here:
            say(line)
            run("sh", "-c", line, cwd=SOURCE)

        process = stack.enter_context(running(
            sys.executable, "-B", SOURCE / "tests/appliance", "--json", "--port", 8443,
            "--certificates", SOURCE / "build/appliance",
            stdin=subprocess.PIPE, stdout=subprocess.PIPE))
        appliance = Appliance(process, lambda text: None)
        appliance.welcome("key", PROMPT | {"isAdHocSpawningEnabled": 1,
                                            "statsUpdateAttributes": ["uniqueId"]})
        machine = Machine(Path(stack.enter_context(tempfile.TemporaryDirectory())),
                          SOURCE / "build/release")

        before = container.files()
        with container.booted():
            said = container.run(install)
            say(f"{install}\n{said.strip()}")
            missing = " ".join(re.findall("^.* without the packages? (.*)", said, re.M)).split()
            if {*needed} & {*missing} or not {*for_users} <= {*missing}:
                raise Failure("the installer misses other packages than the README names")
            appliance.wait("thinHarlenAuthenticate")
        with container.booted(f"--bind={image}:/mnt"):
            say(f"after a restart: {verify}")
            machines = [identify(appliance)]
            if container.run(verify) != "0\n":
                raise Failure("the agent isn't online")
            for line in verify, remove:
                line = line.replace("sudo", "runuser -u nobody --")
                if "needs sudo" not in container.run(f"({line}) 2>&1 || :"):
                    raise Failure(f"others don't hear why they can't use {line}")
            open_link(container, machine, appliance)
            upgrade(container, machine, appliance)
            make_image(container, image)
            administrate(container, appliance)
            say(f"{remove}\n{container.run(remove).strip()}")
            appliance.wait("thinHarlenUnharl")
            if processes := container.run("readlink /proc/[0-9]*/exe | grep harlen || :"):
                raise Failure(f"{processes} still run")
        if left := container.files() ^ before:
            raise Failure(f"these files are left or missing: {left}")
        machines += boot_image(image, prepare, appliance)
        if any(len({*ids}) != len(machines) for ids in zip(*machines)):
            raise Failure("machines take each other's place at the appliance")
        for debian in later:
            say(f"{install}    # in {debian.name}")
            serve_later_release(Container(debian), install, appliance)
        install_for_user(container)


if __name__ == "__main__":
    main(*sys.argv[1:])
