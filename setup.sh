#!/usr/bin/env bash
# Installs the packages that are missing on a Debian machine.
set -euo pipefail
packages=(ccache clang-format cmake g++ git make mold ninja-build python3 libgtest-dev libgmock-dev libpng-dev
  g++-aarch64-linux-gnu picolibc-aarch64-linux-gnu qemu-system-arm clang lld liblapack-dev libblas-dev liblz4-dev)
if ! command -v apt-get >/dev/null; then
  echo "This is made for Debian 12 and 13, and needs what these packages hold there: ${packages[*]}." >&2
  exit 1
fi
missing=()
for package in "${packages[@]}"; do
  dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'install ok installed' || missing+=("$package")
done
[ ${#missing[@]} -eq 0 ] && exit 0
sudo=$([ "$(id -u)" -eq 0 ] || echo sudo)
$sudo apt-get update -qq
DEBIAN_FRONTEND=noninteractive $sudo apt-get install -y -qq --no-install-recommends "${missing[@]}"
