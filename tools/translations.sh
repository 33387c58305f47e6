#!/usr/bin/env bash
# Updates all translation files (data/languages/*.po) with the current English texts, and prints how
# many texts of each language aren't translated.
set -euo pipefail
cd "$(dirname "$0")/.."

made=$(mktemp -d)
trap 'rm -r "$made"' EXIT
python3 -B tools/catalogue data "$made"
for language in data/languages/*.po; do
    msgmerge --quiet --update --backup=none --no-wrap --previous "$language" "$made/labels.pot"
    echo "$language: $(msgfmt --statistics -o /dev/null "$language" 2>&1)"
done
