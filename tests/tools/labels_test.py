"""Tests that each label that the C++ code uses has a text, with the placeholders that it fills."""

import re
import subprocess
import sys
import tempfile
import unittest
from pathlib import Path

ROOT = Path(__file__).parents[2]
sys.path.insert(0, str(ROOT / "tools/catalogue"))

from checks import check  # noqa: E402
from models import Keys  # noqa: E402
from reader import load, read  # noqa: E402
from translations import Translations, fields  # noqa: E402

CATALOGUE = read(ROOT / "data")
LABELS = check(CATALOGUE)

# Finds the names of labels in C++ code: the first argument of LabelGet, or a string that looks like
# such a name, for example in a table. The string after the name can be the English text for a
# missing label. After the name of a refusal (E_...), it is a text for the log.
NAMED = re.compile(
    r'(?:LabelGet\(\s*"|"(?=E_[A-Z]|about_|autocolorlearn_|colortable_|mess+age[a-z]))'
    r'([\w()]+)"(?:,\s*"([^"]*)")?'
)
# These are elements of tasks, not labels.
ELEMENTS = {"messagecleared", "messagerelay", "messagetimeout", "messagetype"}

# The settings of the sorter whose values aren't listed in modelkeys.toml.
NOYES = ["false", "true"]
SORTING = {
    "sortbarcodeenable": NOYES,
    "sortbarcodeside": ["bothsides", "front", "rear"],
    "sortbarcodeuserotatedimage": NOYES,
    "sortmultifeedenable": NOYES,
    "sortpatchenable": NOYES,
    "sortsizeenable": NOYES,
}


def mistakes(code):
    """Returns the mistakes in the label names that some C++ code uses."""
    found = []
    for name, english in NAMED.findall(code):
        if name in ELEMENTS:
            continue
        is_text = "%" in english and not name.startswith("E_")
        if name not in LABELS:
            found.append(f"{name} has no text")
        elif is_text and printed(english) != printed(LABELS[name]):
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
            '"E_NOMIXING", "can\'t be mixed (%s)"': [],
            'LabelGet("pages", "???", -1)': ["pages has no text"],
            '{DEV_MSG_PAPERJAM, "messagejam"}': ["messagejam has no text"],
            '{"about_meterpower", "%d hours"}': ["about_meterpower has other fields than the code"],
        }
        for code, expected in cases.items():
            with self.subTest(code):
                self.assertEqual(mistakes(code), expected)

    def test_every_value_of_a_sorting_setting_has_a_text(self):
        """The sorter looks up a label by the setting's name, "_" and the value."""
        said = Keys(load(ROOT / "data/modelkeys.toml"), CATALOGUE.capabilities).allowed
        settings = SORTING | {key: values for key, values in said.items() if key.startswith("sort")}
        for rule in ("sortbarcode", "sortpatch"):
            settings[f"{rule}followingpaperdestination"] = settings[f"{rule}paperdestination"]
        names = {f"{name}_{value}" for name, values in settings.items() for value in values}
        self.assertEqual(names - LABELS.keys(), set())

    def test_translators_find_every_text_in_their_file(self):
        """Run tools/translations.sh after each change of an English text."""
        folder = ROOT / "data/languages"
        with tempfile.NamedTemporaryFile("w", suffix=".pot", encoding="utf-8") as template:
            template.write(Translations(folder, LABELS).template())
            template.flush()
            for path in folder.glob("*.po"):
                compare = ["msgcmp", "--use-untranslated", "--use-fuzzy", path, template.name]
                found = subprocess.run(compare, capture_output=True, text=True)
                self.assertEqual(found.returncode, 0, found.stderr)


if __name__ == "__main__":
    unittest.main()
