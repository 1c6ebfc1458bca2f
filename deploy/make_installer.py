#!/usr/bin/env python3
"""Makes one file of a build, which installs, upgrades and removes the agent.

    deploy/make_installer.py build/release build/vorla-client.run
    deploy/make_installer.py build/release build/vorla-client.run --site server.lic \\
        --publisher KEYS/publisher.pem vc_tag=till

tools/vorla-sign --help tells how the last two are made.

What the appliance has given you as key_info is a secret, and may hold the password of a proxy. Put
it into a file, for --key-info. The installer then holds it, so that only you can read that: delete
it once it has done its work.

Without a site it is for the appliance that comes with the sources, on this machine and port 8443:

    python3 tests/appliance --port 8443 --certificates build/appliance

Sign the file with tools/vorla-sign, and agents take it from their appliance, too.
"""

import argparse
import io
import re
import subprocess
import sys
import tarfile
import tempfile
from pathlib import Path
from shutil import copy

import language_pack

SOURCE = Path(__file__).resolve().parent.parent

# What agents understand, and which of them.
TEXT, EVERY, TOLVANE, ZASK = ".+", ("tolvane", "zask"), ("tolvane",), ("zask",)
PARAMETERS = {
    "key_info": ("1.{2,}", EVERY),
    "vc_name": (TEXT, EVERY),
    "vc_tag": (TEXT, EVERY),
    "vc_comments": (TEXT, EVERY),
    "vc_vorla_group": (TEXT, EVERY),
    "vc_vorla_policy": (TEXT, EVERY),
    "vc_public_site_address": (TEXT, EVERY),
    "vc_ephemeral": ("1", EVERY),
    "vc_max_offline_minutes": ("[1-9][0-9]{0,7}", EVERY),
    "vc_session_policy": (TEXT, ZASK),
    "vc_session_policy_present": (TEXT, TOLVANE),
    "vc_session_policy_not_present": (TEXT, TOLVANE),
    "vc_callback_button_profile": (TEXT, TOLVANE),
    "vc_callback_button_direct_queue": (TEXT, TOLVANE),
}


def run(*command):
    done = subprocess.run([*map(str, command)], capture_output=True, text=True)
    if done.returncode != 0:
        sys.exit(f"{Path(command[0]).name} failed:\n{done.stderr}")
    return done.stdout


def check_version(build):
    """Ends the program where agents would take this one for the client that came before them: they
    make room for it, and nothing takes their place."""
    version = re.search("^build_version=(.*)", build.read_text(), re.M)[1]
    if [int(number) for number in version.split(".")] < [24, 3, 1]:
        sys.exit(f"Agents can't upgrade to version {version}, only to 24.3.1 and later")


def check_for_agents(options, site, publisher):
    """Ends the program where no agent of this build could use what it gets."""
    cache = (options.build / "CMakeCache.txt").read_text()
    given = re.search("^VORLA_SITE_KEY:.*?=(.+)", cache, re.M)
    key = given[1] if given else options.build / "keys/site.pem"
    shown = run(SOURCE / "tools/vorla-sign", "show", key, site, "--publisher", publisher)
    settings = dict(re.findall("^([A-Z0-9_]+)=(.*)", shown, re.M))
    product = settings["PRODUCT"]
    for name in (text.partition("=")[0] for text in options.parameters):
        if product not in PARAMETERS[name][1]:
            sys.exit(f"{name} means nothing to agents of a {product} site")


def write_trial_site(build, file):
    if not (build / "keys/site.key").exists():
        sys.exit("This build is for the key of others, so it needs --site.")
    sys.path.insert(0, str(SOURCE / "tests/appliance"))
    import certificates
    appliance = SOURCE / "build/appliance"
    if not (appliance / "server.pem").exists():
        appliance.mkdir(parents=True, exist_ok=True)
        certificates.make(appliance, ["localhost", "127.0.0.1"])
    run(SOURCE / "tools/vorla-sign", "site", build / "keys/site.key", file, "COMPANY=example",
        "PRODUCT=tolvane", "HOSTS=localhost:8443", "WWWHOST=localhost",
        "ACCEPT_CODE_SIGNING_CERT_SUBJECTS=/O=Development;",
        "--authorities", appliance / "authority.pem")


def certificates_in(file):
    """Nothing else: the publisher's private key often stands in the same file."""
    found = re.findall(b"-----BEGIN CERTIFICATE-----[^-]*-----END CERTIFICATE-----",
                       file.read_bytes())
    return b"\n".join([*found, b""])


def fill(folder, options):
    run("cmake", "--install", options.build / "deploy", "--prefix", folder)
    check_version(folder / "build")
    site, publisher = options.site, options.publisher or options.build / "keys/publisher.pem"
    if not site:
        site = folder / "server.lic"
        write_trial_site(options.build, site)
    check_for_agents(options, site, publisher)
    if options.site:
        copy(site, folder / "server.lic")
    if options.language_pack:
        if not options.language_pack.read_bytes().startswith(b"ORDF"):
            sys.exit(f"{options.language_pack} is no language pack")
        copy(options.language_pack, folder / "preload-en-us.rdf")
    else:
        (folder / "preload-en-us.rdf").write_bytes(language_pack.make(language_pack.NAMES))
    (folder / "publisher.pem").write_bytes(certificates_in(publisher))
    (folder / "deploy.ini").write_text("\n".join(["[deploy-params]", *options.parameters, ""]))


def pack(folder, file):
    """Puts the script that installs the folder before an archive of it."""
    def belong_to_root(entry):
        entry.uid = entry.gid = 0
        entry.uname = entry.gname = "root"
        entry.mode = 0o755 if entry.mode & 0o100 else 0o644
        return entry

    archive = io.BytesIO()
    with tarfile.open(fileobj=archive, mode="w:gz") as files:
        files.add(folder, ".", filter=belong_to_root)
    script = (SOURCE / "deploy/setup.sh").read_text()
    script = script.replace("@archive_line@", str(script.count("\n") + 1))
    script = script.replace("@archive_size@", str(len(archive.getvalue())))
    file.unlink(missing_ok=True)
    file.touch(0o700)
    file.write_bytes(script.encode() + archive.getvalue())
    if "key_info=" not in (folder / "deploy.ini").read_text():
        file.chmod(0o755)


def parameter(text):
    name, equals, value = text.partition("=")
    if not equals or name not in PARAMETERS:
        raise argparse.ArgumentTypeError(
            f"agents know no '{name}', only " + ", ".join(PARAMETERS))
    if not re.fullmatch(PARAMETERS[name][0], value):
        raise argparse.ArgumentTypeError(
            f"agents take no {name} that doesn't match {PARAMETERS[name][0]}")
    return text


def key_info(file):
    try:
        return parameter("key_info=" + Path(file).read_text("utf-8-sig").strip("\r\n"))
    except (OSError, UnicodeDecodeError) as error:
        raise argparse.ArgumentTypeError(error) from None


def parse_options(arguments=None):
    parser = argparse.ArgumentParser(description=__doc__,
                                     formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("build", type=Path, help="where the target `agent` has been built")
    parser.add_argument("file", type=Path, help="to be made")
    parser.add_argument("parameters", nargs="*", type=parameter, metavar="NAME=VALUE",
                        help="what agents are to tell of themselves, such as vc_name, vc_tag, "
                             "vc_comments and vc_vorla_group")
    parser.add_argument("--key-info", type=key_info, metavar="FILE",
                        help="what they are to log in with for the first time")
    parser.add_argument("--site", type=Path, metavar="FILE", help="settings from vorla-sign")
    parser.add_argument("--publisher", type=Path, metavar="FILE",
                        help="certificate (PEM) of who signs the upgrades")
    parser.add_argument("--language-pack", type=Path, metavar="FILE",
                        help="from deploy/language_pack.py, for names of your own")
    options = parser.parse_intermixed_args(arguments)
    if options.key_info:
        options.parameters.append(options.key_info)
    return options


def main():
    options = parse_options()
    try:
        with tempfile.TemporaryDirectory() as folder:
            fill(Path(folder), options)
            pack(Path(folder), options.file)
    except OSError as error:
        sys.exit(error)


if __name__ == "__main__":
    main()
