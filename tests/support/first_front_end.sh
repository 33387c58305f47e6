#!/usr/bin/env bash
# The programs in the pages work as they stand there: first_front_end.sh STAGE CXX [FLAG]...
# docs/front-end.md has a front end, docs/device-library.md a device library.
set -euo pipefail
pages=$(dirname "$0")/../../docs
root=$(mktemp -d)
trap 'rm -rf "$root"' EXIT
mkdir "$root/tmp"
cp -rL "$1/opt" "$root/opt"
export TAV_OVERRIDEINI=$root HOME=$root TMPDIR=$root/tmp TERM=dumb
shift

# Other places than /tmp, which belongs to everybody.
program_in() { sed -n '/^```cpp$/,/^```$/{//!p}' "$pages/$1" | sed "s#/tmp/#$root/tmp/#"; }
scan() { # gives the number of fronts
    "$root/first" "$root/opt/morva/tav100/lib/scancore.so" | tee "$root/output" >&2
    [[ $(tail -1 "$root/output") == endofoutput ]]
    grep -c "^front: $root" "$root/output"
}

program_in front-end.md >"$root/first.cpp"
"$@" -std=c++20 "$root/first.cpp" -o "$root/first" -ldl
[[ $(scan) == 3 ]]

program_in device-library.md >"$root/device.cpp"
"$@" -std=c++20 -fPIC -shared "$root/device.cpp" -o "$root/opt/morva/tav100/lib/device.so"
[[ $(scan) == 1 ]]
