"""What the code shows has a text: every label that it names, with the fields that it fills."""

import re
import sys
import unittest
from pathlib import Path

ROOT = Path(__file__).parents[2]
sys.path.insert(0, str(ROOT / "tools/catalogue"))

from checks import check, fields  # noqa: E402
from reader import read  # noqa: E402

LABELS = check(read(ROOT / "data"))

# A label in C++: what LabelGet asks for, or a name that looks like one, as in a table. English
# that stands in for a missing text may come next.
NAMED = re.compile(
    r'(?:LabelGet\(\s*"|"(?=E_[A-Z]|about_|autocolorlearn_|colortable_|mess+age[a-z]))'
    r'([\w()]+)"(?:,\s*"([^"]*)")?'
)
ELEMENTS = {"messagecleared", "messagetimeout", "messagetype"}  # of tasks, not labels

# The sorter puts a setting's name and a value together.
NOYES = "false true"
TRAYS = "uppertray lowertray rearexit"
FOLLOWING = "none some between all"
SORTING = {
    "sortbarcodeenable": NOYES,
    "sortbarcodeuserotatedimage": NOYES,
    "sortbarcodetype": "codabar code128 code3of9 ean13 ean8 interleaved2of5 upca upce pdf417 "
    "qrcode any1d nonedetected",
    "sortbarcodeside": "bothsides front rear",
    "sortbarcodecomparemode": "none number string",
    "sortbarcodecomparemodenumber": "equal notequal lessthan greaterthan lessthanequal "
    "greaterthanequal",
    "sortbarcodecomparemodestring": "equal notequal contains startswith notstartwith endswith "
    "notendwith",
    "sortbarcodelengthmode": "any equal notequal lessthan greaterthan between",
    "enum_barcodesearchmode": "horizontal vertical horizontalandvertical",
    "enum_barcodesearcharea": "entiredocument partialdocument",
    "sortbarcodepaperdestination": TRAYS,
    "sortbarcodefollowingmode": FOLLOWING,
    "sortbarcodefollowingpaperdestination": TRAYS,
    "sortmultifeedenable": NOYES,
    "sortmultifeedpaperdestination": TRAYS,
    "sortpatchenable": NOYES,
    "sortpatchtype": "patchtransfer patchtype1 patchtype2 patchtype3 patchtype4 patchtype6 "
    "patchtype10 patchtype11 patchtype12 patchtype13 patchtype14 patchtype15 all",
    "sortpatchdeleteimage": NOYES,
    "sortpatchpaperdestination": TRAYS,
    "sortpatchfollowingmode": FOLLOWING,
    "sortpatchfollowingpaperdestination": TRAYS,
    "sortsizeenable": NOYES,
    "sortsizepaperdestination": TRAYS,
    "sortsizelengthmode": "lessthan greaterthan between",
}


def mistakes(code):
    """What is wrong with the labels that a piece of C++ names."""
    found = []
    for name, english in NAMED.findall(code):
        if name in ELEMENTS:
            continue
        if name not in LABELS:
            found.append(f"{name} has no text")
        elif "%" in english and printed(english) != printed(LABELS[name]["en_usa"]):
            found.append(f"{name} has other fields than the code")
    return found


def printed(text):
    return [field for field in fields(text) if field.isalpha()]


class LabelsTest(unittest.TestCase):
    def test_the_code_names_labels_that_have_a_text(self):
        for folder in ("db", "dev", "drv"):
            for path in (ROOT / folder).rglob("*.[ch]*"):
                self.assertEqual(mistakes(path.read_text(encoding="utf-8")), [], path)

    def test_mistakes_in_code_are_found(self):
        cases = {
            'LabelGet("messsageerror", "fail", -1)': [],
            '{"about_meterpower", "on: %d.%1.1d hours"}': [],
            'LabelGet(\n    "page", "???", -1)': [],
            '{"messagetype", "<messagetype>", "message %d"}': [],
            'LabelGet("pages", "???", -1)': ["pages has no text"],
            '{DEV_MSG_PAPERJAM, "messagejam"}': ["messagejam has no text"],
            '{"about_meterpower", "%d hours"}': ["about_meterpower has other fields than the code"],
        }
        for code, expected in cases.items():
            with self.subTest(code):
                self.assertEqual(mistakes(code), expected)

    def test_every_value_of_a_sorting_setting_has_a_text(self):
        names = {f"{name}_{value}" for name, values in SORTING.items() for value in values.split()}
        self.assertEqual(names - LABELS.keys(), set())


if __name__ == "__main__":
    unittest.main()
