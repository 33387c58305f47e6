#!/usr/bin/env bash
# Installs what is missing, builds, and runs all tests: ./test.sh [native|x86-32|sanitize|threads]
set -euo pipefail
cd "$(dirname "$0")"

preset=${1:-native}
tools/install.sh "$preset"
echo "== Building $preset"
cmake --preset "$preset"
cmake --build --preset "$preset"
echo "== Testing $preset"
ctest --preset "$preset"
