#!/usr/bin/env bash
# Installs what is missing, builds, and runs all tests: ./test.sh [native|x86-32|sanitize|threads]
# Tests of other users, small disks and networks need root.
set -euo pipefail
cd "$(dirname "$0")"

preset=${1:-native}
((EUID == 0)) || echo "== You aren't root: some tests will fail, and others skip themselves"
tools/install.sh "$preset"
echo "== Building $preset"
cmake --preset "$preset"
cmake --build --preset "$preset"
echo "== Testing $preset"
# Apart from other processes, where that is allowed: the driver would heed a set-up program among them. The
# shell comes first there, and so collects those that tests leave behind.
alone=(unshare --pid --fork --kill-child --mount-proc)
"${alone[@]}" true 2>/dev/null || alone=()
"${alone[@]}" bash -c 'ctest --preset "$0"; exit' "$preset"
