#!/usr/bin/env bash
# Builds the example programs of the pages and runs them, so that the examples keep working.
# Usage: first_front_end.sh STAGE CXX [FLAG]...
# docs/front-end.md contains a front end, and a program that uses the OS services of the library.
# docs/device-library.md contains a device library.
set -euo pipefail
source=$(dirname "$0")/../..
root=$(mktemp -d)
trap 'rm -rf "$root"' EXIT
mkdir "$root/tmp"
# The *_inside.so libraries are large, and only tests need them.
tar -ch --exclude='*_inside.so' -C "$1" opt | tar -x -C "$root"
export TAV_OVERRIDEINI=$root HOME=$root TMPDIR=$root/tmp TERM=dumb
simulated=$1/opt/morva/tav100/lib/device.so
build=$1/..
shift

# Prints the N-th C++ program of a page. In the program, /tmp is replaced by a folder of this test,
# because all users share /tmp.
program_in() { # PAGE [N]
    awk -v n="${2:-1}" '/^```/ { isIn = $0 == "```cpp" && --n == 0; next } isIn' "$source/$1" |
        sed "s#/tmp/#$root/tmp/#"
}
scan() { # prints the number of front images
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
# The example program scan must also work with this device library, which has no rear camera.
"$build/scan" "$root/opt/morva/tav100/lib/scancore.so" "$root/pages" 1

lib=$root/opt/morva/tav100/lib
program_in docs/front-end.md 3 >"$root/linked.cpp"
"$@" -std=c++20 "-I$source" "$root/linked.cpp" "$lib/scancore.so" "-Wl,-rpath,$lib" -o "$root/linked"
"$root/linked"
grep -q hello "$root/var/morva/tav100/isis/log/driver/driver_tav100.log"

program_in docs/device-library.md 2 >"$root/bytes.cpp"
"$@" -std=c++20 "-I$source" "$root/bytes.cpp" "$lib/scancore.so" "-Wl,-rpath,$lib" -o "$root/bytes"
[[ $("$root/bytes" "$simulated") == "success: 5 bytes came back" ]]
