"""Tests the tool tools/catalogue: the files that it generates, and the mistakes that stop it."""

import re
import runpy
import sys
import tempfile
import unittest
from pathlib import Path
from unittest import mock

ROOT = Path(__file__).parents[2]
FILES = {
    "groups.toml": "paper = 0x100",
    "values.toml": 'noyes = [[1, "false", "No"], [2, "true", "Yes"]]',
    "profile.toml": 'id = "Default"',
    "labels/messages.toml": 'hello = "Hello"',
    "modelkeys.toml": """
        needed = ["tray"]
        each_device = ["width"]
        lists = { tray = "TRAY", side = ["front", "rear"] }
        ranges = { width = "of a sheet" }
        flags = { duplex = "both sides", stamp = "" }
        texts = { title = "in dialogs" }
    """,
    "models/common.toml": "stamp = true",
    "models/m1.toml": 'tray = ["true"]',
}
TRAY = 'group = "paper"\n[TRAY]\nid = 7\nvalues = "noyes"\nlabel = "Tray"\n'


def translated(texts):
    """Returns the content of a translation file with these texts."""
    header = {"": "Content-Type: text/plain; charset=UTF-8\\n"}
    flag = "#, c-format\n"
    return "\n".join(
        f'{flag if "%" in text else ""}msgid "{text}"\nmsgstr "{words}"\n'
        for text, words in (header | texts).items()
    )


class CatalogueTest(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.data = Path(folder.name) / "data"
        self.out = Path(folder.name) / "out"

    def run_tool(self, capabilities, **files):
        """Runs the tool with a small catalogue. Returns its error message, or an empty string."""
        for name, text in (FILES | {"capabilities/paper.toml": capabilities} | files).items():
            path = self.data / name
            path.parent.mkdir(parents=True, exist_ok=True)
            path.write_text(text, encoding="utf-8")
        with mock.patch.object(sys, "argv", ["catalogue", self.data, self.out]):
            try:
                runpy.run_path(str(ROOT / "tools/catalogue"), run_name="__main__")
            except SystemExit as stop:
                return stop.code
        return ""

    def made(self, name):
        return re.sub(r"\s*\n\s*", "", (self.out / name).read_text(encoding="utf-8"))

    def test_a_record_reaches_every_file(self):
        self.assertEqual(self.run_tool(TRAY + 'default = "true"\nelement = "box"'), "")
        parts = {
            "db_def.h": ["DB_ID_TRAY = 7,", "DB_ID_TRAY_ENUM_TRUE = 2,"],
            "db_registry.inc": ["DB_CAPABILITY(MACHINE, CDbEnum, TRAY)"],
            "db_sent.inc": ["DB_ID_TRAY,"],
            "lookup.dbc": [
                "<item><db><id>DB_ID_TRAY</id></db><lx><id>box</id></lx>",
                "<tw><grp>DB_GROUP_PAPER</grp><lx>box</lx></tw>",
                "<en><db>DB_ID_TRAY_ENUM_FALSE</db><lx>false</lx>",
            ],
            "database.dbc": [
                "<enum id='DB_ID_TRAY' type='DB_DATATYPE_LONG' ",
                "device='DB_DEVICEDATA_FWADFFLATBEDMIREL'><bin id='DB_BIN_MACHINE'>",
                "<access>DB_ACCESS_READWRITE</access><default>DB_ID_TRAY_ENUM_TRUE</default>",
                "<defaultenum>DB_ID_TRAY_ENUM_FALSE</defaultenum>",
            ],
            "labels.dbc": [
                "<label>box</label><en_usa>Tray</en_usa>",
                "<label>enum_box_true</label><en_usa>Yes</en_usa>",
                "<label>hello</label><en_usa>Hello</en_usa>",
            ],
        }
        for name, texts in parts.items():
            for text in texts:
                self.assertIn(text, self.made(name))

    def test_a_capability_without_access_is_known_but_has_no_settings(self):
        self.assertEqual(self.run_tool(TRAY + 'access = "undefined"'), "")
        self.assertIn("DB_ID_TRAY", self.made("lookup.dbc"))
        self.assertNotIn("DB_ID_TRAY", self.made("database.dbc"))

    def test_cameras_differ_where_the_record_says_so(self):
        gain = '[GAIN]\nid = 1\ngroup = "paper"\nscope = "camera"\nlabel = "Gain"\n'
        gain += "default = 1\nmin = -9\nmax = 9\n"
        cases = {
            "": {"BITONAL_FRONT": 1, "COLOR_FRONT": 1},
            "color.default = 2": {"BITONAL_FRONT": 1, "COLOR_FRONT": 2},
            'cameras = "color"': {"COLOR_FRONT": 1},
        }
        for record, expected in cases.items():
            with self.subTest(record):
                self.assertEqual(self.run_tool(TRAY + gain + record), "")
                bins = r"'DB_BIN_(\w+)'><access>\w+</access><default>(\d)"
                found = re.findall(bins, self.made("database.dbc"))
                self.assertEqual({bin: int(default) for bin, default in found}, expected)

    def test_a_translation_reaches_its_labels(self):
        """Labels with the same text share a translation, also if only a number differs.

        Labels without a translation are English.
        """
        texts = """
            red = "Red & hot"
            blue = "Blue\\nsky"
            file1 = "File 1"
            file2 = "File 2"
            a4 = "A4"
            open = "Open"
            open_door = "Open"
        """
        notes = 'same = ["A*"]\napart = ["open_door"]\n[notes]\nOpen = "not closed"'
        german = {"Red & hot": "Rot & heiß", "File {number}": "Datei {number}", "Open": "Offen"}
        files = {"labels/more.toml": texts, "languages/notes.toml": notes}
        po = translated(german) + '\nmsgctxt "open_door"\nmsgid "Open"\nmsgstr "Öffnen"\n'
        self.assertEqual(self.run_tool(TRAY, **files, **{"languages/cs_cze.po": po}), "")
        for name, english, czech in (
            ("red", "<![CDATA[Red & hot]]>", "<![CDATA[Rot & heiß]]>"),
            ("blue", "Blue@nsky", "Blue@nsky"),
            ("file2", "File 2", "Datei 2"),
            ("open", "Open", "Offen"),
            ("open_door", "Open", "Öffnen"),
        ):
            columns = f"<label>{name}</label><en_usa>{english}</en_usa><ar_arb>{english}</ar_arb>"
            found = self.made("labels.dbc").partition(columns)[2].partition("</item>")[0]
            self.assertTrue(found.endswith(f"<cs_cze>{czech}</cs_cze>"), name)
        template = (self.out / "labels.pot").read_text(encoding="utf-8")
        self.assertIn('\n#. not closed\n#. A value of: Open\nmsgctxt "open_door"\n', template)
        self.assertEqual(template.count("File"), 1)
        self.assertNotIn("A4", template)

    def test_a_translation_that_cannot_be_right_stops_the_build(self):
        hours = "%s: %d.%1.1d hours {0} {1}"
        cases = {
            (hours, "%s: {1} %d,%1.1d Std. {0}"): "",
            (hours, "%d.%1.1d %s {0} {1}"): "format specifications",  # reported by msgfmt
            (hours, "%s: %d.%1.1d {0}"): "has other fields",
            ("Wait.", "请稍候。"): "",
            ("Wait.", "Bitte war"): "is it cut?",
            ("Version: ", "Version:"): "has other blanks",
            ("Gray", "<b>Grau</b>"): "has markup",
            ("Gray", "Gr@u"): 'can\'t hold "@"',
        }
        for (english, german), complaint in cases.items():
            with self.subTest(german):
                files = {
                    "labels/more.toml": f'text = "{english}"',
                    "languages/de_deu.po": translated({english: german}),
                }
                found = self.run_tool(TRAY, **files)
                self.assertIn(complaint, found)
                self.assertEqual("de_deu.po" in found, complaint != "")
        files = {"languages/de_deu.po": translated({}), "languages/de.po": translated({})}
        self.assertIn("unknown language de", self.run_tool(TRAY, **files))
        files = {"languages/notes.toml": 'apart = ["nosuch"]'}
        self.assertIn('no label or text "nosuch"', self.run_tool(TRAY, **files))

    def test_models_speak_like_devices(self):
        model = """
            title = "R & D"
            tray = ["false", "true"]
            width = { min = 2, max = 9 }
            duplex = true
            flatbed.width = { max = 7 }
            constrain.box = ["true"]
            sortsize.side = ["rear"]
            [[device]]
            devicefriendlyname = "One"
            group = "models"
            devicetype = "adf"
            usb = { vid = 0x12, mfg = "Us" }
            network = ["ether"]
        """
        tray = TRAY + 'driver = "box"'
        parts = 'side = ["rear"]\nflatbed.width.max = 8'
        files = {"models/m1.toml": model, "simulated/m1.toml": parts}
        self.assertEqual(self.run_tool(tray, **files), "")
        self.assertEqual(
            self.made("dbconfig.xml"),
            "<dbconfig><common><reportinquiry><supported><id>stamp</id></supported></reportinquiry>"
            "</common><m1><reportinquiry>"
            "<string><id>title</id><value><![CDATA[R & D]]></value></string>"
            "<enum><id>tray</id><value>false</value><value>true</value></enum>"
            "<range><id>width</id><rangemin>2</rangemin><rangemax>9</rangemax></range>"
            "<range><id>width_flatbed</id><rangemax>7</rangemax></range>"
            "<enum><id>app_box_action</id><value>constrain</value></enum>"
            "<enum><id>app_box</id><value>true</value></enum>"
            "<supported><id>duplex</id></supported>"
            "<sortsize><enum><id>side</id><value>rear</value></enum></sortsize>"
            "</reportinquiry></m1></dbconfig>",
        )
        report = self.made("inquiry_m1.xml")  # the simulated scanner has all parts of the model
        self.assertIn("<enum><id>side</id><value>rear</value></enum>", report)
        self.assertNotIn("flatbed", report)
        device = self.made("deviceconfig_m1.xml")
        self.assertTrue(device.startswith("<devdevicelist><devicelist><device><group>models"))
        self.assertIn("<model>m1</model><devicefriendlyname>One</devicefriendlyname>", device)
        self.assertIn("<devicefilename>m1</devicefilename>", device)
        self.assertIn("<usb><vid>0x0012</vid><mfg>Us</mfg></usb>", device)
        self.assertIn("<ether><vid>0x0012</vid><mfg>Us</mfg></ether>", device)

    def test_a_mistake_in_a_model_names_its_key(self):
        tray = 'tray = ["true"]\n'
        cases = {
            "": "m1.toml: tray is missing",
            'tray = ["maybe"]': 'm1.toml: tray has no value "maybe"',
            "tray = true": "m1.toml: tray can't be True",
            tray + 'side = ["left"]': 'side has no value "left"',
            tray + "color = true": "unknown key color",
            tray + "color.max = 1": "unknown key color",
            tray + "duplex = false": "duplex can't be False",
            tray + "width = { min = 3, max = 2 }": "width can't be {'min': 3, 'max': 2}",
            tray + "width.most = 2": "width can't be {'most': 2}",
            tray + "flatbed.duplex = true": "flatbed: duplex is for the whole scanner",
            tray + 'remove.tray = ["maybe"]': 'remove: tray has no value "maybe"',
            tray + 'remove.side = ["rear"]': "remove: unknown key side",
            tray + "sortsize.height = 1": "sortsize: unknown key height",
            tray + "sortsize = true": "sortsize can't be True",
            tray + '[[device]]\ngroup = "model"': "device: group can't be 'model'",
            tray + '[[device]]\nusb = "1209"': "device: usb can't be '1209'",
            tray + "[[device]]": "device: usb is missing",
            tray + '[[device]]\nnetwork = ["rope"]': 'device: network has no value "rope"',
        }
        for model, complaint in cases.items():
            with self.subTest(complaint):
                self.assertIn(complaint, self.run_tool(TRAY, **{"models/m1.toml": model}))
                self.assertFalse(self.out.exists())
        self.assertIn("m 2.toml: a model can't", self.run_tool(TRAY, **{"models/m 2.toml": tray}))
        words = [f"word{number}" for number in range(500)]
        many = FILES["modelkeys.toml"].replace('["front", "rear"]', str(words))
        files = {"modelkeys.toml": many, "models/m1.toml": f"{tray}side = {words}"}
        self.assertIn("m1.toml: 502 values", self.run_tool(TRAY, **files))
        for name, complaint in {
            "simulated/m1.toml": "m1.toml: simulated: sortsize is for the model",
            "simulated/m3.toml": "simulated/m3.toml: there is no such model",
        }.items():
            self.assertIn(complaint, self.run_tool(TRAY, **{name: 'sortsize.side = ["rear"]'}))

    def test_a_model_that_has_gone_leaves_nothing(self):
        model = 'tray = ["true"]\n[[device]]\ndevicefriendlyname = "Two"\n'
        model += 'group = "models"\ndevicetype = "adf"\nusb = { vid = 1 }'
        self.assertEqual(self.run_tool(TRAY, **{"models/m2.toml": model}), "")
        self.assertIn("Two", self.made("deviceconfig_m2.xml"))
        # The model m1 has no device, but still gets a file.
        self.assertNotIn("Two", self.made("deviceconfig_m1.xml"))
        (self.data / "models/m2.toml").unlink()
        self.assertEqual(self.run_tool(TRAY), "")
        self.assertFalse(list(self.out.glob("*_m2.xml")))

    def test_an_unchanged_file_keeps_its_time(self):
        self.run_tool(TRAY)
        times = {path: path.stat().st_mtime_ns for path in self.out.iterdir()}
        self.run_tool(TRAY.replace('"Tray"', '"Drawer"'))
        changed = {path.name for path, time in times.items() if path.stat().st_mtime_ns != time}
        self.assertEqual(changed, {"labels.dbc", "labels.pot"})

    def test_a_mistake_names_its_record(self):
        start = '[X]\nid = 1\ngroup = "paper"\nlabel = "X"\n'
        yes_or_no = start + 'values = "noyes"\n'
        numbers = start + "default = 5\nmin = 0\nmax = 10\n"
        cases = {
            yes_or_no.replace("1", "7"): "X: id 7 is that of TRAY",
            yes_or_no.replace("1", "0"): "X: the id has to be a number",
            yes_or_no.replace("paper", "paint"): 'X: unknown group "paint"',
            yes_or_no.replace('"X"', '""'): "x: a label without text",
            yes_or_no + 'default = "maybe"': 'X: no value "maybe"',
            yes_or_no + 'offered = ["true"]\ndefault = "false"': "X: the default isn't offered",
            yes_or_no + 'access = "free"': 'X: unknown access "free"',
            yes_or_no + 'element = "tray"': "TRAY: label tray has two texts",
            yes_or_no + "colour = 1": "X: unknown key colour",
            yes_or_no + 'sent = "no"': "X: sent can't be 'no'",
            yes_or_no + 'driver = "tray"': "TRAY: driver tray is that of X",
            yes_or_no + 'color.default = "true"': "X: the scanner as a whole has no cameras",
            yes_or_no + "min = 3": "X: a record has either values",
            yes_or_no.replace("[X]", "[x]"): 'x: "x" can\'t be a constant',
            start: "X: a record has either values",
            start + 'values = "yesno"': 'X: values.toml has no list "yesno"',
            start + 'values = [[1, "a", "A"], [1, "b", "B"]]': "X: two values with the number 1",
            start + 'values = [[1, "a", "A"], [2, "a", "A"]]': "X: two values with the constant A",
            start + 'values = [[1, "a", ""]]': "enum_x_a: a label without text",
            start + 'values = [[1, "a", 5]]': "X: a text can't be 5",
            start + 'values = [["a", 1, "A"]]': "X: a value is [number, word, label]",
            start + 'values = [[1, "a&b", "A"]]': 'X: "a&b" can\'t be a word',
            numbers + "color.defualt = 1": "X: unknown key defualt",
            numbers + "step = 4": "X: the default 5 isn't on a step of 4",
            numbers + "step = true": "X: step can't be True",
            numbers.replace("10", "3000000000"): "X: 3000000000 is too large",
            numbers.replace("5", "11"): "X: the default 11 isn't from 0 to 10",
            numbers.replace("5", '"5"'): "X: a range has numbers",
            start + 'length = 2\ndefault = "abc"': "X: the default is longer than 2",
        }
        for record, complaint in cases.items():
            with self.subTest(complaint):
                self.assertIn(complaint, self.run_tool(TRAY + record))
                self.assertFalse(self.out.exists())

    def test_the_header_has_the_form_that_the_compiler_reads(self):
        """dbc requires a name and a number on each line. Device bits and groups are hexadecimal."""
        self.run_tool(TRAY)
        lines = (self.out / "db_def.h").read_text().splitlines()
        for line in [line for line in lines if " DB_" in line]:
            number = "0x[0-9a-f]+" if re.search("DB_(DEVICEDATA|GROUP)_", line) else r"\d+"
            self.assertRegex(line, rf"^    DB_\w+ = {number},$")


if __name__ == "__main__":
    unittest.main()
