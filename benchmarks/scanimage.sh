#!/usr/bin/env bash
# 100 color pages of 25 MB, from the start of the program to the last file: our front end beside
# scanimage with its test device (Debian's sane-utils). Needs a built tree.
set -euo pipefail
cd "$(dirname "$0")/.."

stage=$PWD/build/native/stage
pages=$(mktemp -d)
trap 'rm -rf "$pages"' EXIT
TIMEFORMAT=%R

for round in 1 2 3 4 5; do
    echo -n "$round: scan "
    time TAV_OVERRIDEINI=$stage build/native/scan "$stage/opt/morva/tav100/lib/scancore.so" \
        "$pages" 50 imageresolutionx=300_dpi >/dev/null
    rm "$pages"/*
    # Its sheets are 200 x 200 mm: this resolution gives pages of our size.
    echo -n "$round: scanimage "
    time scanimage -d test --mode Color --resolution 368 -x 200 -y 200 --batch="$pages/%d.pnm" \
        --batch-count=100 &>/dev/null
    rm "$pages"/*
done
