#!/usr/bin/env python3
"""Makes the language pack that an installation begins with. Its texts stay English; it has the
names that users read in them. Yours go before those of the example:

    deploy/language_pack.py acme.rdf COMPANY=Acme FORMAL_COMPANY="Acme, Inc." PRODUCT="Acme Help"

Give it to make_installer.py as --language-pack. There are also HARLEN_CLIENT, CALLBACK_BUTTON and
COPYRIGHT_YEAR.
"""

import argparse
import sys
from datetime import date
from pathlib import Path

NAMES = {
    "COMPANY": "Example",
    "FORMAL_COMPANY": "Example, Inc.",
    "COPYRIGHT_YEAR": str(date.today().year),
    "PRODUCT": "Remote Support",
    "HARLEN_CLIENT": "Client",
    "CALLBACK_BUTTON": "Support Button",
}


def _data(tag, data):
    return b"\x93" + len(data).to_bytes(4) + bytes([tag]) + data


def _text(tag, text):
    return _data(tag, text.encode() + b"\0")


def make(names):
    """The names stand in texts behind a number sign."""
    formatters = b"\x95" + len(names).to_bytes(2) + b"".join(
        b"\x96" + _text(0x97, name) + _text(0x98, value) for name, value in names.items())
    return (b"ORDF" + _data(0x86, b"\x87" + bytes(4)) + _data(0x94, formatters)
            + _data(0x99, b"\x9A\0"))


def name_and_value(text):
    name, equals, value = text.partition("=")
    if not equals or name not in NAMES:
        raise argparse.ArgumentTypeError(f"no text has '{name}', only " + ", ".join(NAMES))
    return name, value


def main():
    parser = argparse.ArgumentParser(description=__doc__,
                                     formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("file", type=Path, help="to be made")
    parser.add_argument("names", nargs="*", type=name_and_value, metavar="NAME=VALUE")
    options = parser.parse_args()
    try:
        options.file.write_bytes(make(NAMES | dict(options.names)))
    except OSError as error:
        sys.exit(error)


if __name__ == "__main__":
    main()
