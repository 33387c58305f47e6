#!/usr/bin/env bash
# Installs what is missing, builds, and runs all tests: ./test.sh [native|x86-32|sanitize]
set -euo pipefail
cd "$(dirname "$0")"

preset=${1:-native}
packages=(cmake ninja-build g++ ccache googletest procps uuid-runtime xdg-user-dirs libcurl4)
case $preset in
native) packages+=(libbenchmark-dev libpugixml-dev) ;;
x86-32) packages+=(g++-multilib libcurl4:i386) ;;
sanitize) ;;
*)
    echo "usage: ./test.sh [native|x86-32|sanitize]" >&2
    exit 2
    ;;
esac

is_installed() { [[ $(dpkg-query -W -f='${db:Status-Status}' "$1" 2>/dev/null) == installed ]]; }

missing=()
for package in "${packages[@]}"; do
    is_installed "$package" || missing+=("$package")
done
if ((${#missing[@]})); then
    echo "== Installing ${missing[*]}"
    root=()
    ((EUID == 0)) || root=(sudo)
    [[ $preset != x86-32 ]] || "${root[@]}" dpkg --add-architecture i386
    "${root[@]}" apt-get update -qq
    DEBIAN_FRONTEND=noninteractive "${root[@]}" apt-get install -y -qq --no-install-recommends "${missing[@]}"
fi

echo "== Building $preset"
cmake --preset "$preset"
cmake --build --preset "$preset"
echo "== Testing $preset"
ctest --preset "$preset"
