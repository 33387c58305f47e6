#!/usr/bin/env bash
# Scans a batch with the simulated scanner, and prints a line for each page:
#     ./scan.sh [FOLDER [SHEETS]] [SETTING=VALUE]...
#     ./scan.sh letters 10 windowenabledlist=frontbitonal_00,rearbitonal_00   # in black and white
#     MODEL=tav900 ./scan.sh letters 10 imageresolutionx=300_dpi compressionmode=jpeg
#     SIMULATOR="sheet 2 jam" ./scan.sh    # simulator/README.md lists what can be simulated
#     WINDOW=yes ./scan.sh                 # with a window for settings and a preview
# Without arguments, the script scans 3 sheets into the folder "pages". Existing pages are kept, and
# new pages are numbered after them. The script first installs missing packages and builds the
# programs. docs/settings.md lists the settings. The program that scans is tools/scan.cpp.
set -euo pipefail
source=$(dirname "$(realpath "$0")") # don't cd: FOLDER is relative to the caller's folder

where=(pages 3) # the folder and the number of sheets
for part in 0 1; do
    if (($#)) && [[ $1 != *=* ]]; then
        where[part]=$1
        shift
    fi
done
if [[ ${where[0]} == -* || ! ${where[1]} =~ ^[1-9][0-9]*$ ]]; then
    sed -n '2,/^set/s/^# //p' "$source/scan.sh"
    exit 2
fi

(
    cd "$source"
    tools/install.sh native
    cmake --preset native >/dev/null
    cmake --build --preset native --target scan stage
)
stage=$source/build/native/stage
TAV_OVERRIDEINI=$stage "$source/build/native/scan" "$stage/opt/morva/${MODEL:-tav100}/lib/scancore.so" \
    "${where[@]}" "$@"
