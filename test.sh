#!/usr/bin/env bash
# Installs missing packages, builds the project and runs all tests:
#     ./test.sh [native|x86-32|sanitize|threads]
# Run the script as root: tests that use other users, small disks or networks require it.
set -euo pipefail
cd "$(dirname "$0")"

preset=${1:-native}
((EUID == 0)) || echo "== You aren't root: some tests will fail, and others skip themselves"
tools/install.sh "$preset"
# After a run with sudo, the user must still be able to build without sudo.
((EUID != 0)) || trap 'chown -R --reference=. build' EXIT
echo "== Building $preset"
cmake --preset "$preset"
cmake --build --preset "$preset"
echo "== Testing $preset"
# Run the tests in a separate process namespace, if that is allowed. Otherwise, the driver would
# detect an installer that is running on this machine, and behave differently. The shell is the
# first process in the namespace, so it reaps the processes that tests leave behind.
alone=(unshare --pid --fork --kill-child --mount-proc)
"${alone[@]}" true 2>/dev/null || alone=()
"${alone[@]}" bash -c 'ctest --preset "$0"; exit' "$preset"
