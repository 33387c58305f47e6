#!/usr/bin/env bash
# Regenerates the tables in docs/commands.md and docs/settings.md from the tables in the code:
#     tools/pages.sh [BUILD]
# BUILD is the build folder, build/native by default. New commands and settings are added to the end
# of their page. Move their rows to the sections in which readers will look for them.
set -euo pipefail
cd "$(dirname "$0")/.."

build=${1:-build/native}
cmake --build "$build" --target scancore_tests
SCANCORE_WRITE_PAGES=1 "$build/tests/scancore_tests" --gtest_brief=1 --gtest_filter='Pages.TellAll*'
git status --short docs
