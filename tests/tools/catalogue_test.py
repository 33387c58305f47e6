"""The catalogue's tool: what it makes of a small catalogue, and which mistakes stop it."""

import re
import subprocess
import sys
import tempfile
import unittest
from pathlib import Path

ROOT = Path(__file__).parents[2]
FILES = {
    "groups.toml": "paper = 0x100",
    "values.toml": 'noyes = [[1, "false", "No"], [2, "true", "Yes"]]',
    "profile.toml": 'id = "Default"',
    "labels/messages.toml": 'hello = "Hello"',
}
TRAY = 'group = "paper"\n[TRAY]\nid = 7\nvalues = "noyes"\nlabel = "Tray"\n'


class CatalogueTest(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.data = Path(folder.name) / "data"
        self.out = Path(folder.name) / "out"

    def run_tool(self, capabilities, **files):
        """Returns what the tool complains about."""
        for name, text in (FILES | {"capabilities/paper.toml": capabilities} | files).items():
            path = self.data / name
            path.parent.mkdir(parents=True, exist_ok=True)
            path.write_text(text, encoding="utf-8")
        tool = [sys.executable, "-B", ROOT / "tools/catalogue", self.data, self.out]
        return subprocess.run(tool, capture_output=True, text=True).stderr

    def made(self, name):
        return re.sub(r"\s*\n\s*", "", (self.out / name).read_text(encoding="utf-8"))

    def test_a_record_reaches_every_file(self):
        self.assertEqual(self.run_tool(TRAY + 'default = "true"\nelement = "box"\nsent = false'), "")
        self.assertIn("DB_ID_TRAY = 7,", self.made("db_def.h"))
        self.assertIn("DB_ID_TRAY_ENUM_TRUE = 2,", self.made("db_def.h"))
        self.assertIn("DB_CAPABILITY(MACHINE, CDbEnum, TRAY)", self.made("db_registry.inc"))
        self.assertIn(
            "<db><id>DB_ID_TRAY</id></db><lx><id>box</id></lx><tw><grp>DB_GROUP_PAPER</grp><lx>box</lx></tw>"
            "<en><db>DB_ID_TRAY_ENUM_FALSE</db><lx>false</lx>",
            self.made("lookup.dbc"),
        )
        self.assertIn(
            '<enum id="DB_ID_TRAY" type="DB_DATATYPE_LONG" device="DB_DEVICEDATA_NONE"><bin id="DB_BIN_MACHINE">'
            "<access>DB_ACCESS_READWRITE</access><default>DB_ID_TRAY_ENUM_TRUE</default>"
            "<defaultenum>DB_ID_TRAY_ENUM_FALSE</defaultenum><defaultenum>DB_ID_TRAY_ENUM_TRUE</defaultenum>",
            self.made("database.dbc"),
        )
        for label in ("box</label><en_usa>Tray", "enum_box_true</label><en_usa>Yes", "hello</label><en_usa>Hello"):
            self.assertIn(f"<label>{label}</en_usa>", self.made("labels.dbc"))

    def test_cameras_differ_where_the_record_says_so(self):
        both = '[GAIN]\nid = 1\ngroup = "paper"\nscope = "camera"\nlabel = "Gain"\n'
        cases = {
            "default = 1\nmin = -9\nmax = 9\ncolor.default = 2": {"BITONAL_FRONT": 1, "COLOR_FRONT": 2},
            "color = { default = 2, min = 0, max = 9 }": {"COLOR_FRONT": 2},
        }
        for record, defaults in cases.items():
            with self.subTest(record):
                self.assertEqual(self.run_tool(both + record), "")
                found = re.findall(r'"DB_BIN_(\w+)"><access>\w+</access><default>(\d)', self.made("database.dbc"))
                self.assertEqual({bin: int(default) for bin, default in found}, defaults)

    def test_a_gap_in_a_language_shows_the_english(self):
        text = 'red = { en_usa = "Red & hot", ch_chn = "红" }\nblue = "Blue\\nsky"'
        self.assertEqual(self.run_tool(TRAY, **{"labels/colors.toml": text}), "")
        labels = self.made("labels.dbc")
        red = "<![CDATA[Red & hot]]>"
        self.assertIn(f"red</label><en_usa>{red}</en_usa><ar_arb>{red}</ar_arb><ch_chn>红</ch_chn></item>", labels)
        self.assertIn("blue</label><en_usa>Blue@nsky</en_usa><ar_arb>Blue@nsky</ar_arb><ch_chn>Blue@nsky", labels)

    def test_an_unchanged_file_keeps_its_time(self):
        self.run_tool(TRAY)
        times = {path: path.stat().st_mtime_ns for path in self.out.iterdir()}
        self.run_tool(TRAY.replace('"Tray"', '"Drawer"'))
        changed = {path.name for path, time in times.items() if path.stat().st_mtime_ns != time}
        self.assertEqual(changed, {"labels.dbc"})

    def test_a_mistake_names_its_record(self):
        start = '[X]\nid = 1\ngroup = "paper"\nlabel = "X"\n'
        numbers = start + "default = 5\nmin = 0\nmax = 10\n"
        cases = {
            '[X]\nid = 7\ngroup = "paper"\nvalues = "noyes"\nlabel = "X"': "X: id 7 is that of TRAY",
            '[X]\nid = 0\ngroup = "paper"\nvalues = "noyes"\nlabel = "X"': "X: the id has to be a number",
            start.replace("paper", "paint") + 'values = "noyes"': 'X: unknown group "paint"',
            start + 'values = "yesno"': 'X: values.toml has no list "yesno"',
            start + 'values = "noyes"\ndefault = "maybe"': 'X: no value "maybe"',
            start + 'values = "noyes"\noffered = ["true"]\ndefault = "false"': "X: the default isn't offered",
            start + 'values = [[1, "a", "A"], [1, "b", "B"]]': "X: two values with the number 1",
            start + 'values = [[1, "a", "A"], [2, "a", "A"]]': "X: two values with the constant A",
            start + 'values = [[1, "a", ""]]': "enum_x_a: a label without text",
            start + 'values = "noyes"\ncolour = 1': "X: unknown key colour",
            start + 'values = "noyes"\naccess = "free"': 'X: unknown access "free"',
            start + 'values = "noyes"\nelement = "tray"': "TRAY: label tray has two texts",
            start.replace('"X"', '""') + 'values = "noyes"': "x: a label without text",
            start: "X: a record has either values",
            numbers.replace("5", "11"): "X: the default 11 isn't from 0 to 10",
            numbers + "step = 4": "X: the default 5 isn't on a step of 4",
            start + 'length = 2\ndefault = "abc"': "X: the default is longer than 2",
        }
        for record, complaint in cases.items():
            with self.subTest(complaint):
                self.assertIn(complaint, self.run_tool(TRAY + record))
                self.assertFalse(self.out.exists())

    def test_the_header_has_the_form_that_the_compiler_reads(self):
        """One name and number a line; the device's bits four characters behind the equals sign."""
        self.run_tool(TRAY)
        rows = [line for line in (self.out / "db_def.h").read_text().splitlines() if " DB_" in line]
        for row in rows:
            number = "0x[0-9a-f]+" if re.search("DB_(DEVICEDATA|GROUP)_", row) else r"\d+"
            self.assertRegex(row, rf"^    DB_\w+ = {number},$")


if __name__ == "__main__":
    unittest.main()
