"""What the agent and the appliance tell each other about the machine, as escaped text.

A record is a text of keys and values, "cn=LAB7;up=3600". A `Form` says how one value looks in
it; each table below gives the keys of one record with the attributes that they stand for.
"""

import base64
import re
from typing import Any, Callable, NamedTuple


class Form(NamedTuple):
    read: Callable[[bytes], Any]
    write: Callable[[Any], bytes]
    say: Callable[[Any], str] = str


# Escaped texts. Values may hold any bytes: a thumbnail is one.

_ESCAPES = {b"\0": b"\\0", b"\n": b"\\n", b"\x7f": b"\\d"}
_ESCAPED = {escaped[1:]: plain for plain, escaped in _ESCAPES.items()}
_ITEM = re.compile(rb"((?:[^\\;]|\\.)*);", re.DOTALL)
_PAIR = re.compile(rb"((?:[^\\=]|\\.)*)=((?:[^\\;]|\\.)*)(?:;|$)", re.DOTALL)


def _escape(data, separator):
    return re.sub(rb"[\0\n\x7f\\" + separator + rb"]",
                  lambda found: _ESCAPES.get(found[0], b"\\" + found[0]), data)


def _unescape(data):
    return re.sub(rb"\\(.)", lambda found: _ESCAPED.get(found[1], found[1]), data,
                  flags=re.DOTALL)


def read_pairs(data):
    return {_unescape(key): _unescape(value) for key, value in _PAIR.findall(data)}


def write_pairs(pairs):
    return b";".join(_escape(key, b"=") + b"=" + _escape(value, b";")
                     for key, value in pairs.items())


def read_items(data):
    return [_unescape(item) for item in _ITEM.findall(data)]


def write_items(items):
    return b"".join(_escape(item, b";") + b";" for item in items)


# Forms of values.

def say_pairs(pairs):
    """Puts each pair of texts on a line of its own, below the line that names them all."""
    return "".join(f"\n{name}: {text}".replace(": \n", ":\n").replace("\n", "\n    ")
                   for name, text in pairs)


def say_fields(values, forms):
    """Says the values by their names, computerName as "computer name"."""
    return say_pairs((re.sub("(?<=[a-z])(?=[A-Z])", " ", name).lower(), form.say(values[name]))
                     for name, form in forms.items() if values.get(name, "") not in ("", {}, []))


def record(table):
    attributes = {key.encode(): attribute for key, attribute in table.items()}
    keys = {name: (key, form) for key, (name, form) in attributes.items()}

    def read(data):
        return {attributes[key][0]: attributes[key][1].read(value)
                for key, value in read_pairs(data).items()}

    def write(values):
        if isinstance(values, str):  # the text itself, which may also be nonsense
            return values.encode()
        return write_pairs(dict(sorted((keys[name][0], keys[name][1].write(value))
                                       for name, value in values.items())))

    return Form(read, write, lambda values: say_fields(values, dict(table.values())))


def some(form):
    return Form(lambda data: [form.read(item) for item in read_items(data)],
                lambda values: write_items(form.write(value) for value in values),
                lambda values: ", ".join(form.say(value) for value in values))


def selection(table):
    """Names some attributes of another record by their keys."""
    keys = {name: key.encode() for key, (name, _) in table.items()}
    return Form(lambda data: [table[key.decode()][0] for key in read_items(data)],
                lambda names: write_items(sorted(keys[name] for name in names)),
                ", ".join)


def word(*words):
    return Form(lambda data: words[words.index(data.decode())], lambda value: value.encode())


TEXT = Form(bytes.decode, lambda value: str(value).encode())
SECRET = TEXT._replace(say=lambda value: "******")
BINARY = Form(lambda data: base64.b64encode(data).decode(), base64.b64decode,
              lambda value: f"{len(base64.b64decode(value))} bytes")
NUMBER = Form(int, lambda value: b"%d" % int(value))
FLAG = Form(lambda data: bool(int(data)), lambda value: b"%d" % bool(int(value)),
            lambda value: "yes" if value else "no")
GUID = Form(bytes.decode, lambda value: b"%032x" % int(value, 16))
MAP = Form(lambda data: {key.decode(): value.decode() for key, value in read_pairs(data).items()},
           lambda values: write_pairs({str(key).encode(): str(value).encode()
                                       for key, value in values.items()}),
           lambda values: say_pairs(values.items()))


# The records.

DEPLOYMENT = record({
    "name": ("name", TEXT),
    "tag": ("tag", TEXT),
    "comments": ("comments", TEXT),
    "publicSite": ("publicSiteAddress", TEXT),
    "vorlaGroup": ("vorlaGroupTypeAndCodeName", TEXT),
    "attended_sap": ("attendedSupportAccessPolicyCodeName", TEXT),
    "unattended_sap": ("unattendedSupportAccessPolicyCodeName", TEXT),
    "vorlaPolicy": ("vorlaPolicyCodeName", TEXT),
    "maxOfflineSecs": ("maxOfflineSecs", NUMBER),
    "callbackButtonProfile": ("callbackButtonProfileCodeName", TEXT),
    "callbackButtonDirectQueue": ("callbackButtonDirectQueueTypeAndCodeName", TEXT),
})

INTERFACE = record({
    "ip_nm": ("name", TEXT),
    "ip_ad": ("ipAddress", TEXT),
    "ip_bc": ("broadcastAddress", TEXT),
    "ip_pf": ("prefixLength", NUMBER),
    "ip_sn": ("subnetAddress", TEXT),
    "ip_hw": ("hardwareAddress", TEXT),
    "gw_ip": ("gatewayAddress", TEXT),
    "gw_hw": ("gatewayHardwareAddress", TEXT),
})

PROXY = record({
    "pl": ("proxy", TEXT),
    "pu": ("username", TEXT),
    "pw": ("password", SECRET),
})

STATISTICS_KEYS = {
    "cn": ("computerName", TEXT),
    "hn": ("fqdn", TEXT),
    "tn": ("thumbnail", BINARY),
    "wg": ("workgroup", TEXT),
    "dm": ("domain", TEXT),
    "os": ("operatingSystem", TEXT),
    "ost": ("operatingSystemType", NUMBER),
    "ih": ("isHeadless", FLAG),
    "cu": ("consoleUser", TEXT),
    "cpu": ("CPU", TEXT),
    "disk": ("disk", MAP),
    "up": ("uptime", NUMBER._replace(say=lambda seconds: f"{seconds} seconds")),
    "sp": ("supportsPassiveConnections", FLAG),
    "ni": ("networkInterfaces", some(INTERFACE)),
    "im": ("installMode", word("unknown", "user", "service")),
    "ur": ("unavailableReason", word("none", "disabled")),
    "adui": ("uniqueId", GUID),
    "desc": ("description", TEXT),
    "dc": ("isDomainController", FLAG),
    "duid": ("domainUniqueId", GUID),
    "dn": ("distinguishedName", TEXT),
    "ddn": ("domainDistinguishedName", TEXT),
    "mpi": ("manualProxyInfo", PROXY),
}
STATISTICS = record(STATISTICS_KEYS)

NODE = record({
    "nodeID": ("nodeID", NUMBER),
    "isEnabled": ("isEnabled", FLAG),
    "canonicalHostname": ("canonicalHostname", TEXT),
    "port": ("port", NUMBER),
    "isMaster": ("isMaster", FLAG),
    "timezoneOffset": ("timezoneOffset", NUMBER),
})

CONFIGURATION = record({
    "sattr": ("statsUpdateAttributes", selection(STATISTICS_KEYS)),
    "aui": ("activeStatsUpdateInterval", NUMBER),
    "pui": ("passiveStatsUpdateInterval", NUMBER),
    "thc": ("totalHarlenClientCount", NUMBER),
    "ahc": ("activeHarlenClientCount", NUMBER),
    "mrd": ("minimumReconnectDelay", NUMBER),
    "acs": ("serverConnectionsPerSecond", NUMBER),
    "rpi": ("droneRespawnInterval", NUMBER),
    "pdi": ("proxyDetectInterval", NUMBER),
    "ru": ("restrictUserUninstall", FLAG),
    "ct": ("connectionType", NUMBER),
    "mod": ("maximumOfflineDays", NUMBER),
    "spf": ("serverPingFrequency", NUMBER),
    "vne": ("vorlaNotificationEnabled", FLAG),
    "vae": ("vorlaAuthorizationEnabled", FLAG),
    "vse": ("vorlaScheduleEnabled", FLAG),
    "cn": ("clusterNodes", some(NODE)),
    "cncm": ("clusterNodesChooseMethod", TEXT),
    "cno": ("clusterNodesOptions", MAP),
    "cpn": ("clusterPreferredNode", NODE),
    "sct": ("serverConnectionThreshold", NUMBER),
    "scb": ("serverConnectionBalloon", NUMBER),
    "scc": ("serverConnectionCount", NUMBER),
    "ics": ("isClusteringSupported", FLAG),
    "ahe": ("isAdHocSpawningEnabled", FLAG),
    "cbhcid": ("callbackButtonHarlenClientId", TEXT),
    "cbhc": ("callbackButtonProfileClock", NUMBER),
})
