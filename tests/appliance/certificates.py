"""The appliance's certificate and the authority behind it, made with the openssl program."""

import ipaddress
import subprocess

SETTINGS = """
[req]
distinguished_name = subject
[subject]
[authority]
basicConstraints = critical, CA:true
keyUsage = critical, keyCertSign, cRLSign
subjectKeyIdentifier = hash
[server]
basicConstraints = critical, CA:false
extendedKeyUsage = serverAuth
subjectKeyIdentifier = hash
authorityKeyIdentifier = keyid
subjectAltName = {names}
"""


def make(folder, names):
    """Puts authority.pem, server.pem and server.key into the folder."""
    settings = folder / "openssl.cnf"
    settings.write_text(SETTINGS.format(names=", ".join(map(_alternative, names))))
    _certify(folder, "authority", "Appliance test authority")
    _certify(folder, "server", "Appliance", "-CA", folder / "authority.pem",
             "-CAkey", folder / "authority.key")


def _alternative(name):
    try:
        return f"IP:{ipaddress.ip_address(name)}"
    except ValueError:
        return f"DNS:{name}"


def _certify(folder, role, subject, *issuer):
    subprocess.run(
        ["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256",
         "-nodes", "-days", "3650",
         "-config", folder / "openssl.cnf", "-extensions", role, "-subj", f"/CN={subject}",
         "-keyout", folder / f"{role}.key", "-out", folder / f"{role}.pem", *issuer],
        check=True, capture_output=True)
