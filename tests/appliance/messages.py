"""What the messages are called and which fields they have.

A field has a `Form` as the values of a record do, except that it reads from the payload as a
stream, up to its own end.
"""

import json
from datetime import datetime, timezone
from io import BytesIO
from os.path import commonprefix
from typing import NamedTuple

from frames import Frame, Malformed, read_number, read_string, take, write_number, write_string
from records import (BINARY, CONFIGURATION, DEPLOYMENT, MAP, SECRET, STATISTICS, TEXT, Form,
                     say_pairs)


def string(form):
    return Form(lambda stream: form.read(read_string(stream)),
                lambda value: write_string(form.write(value)), form.say)


def integer(size, order):
    return Form(lambda stream: int.from_bytes(take(stream, size), order),
                lambda value: int(value).to_bytes(size, order))


VARIABLE = Form(read_number, lambda value: write_number(int(value)))
BYTE = integer(1, "big")
FLAG = Form(lambda stream: bool(BYTE.read(stream)), lambda value: BYTE.write(bool(int(value))),
            lambda value: "yes" if value else "no")
TIME = VARIABLE._replace(say=lambda seconds: str(datetime.fromtimestamp(seconds, timezone.utc)))
MILLISECONDS = integer(8, "little")
JSON = string(Form(json.loads, lambda value: json.dumps(
    value, separators=(",", ":"), ensure_ascii=False).encode(), json.dumps))

# The few values that agent and appliance tell each other. Others go by their numbers.
_ENVIRONMENT = {0: "ENV_RESERVED", 1: "ENV_CLIENT_VERSION", 2: "ENV_SERVER_VERSION",
                82: "ENV_TIME_OFFSET", 306: "ENV_HARLEN_CLIENT_UPGRADE_STATUS",
                131333: "ENV_CLIENT_TIMESTART"}
_ENVIRONMENT_IDS = {name: number for number, name in _ENVIRONMENT.items()}


def _read_environment(stream):
    entries = ((read_number(stream), read_string(stream)) for _ in range(read_number(stream)))
    return {_ENVIRONMENT.get(number, str(number)): value.decode() for number, value in entries}


def _write_environment(values):
    return write_number(len(values)) + b"".join(
        write_number(int(_ENVIRONMENT_IDS.get(name, name))) + write_string(TEXT.write(value))
        for name, value in values.items())


ENVIRONMENT = Form(_read_environment, _write_environment,
                   lambda values: say_pairs(values.items()))


class Message(NamedTuple):
    type: int
    name: str
    does: str | None  # what an agent does that sends it; None: only the appliance sends it
    fields: dict

    def pack(self, values, request=0):
        """Leaves out the fields behind the last one given, as an older appliance would."""
        values, payload = dict(values), b""
        for name, form in self.fields.items():
            if name not in values:
                break
            payload += form.write(values.pop(name))
        if values:
            raise ValueError(f"{self.name} has the fields {list(self.fields)}, in this order")
        return Frame(self.type, payload, request)

    def unpack(self, frame):
        stream = BytesIO(frame.payload)
        try:
            values = {name: form.read(stream) for name, form in self.fields.items()}
            again = self.pack(values).payload
        except (Malformed, ValueError, LookupError) as error:
            raise Malformed(f"{self.name}: {type(error).__name__}: {error}") from error

        # Every message has one right form too. Only a few bytes are told: they may be secret.
        if again != frame.payload:
            at = len(commonprefix([again, frame.payload]))
            raise Malformed(f"{self.name}: byte {at} should go on {again[at:at + 4].hex(' ')!r},"
                            f" not {frame.payload[at:at + 4].hex(' ')!r}")
        return values


def _message(type_, name, does=None, **fields):
    return Message(type_, name, does, fields)


MESSAGES = (
    _message(0x2, "thinResponse", "answers a request", code=VARIABLE),
    _message(0xB, "thinControlPing", "pings", time=MILLISECONDS),
    _message(0xC, "thinControlPong", "answers a ping", time=MILLISECONDS),
    _message(0x1C, "thinControlQuitPending", seconds=VARIABLE),
    _message(0x1D, "thinControlQuit", reason=string(TEXT)),
    _message(0x84, "thinCompressReset", "starts compression afresh", codec=VARIABLE),
    _message(0x8E, "thinControlSetEnvironment", "tells of itself",
             values=ENVIRONMENT, scope=string(TEXT)),
    _message(0x94, "thinControlNeedEnvironment", id=VARIABLE),

    _message(0x1100065, "thinHarlenAuthenticate", "logs in",
             key=string(SECRET), computerName=string(TEXT), privateAddress=string(TEXT),
             version=string(TEXT), updateToken=string(SECRET), deployment=string(DEPLOYMENT),
             platform=string(TEXT), systemId=JSON),
    _message(0x1100066, "thinHarlenStatsUpdate", "reports on its machine",
             statistics=string(STATISTICS)),
    _message(0x1100067, "thinHarlenAuthenticateSuccess",
             key=string(SECRET), updateToken=string(SECRET)),
    _message(0x1100068, "thinHarlenAuthenticateFailure", reason=string(TEXT)),
    _message(0x1100069, "thinHarlenUnharl", "is being uninstalled", reason=string(TEXT)),
    _message(0x110006A, "thinHarlenStartSession",
             key=string(SECRET), quietMode=BYTE, startInformation=string(SECRET)),
    _message(0x110006B, "thinHarlenRequestStatsUpdate"),
    _message(0x110006C, "thinHarlenConfigUpdate", configuration=string(CONFIGURATION)),
    _message(0x110006E, "thinHarlenBroadcastWakeup",
             addresses=string(TEXT), password=string(SECRET)),
    _message(0x110006F, "thinHarlenDeliverEndpointJob", job=JSON),

    _message(0x1200065, "thinVersioningBeginUpgrade", protocol=string(TEXT), reset=FLAG),

    _message(0x1300065, "thinAccountDiscovery", jobId=string(TEXT)),
    _message(0x1300066, "thinAccountDiscoveryAccount", "has found an account",
             jobId=string(TEXT), accountName=string(TEXT), sid=string(TEXT),
             comment=string(TEXT), isEnabled=FLAG, lastLogon=TIME, passwordSet=TIME),
    _message(0x1300067, "thinAccountDiscoveryResult", "has looked for accounts",
             jobId=string(TEXT), count=integer(4, "big"), message=string(TEXT)),
    _message(0x1300068, "thinAccountRotate", requestId=string(TEXT), credentials=string(SECRET)),
    _message(0x1300069, "thinAccountRotateResult", "has changed passwords",
             requestId=string(TEXT), error=string(TEXT), failures=string(MAP)),

    _message(0x1400065, "thinEphemeralCertificateGet", requestId=string(TEXT)),
    _message(0x1400066, "thinEphemeralCertificateGot", "sends a certificate",
             requestId=string(TEXT), certificate=string(BINARY), error=string(TEXT)),
)
BY_NAME = {message.name: message for message in MESSAGES}
BY_TYPE = {message.type: message for message in MESSAGES}
