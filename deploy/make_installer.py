#!/usr/bin/env python3
"""Makes one file of a build, which installs, upgrades and removes the agent.

    deploy/make_installer.py build/release build/vorla-client.run
    deploy/make_installer.py build/release build/vorla-client.run --site server.lic vc_tag=till

Without a site it is for the appliance that comes with the sources, on this machine and port 8443:

    python3 tests/appliance --port 8443 --certificates build/appliance

Sign the file with tools/vorla-sign, and agents take it from their appliance, too.
"""

import argparse
import io
import subprocess
import sys
import tarfile
import tempfile
from pathlib import Path
from shutil import copy

import language_pack

SOURCE = Path(__file__).resolve().parent.parent


def run(*command):
    done = subprocess.run([*map(str, command)], capture_output=True, text=True)
    if done.returncode != 0:
        sys.exit(f"{Path(command[0]).name} failed:\n{done.stderr}")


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


def fill(folder, options):
    run("cmake", "--install", options.build / "deploy", "--prefix", folder)
    if options.site:
        copy(options.site, folder / "server.lic")
    else:
        write_trial_site(options.build, folder / "server.lic")
    if options.language_pack:
        copy(options.language_pack, folder / "preload-en-us.rdf")
    else:
        (folder / "preload-en-us.rdf").write_bytes(language_pack.make(language_pack.NAMES))
    copy(options.publisher or options.build / "keys/publisher.pem", folder / "publisher.pem")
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
    file.write_bytes(script.encode() + archive.getvalue())
    file.chmod(0o755)


def parameter(text):
    if "=" not in text or "\n" in text:
        raise argparse.ArgumentTypeError(f"'{text}' is not NAME=VALUE")
    return text


def parse_options(arguments=None):
    parser = argparse.ArgumentParser(description=__doc__,
                                     formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("build", type=Path, help="where the target `agent` has been built")
    parser.add_argument("file", type=Path, help="to be made")
    parser.add_argument("parameters", nargs="*", type=parameter, metavar="NAME=VALUE",
                        help="what agents are to tell of themselves or start with, such as vc_name, "
                             "vc_tag, vc_comments, vc_vorla_group and key_info")
    parser.add_argument("--site", type=Path, metavar="FILE", help="settings from vorla-sign")
    parser.add_argument("--publisher", type=Path, metavar="FILE",
                        help="certificate (PEM) of who signs the upgrades")
    parser.add_argument("--language-pack", type=Path, metavar="FILE",
                        help="from deploy/language_pack.py, for names of your own")
    return parser.parse_intermixed_args(arguments)


def main():
    options = parse_options()
    with tempfile.TemporaryDirectory() as folder:
        fill(Path(folder), options)
        pack(Path(folder), options.file)


if __name__ == "__main__":
    main()
