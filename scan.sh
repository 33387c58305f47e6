#!/usr/bin/env bash
# Scans a batch with a simulated scanner, and shows what arrives:
#     ./scan.sh [FOLDER [SHEETS [SETTING=VALUE]...]]
#     MODEL=tav900 ./scan.sh pages 10 imageresolutionx=300_dpi compressionmode=jpeg
#     WINDOW=yes ./scan.sh                          # with a window for settings and a preview
# It installs what is missing and builds first. Pages that are there stay, and the new ones come
# behind them. tools/scan.cpp is the program behind it.
set -euo pipefail
cd "$(dirname "$0")"

folder=${1:-pages} sheets=${2:-3}
shift $(($# < 2 ? $# : 2))

tools/install.sh native
cmake --preset native >/dev/null
cmake --build --preset native --target scan stage
stage=$PWD/build/native/stage
TAV_OVERRIDEINI=$stage build/native/scan "$stage/opt/morva/${MODEL:-tav100}/lib/scancore.so" \
    "$folder" "$sheets" "$@"
