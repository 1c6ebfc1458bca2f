"""The languages that the appliance offers, and how its agents speak them."""

from records import write_pairs


def _data(tag, data):
    return b"\x93" + len(data).to_bytes(4) + bytes([tag]) + data


def _text(tag, text):
    return _data(tag, text.encode() + b"\0")


def _pack(words):
    """Texts stay English; the words stand in them behind a number sign."""
    formatters = b"\x95" + len(words).to_bytes(2) + b"".join(
        b"\x96" + _text(0x97, name) + _text(0x98, word) for name, word in words.items())
    return (b"ORDF" + _data(0x86, b"\x87" + bytes(4)) + _data(0x94, formatters)
            + _data(0x99, b"\x9A\0"))


LIST = b"0 Successful\n" + write_pairs({
    b"0": write_pairs({b"locale_code": b"en-us", b"native_locale_name": b"English (US)",
                       b"preferred": b"1"})})
PACK = b"0 Successful\nen-us\n1\n" + _pack({
    "COMPANY": "Example", "PRODUCT": "Remote Support", "CALLBACK_BUTTON": "Help Button"})
