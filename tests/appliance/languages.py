"""The languages that the appliance offers, and how its agents speak them."""

import sys
from pathlib import Path

from records import write_pairs

sys.path.append(str(Path(__file__).resolve().parents[2] / "deploy"))

import language_pack  # noqa: E402

LIST = b"0 Successful\n" + write_pairs({
    b"0": write_pairs({b"locale_code": b"en-us", b"native_locale_name": b"English (US)",
                       b"preferred": b"1"})})
PACK = b"0 Successful\nen-us\n1\n" + language_pack.make(language_pack.NAMES)
