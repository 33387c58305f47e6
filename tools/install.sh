#!/usr/bin/env bash
# Installs the packages that a build and its tests need, unless they are installed already:
#     install.sh native|x86-32|sanitize|threads
# With WINDOW=yes in the environment, also installs the packages for the settings window.
set -euo pipefail

preset=$1
packages=(cmake ninja-build g++ ccache python3 gettext googletest procps xdg-user-dirs libcurl4 libedit2 lsof
    alsa-utils libssl-dev openssl xxd libtiff-tools netpbm imagemagick libjpeg-turbo-progs
    poppler-utils qpdf libusb-1.0-0-dev)
# The packages that simulate USB devices for the tests. They can't be installed for two processor
# architectures at the same time, so the 32-bit build does without them.
usb_cable=(libumockdev-dev umockdev pkg-config udev usbutils)
case $preset in
native) packages+=(clang libbenchmark-dev libpugixml-dev "${usb_cable[@]}") ;;
x86-32) packages+=(g++-multilib libcurl4:i386 libedit2:i386 libssl-dev:i386 libusb-1.0-0-dev:i386) ;;
sanitize | threads) packages+=("${usb_cable[@]}") ;;
*)
    echo "unknown build: $preset" >&2
    exit 2
    ;;
esac
# The settings window needs Python, and fonts for all languages.
[[ ${WINDOW:-} != yes ]] || packages+=(python3-tk python3-pil libfribidi0 fonts-dejavu-core fonts-wqy-microhei)

root=()
((EUID == 0)) || root=(sudo)

is_installed() { [[ $(dpkg-query -W -f='${db:Status-Status}' "$1" 2>/dev/null) == installed* ]]; }

install_missing() {
    local missing=() package
    for package in "$@"; do
        is_installed "$package" || missing+=("$package")
    done
    ((${#missing[@]})) || return 0
    echo "== Installing ${missing[*]}"
    [[ $preset != x86-32 ]] || "${root[@]}" dpkg --add-architecture i386
    "${root[@]}" apt-get update -qq
    "${root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends "${missing[@]}"
}

# Makes sure that 32-bit programs run. If the kernel doesn't support them, installs an emulator and
# registers it with the kernel.
run_32_bit_programs() {
    local probe formats=/proc/sys/fs/binfmt_misc
    probe=$(mktemp)
    echo 'int main() { return 0; }' | g++ -m32 -x c++ -o "$probe" -
    "$probe" 2>/dev/null || install_missing qemu-user
    if ! "$probe" 2>/dev/null; then
        [[ -e $formats/register ]] || "${root[@]}" mount -t binfmt_misc none "$formats"
        "${root[@]}" tee "$formats/register" >/dev/null <<'FORMAT'
:scancore-i386:M::\x7fELF\x01\x01\x01\x00\x00\x00\x00\x00\x00\x00\x00\x00\x02\x00\x03\x00:\xff\xff\xff\xff\xff\xfe\xfe\x00\xff\xff\xff\xff\xff\xff\xff\xff\xfe\xff\xff\xff:/usr/bin/qemu-i386:
FORMAT
        "$probe"
    fi
    rm -f "$probe"
}

install_missing "${packages[@]}"
[[ $preset != x86-32 ]] || run_32_bit_programs
