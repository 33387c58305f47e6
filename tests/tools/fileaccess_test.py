"""Tests that the library changes files only through os/base/os_openfile.h and os/base/os_fileactions.h.

Other users can replace any file or folder in a shared folder by a link. These two headers protect
against this, and the functions of the system don't.
"""

import re
import unittest
from pathlib import Path

ROOT = Path(__file__).parents[2]
FUNCTIONS = (
    "open openat openat2 open64 creat fopen freopen opendir unlink unlinkat remove rmdir rename renameat "
    "renameat2 mkdir mkdirat chmod fchmodat chown lchown fchownat mkfifo mkfifoat mknod mknodat link linkat "
    "symlink symlinkat truncate utime utimes utimensat mkstemp mkostemp mkdtemp chroot mount"
).split()
STANDARD = (
    "remove remove_all rename resize_file permissions last_write_time copy copy_file copy_symlink "
    "create_directory create_directories create_symlink create_directory_symlink create_hard_link "
    "directory_iterator recursive_directory_iterator"
).split()
CALL = re.compile(
    rf"(?<![\w.>:])(?:::)?(?:{'|'.join(FUNCTIONS)})\("
    rf"|\b(?:fs|std::filesystem)::(?:{'|'.join(STANDARD)})\b"
    r"|\bstd::(?:[io]?fstream|basic_\w*filebuf|filebuf)\b"
    r"|\bSYS_(?:open|unlink|rename|mkdir|chmod)\w*"
)
# The calls that are allowed in other files, and why.
EXCEPTIONS = {
    "os/base/os_fileactions.cpp": "protects against links",
    "os/base/os_openfile.cpp": "protects against links",
    "os/channel/os_coslogcollectorfile.cpp": "opens one folder after the other, and follows no links",
    "os/channel/os_tcppeer.cpp": "reads /proc",
    "os/config/os_coscfginfo.cpp": "reads /etc and /proc",
    "os/config/os_environment.cpp": "reads /proc",
    "os/device/os_usbpresent.cpp": "reads /sys and /run/udev",
    "os/file/os_cosfilefind.cpp": "reads /sys",
    "os/process/os_cosprocess.cpp": "reads /proc",
    "os/process/os_forkguard.cpp": "opens /dev/null",
    "os/start/os_coscfgarguments.cpp": "reads /proc",
}


def calls():
    for layer in ("os", "db", "dev", "drv"):
        for file in sorted((ROOT / layer).rglob("*")):
            if file.suffix in (".h", ".cpp"):
                name = file.relative_to(ROOT).as_posix()
                text = file.read_text("utf-8")
                lambdas = {f"{local}(" for local in re.findall(r"\bauto (\w+) =\s*\[", text)}
                for number, line in enumerate(text.split("\n"), 1):
                    found = CALL.search(line.split("//")[0])
                    if found and found.group() not in lambdas:
                        yield name, f"{name}:{number}: {found.group()}"


class FileAccessTest(unittest.TestCase):
    def test_only_the_exceptions_call_the_system(self):
        self.assertEqual([], [call for name, call in calls() if name not in EXCEPTIONS])

    def test_all_exceptions_are_needed(self):
        self.assertEqual(set(EXCEPTIONS), {name for name, _ in calls()})


if __name__ == "__main__":
    unittest.main()
