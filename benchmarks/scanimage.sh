#!/usr/bin/env bash
# Measures how long it takes to scan 100 color pages of 25 MB into files: with the example front
# end, and with scanimage and its test device (Debian package sane-utils). Build the preset "native"
# first.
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
    # The test device has sheets of 200 x 200 mm. This resolution gives images of the same size as
    # above.
    echo -n "$round: scanimage "
    time scanimage -d test --mode Color --resolution 368 -x 200 -y 200 --batch="$pages/%d.pnm" \
        --batch-count=100 &>/dev/null
    rm "$pages"/*
done
