#!/usr/bin/env bash
# A program keeps its log, memory and configuration while another model's library comes and goes:
# linked_program.sh PROGRAM LIBRARY
set -euo pipefail
root=$(mktemp -d)
trap 'rm -rf "$root"' EXIT
printf '[main]\nroot=%s\n' "$root" >"$root/override.ini"
export TAV_OVERRIDEINI=$root/override.ini HOME=$root TERM=dumb

log=$("$1" "$2")
grep -q "before the other library" "$log"
grep -q "after the other library" "$log"
# Nothing but the marked symbols can be seen.
! nm -DC --defined-only "$2" | grep -E "COs[A-Za-z]*Impl::|g_pos"
