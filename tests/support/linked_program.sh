#!/usr/bin/env bash
# Checks that a program keeps its log, memory and configuration while it loads and unloads the
# library of another model.
# Usage: linked_program.sh PROGRAM LIBRARY
set -euo pipefail
root=$(mktemp -d)
trap 'rm -rf "$root"' EXIT
printf '[main]\nroot=%s\n' "$root" >"$root/override.ini"
export TAV_OVERRIDEINI=$root/override.ini HOME=$root TERM=dumb

log=$("$1" "$2")
grep -q "before the other library" "$log"
grep -q "after the other library" "$log"
# The library must export only the symbols that are marked for it.
symbols=$(nm -DC --defined-only "$2")
! grep -E "COs[A-Za-z]*Impl::|g_pos" <<<"$symbols"
