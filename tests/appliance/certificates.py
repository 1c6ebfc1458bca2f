"""Certificates with the authorities behind them, made with the openssl program."""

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
[issuer]
basicConstraints = critical, CA:true, pathlen:0
keyUsage = critical, digitalSignature, keyCertSign, cRLSign
extendedKeyUsage = codeSigning
[publisher]
basicConstraints = critical, CA:false
keyUsage = critical, digitalSignature
extendedKeyUsage = codeSigning
"""


def make(folder, names):
    """Puts authority.pem, server.pem and server.key into the folder."""
    settings = folder / "openssl.cnf"
    settings.write_text(SETTINGS.format(names=", ".join(map(_alternative, names))))
    _certify(folder, "authority", "/CN=Appliance test authority")
    _certify(folder, "server", "/CN=Appliance", "authority")


def make_publisher(folder, name):
    """Makes a folder with publisher.pem and publisher.key, as one can buy them."""
    folder.mkdir()
    (folder / "openssl.cnf").write_text(SETTINGS)
    _certify(folder, "authority", "/O=Trust/CN=Root")
    _certify(folder, "issuer", "/O=Trust, Inc./CN=Code signing", "authority")
    _certify(folder, "publisher", f"/C=US/O={name}/CN={name}", "issuer")


def _alternative(name):
    try:
        return f"IP:{ipaddress.ip_address(name)}"
    except ValueError:
        return f"DNS:{name}"


def _certify(folder, role, subject, issuer=None):
    signed = ["-CA", folder / f"{issuer}.pem", "-CAkey", folder / f"{issuer}.key"] if issuer else []
    subprocess.run(
        ["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256",
         "-nodes", "-days", "3650",
         "-config", folder / "openssl.cnf", "-extensions", role, "-subj", subject,
         "-keyout", folder / f"{role}.key", "-out", folder / f"{role}.pem", *signed],
        check=True, capture_output=True)
