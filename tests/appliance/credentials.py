"""New passwords for an agent's accounts, as nobody but the agent can read them."""

import base64
import subprocess
import tempfile
from pathlib import Path

from records import write_pairs

USERNAME_AND_PASSWORD = 1


def pack(username, password):
    """The binary form of a credential. Passwords end in a NUL there."""
    fields = username.encode(), password.encode() + b"\0"
    return _number(USERNAME_AND_PASSWORD) + b"".join(_number(len(data)) + data for data in fields)


def encrypt(accounts, certificate):
    """`accounts` has a username and a password for each account's number; the certificate comes as
    the agent sends it, in a PKCS #7 store."""
    secret = write_pairs({str(number).encode(): pack(**credential)
                          for number, credential in accounts.items()})
    with tempfile.TemporaryDirectory(prefix="appliance-") as folder:
        recipient = Path(folder) / "recipient.pem"
        recipient.write_bytes(_openssl(certificate, "pkcs7", "-inform", "DER", "-print_certs"))
        return base64.b64encode(_openssl(
            secret, "cms", "-encrypt", "-binary", "-aes256", "-outform", "DER", recipient)).decode()


def _number(value):
    return value.to_bytes(4, "little")


def _openssl(data, *arguments):
    return subprocess.run(["openssl", *arguments], input=data, check=True,
                          capture_output=True).stdout
