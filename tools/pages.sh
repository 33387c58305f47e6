#!/usr/bin/env bash
# Writes docs/commands.md and docs/settings.md anew, from the tables that the driver walks:
#     tools/pages.sh [BUILD]
set -euo pipefail
cd "$(dirname "$0")/.."

build=${1:-build/native}
cmake --build "$build" --target scancore_tests
SCANCORE_WRITE_PAGES=1 "$build/tests/scancore_tests" --gtest_brief=1 --gtest_filter='Pages.TellAll*'
git status --short docs
