#!/usr/bin/env bash
# The programs in the pages work as they stand there: first_front_end.sh STAGE CXX [FLAG]...
# docs/front-end.md has a front end, docs/device-library.md a device library; README.md and
# docs/office.md have programs that use the library's services.
set -euo pipefail
source=$(dirname "$0")/../..
root=$(mktemp -d)
trap 'rm -rf "$root"' EXIT
mkdir "$root/tmp"
tar -ch --exclude='*_inside.so' -C "$1" opt | tar -x -C "$root" # those are large, and for tests only
export TAV_OVERRIDEINI=$root HOME=$root TMPDIR=$root/tmp TERM=dumb
simulated=$1/opt/morva/tav100/lib/device.so
build=$1/..
shift

# Other places than /tmp, which belongs to everybody.
program_in() { # PAGE [N]
    awk -v n="${2:-1}" '/^```/ { isIn = $0 == "```cpp" && --n == 0; next } isIn' "$source/$1" |
        sed "s#/tmp/#$root/tmp/#"
}
scan() { # gives the number of fronts
    "$root/first" "$root/opt/morva/tav100/lib/scancore.so" | tee "$root/output" >&2
    [[ $(tail -1 "$root/output") == endofoutput ]]
    grep -c "^front: $root" "$root/output"
}

program_in docs/front-end.md >"$root/first.cpp"
"$@" -std=c++20 "$root/first.cpp" -o "$root/first" -ldl
[[ $(scan) == 3 ]]

program_in docs/device-library.md >"$root/device.cpp"
"$@" -std=c++20 -fPIC -shared "$root/device.cpp" -o "$root/opt/morva/tav100/lib/device.so"
[[ $(scan) == 1 ]]
"$build/scan" "$root/opt/morva/tav100/lib/scancore.so" "$root/pages" 1 # has no rear to scan

lib=$root/opt/morva/tav100/lib
for page in docs/office.md README.md; do
    program_in "$page" >"$root/linked.cpp"
    "$@" -std=c++20 "-I$source" "$root/linked.cpp" "$lib/scancore.so" "-Wl,-rpath,$lib" -o "$root/linked"
done
"$root/linked" # that of README.md
grep -q hello "$root/var/morva/tav100/isis/log/driver/driver_tav100.log"

program_in docs/device-library.md 2 >"$root/bytes.cpp"
"$@" -std=c++20 "-I$source" "$root/bytes.cpp" "$lib/scancore.so" "-Wl,-rpath,$lib" -o "$root/bytes"
[[ $("$root/bytes" "$simulated") == "success: 5 bytes came back" ]]
