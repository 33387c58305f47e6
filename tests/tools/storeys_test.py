"""Tests the layers: no source file includes a header from a folder of a higher layer."""

import re
import unittest
from pathlib import Path

ROOT = Path(__file__).parents[2]
# The layers, from the lowest to the highest. The folders in one layer may use each other.
FLOORS = [
    ["openusb", "pdfras"],  # separate libraries, of which the driver only uses the headers
    ["os/base"],
    ["os/config"],
    ["os/process", "os/file"],
    ["os/document"],
    ["os/channel", "os/image"],
    ["os/start"],
    ["os/device"],
    ["os/network"],
    ["os/monitor"],
    ["os/usb"],
    ["db/model"],
    ["db/values"],
    ["db/core"],
    ["db/cameras", "db/indexing", "db/paper", "db/print", "db/profile", "db/sorting"],
    ["db/capability", "db/setup"],
    ["db/load"],
    ["dev"],
    ["drv"],
    ["simulator"],
]
LEVELS = {room: level for level, floor in enumerate(FLOORS) for room in floor}


def room_of(path):
    return next((room for room in LEVELS if path.startswith(room + "/")), None)


def includes():
    for top in {room.split("/")[0] for room in LEVELS}:
        for file in sorted((ROOT / top).rglob("*")):
            if file.suffix in (".h", ".cpp"):
                source = file.relative_to(ROOT).as_posix()
                for header in re.findall(r'^#include "(.*)"', file.read_text("utf-8"), re.M):
                    yield source, header


class StoreysTest(unittest.TestCase):
    def test_every_source_has_a_room(self):
        self.assertEqual([], sorted({source for source, _ in includes() if not room_of(source)}))

    def test_no_include_leads_up(self):
        upwards = [
            f"{source} includes {header}"
            for source, header in includes()
            if room_of(header) and LEVELS[room_of(header)] > LEVELS[room_of(source)]
        ]
        self.assertEqual([], upwards)


if __name__ == "__main__":
    unittest.main()
