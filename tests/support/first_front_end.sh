#!/usr/bin/env bash
# The program in docs/front-end.md scans as it stands there: first_front_end.sh STAGE CXX [FLAG]...
set -euo pipefail
page=$(dirname "$0")/../../docs/front-end.md
root=$(mktemp -d)
trap 'rm -rf "$root"' EXIT
mkdir "$root/tmp"
ln -s "$1/opt" "$root/opt"
export TAV_OVERRIDEINI=$root HOME=$root TMPDIR=$root/tmp TERM=dumb
shift

sed -n '/^```cpp$/,/^```$/{//!p}' "$page" >"$root/first.cpp"
"$@" -std=c++20 "$root/first.cpp" -o "$root/first" -ldl
"$root/first" "$root/opt/morva/tav100/lib/scancore.so" >"$root/output"
cat "$root/output"
[[ $(grep -c "^front: $root" "$root/output") == 3 && $(tail -1 "$root/output") == endofoutput ]]
