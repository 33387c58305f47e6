#!/usr/bin/env bash
# Checks that the example front end keeps only complete pages, and that it reports errors.
# Usage: scan_program.sh BUILD
set -euo pipefail
if [[ ${IS_ALONE:-} != yes ]]; then
    IS_ALONE=yes exec unshare -m "$0" "$@" # mount the small disk for this test only
fi
root=$(mktemp -d)
trap 'umount "$root/pages"; rm -rf "$root"' EXIT
mkdir "$root/tmp" "$root/pages"
mount -t tmpfs -o size=30m tmpfs "$root/pages"
ln -s "$1/stage/opt" "$root/opt"
export TAV_OVERRIDEINI=$root HOME=$root TMPDIR=$root/tmp TERM=dumb

# Runs the program. Arguments: the expected exit status, a text that the output must contain, and
# the arguments for the program.
expect() {
    local status=0 wanted=$1 text=$2
    shift 2
    "$build/scan" "$root/opt/morva/${MODEL:-tav100}/lib/scancore.so" "$root/pages" "$@" &>"$root/output" || status=$?
    if [[ $status != "$wanted" ]] || ! grep -q -- "$text" "$root/output"; then
        printf '%s ended with %s, and without "%s":\n' "$*" "$status" "$text"
        cat "$root/output"
        exit 1
    fi
}
build=$1
expect 1 "page0003.tif: No space left on device" 3 inputdocument=onesidedfront
[[ $(ls "$root/pages") == $'page0001.tif\npage0002.tif' ]]
rm "$root"/pages/*
expect 1 "it can be 100_dpi .* 300_dpi" 1 imageresolutionx=300
expect 1 "no such setting" 1 duplex=off
MODEL=tav900 expect 1 "can have 9 characters at most" 1 iatemplatea=FFFFFFFFFF
expect 2 usage 1 300_dpi
SIMULATOR="sheet 2 jam" expect 0 "^6 pages" 3 compressionmode=jpeg <<<"the sheet is back"
SIMULATOR="sheet 2 jam" expect 1 "the scan ended: paperjam" 3 compressionmode=jpeg </dev/null
SIMULATOR="on getoutput 2 offline" expect 1 "the scan ended: disconnected" 3 compressionmode=jpeg

# The scan stops after the front of sheet 2.
rm "$root"/pages/*
SIMULATOR="on getoutput 5 answer paperjam" expect 1 "page0003.jpg: its sheet must be scanned again" 3 compressionmode=jpeg </dev/null
[[ $(ls "$root/pages") == $'page0001.jpg\npage0002.jpg\npage0003.jpg.incomplete' ]]

# Two programs that scan into the same folder at the same time keep all pages.
rm "$root"/pages/*
for model in tav100 tav900; do
    SIMULATOR="pace 50" "$build/scan" "$root/opt/morva/$model/lib/scancore.so" "$root/pages" 5 compressionmode=jpeg >/dev/null &
done
wait
[[ $(find "$root/pages" -name 'page*.jpg' | wc -l) == 20 ]]

# Another user replaces the first unfinished pages by links, and then the folder. The program doesn't
# follow the links.
mkdir "$root/letters" "$root/private"
echo secret >"$root/private/file"
SIMULATOR="pace 100" "$build/scan" "$root/opt/morva/tav100/lib/scancore.so" "$root/letters" 4 compressionmode=jpeg >/dev/null &
python3 - "$root/letters" <<'END'
import ctypes, os, sys

os.chdir(sys.argv[1])
here, exchange = -100, 2  # AT_FDCWD, RENAME_EXCHANGE
rename = ctypes.CDLL(None).renameat2
for page in (f"page000{number}.jpg" for number in range(1, 5)):
    os.symlink("../private/file", page + ".link")
    while rename(here, f"{page}.link".encode(), here, f"{page}.part".encode(), exchange) and not os.path.exists(page):
        pass
END
mv "$root/letters" "$root/moved"
ln -s private "$root/letters"
wait $!
[[ $(ls "$root/private") == file && $(<"$root/private/file") == secret ]]
[[ $(find "$root/moved" -name 'page*.jpg' | wc -l) == 8 ]]
