#!/usr/bin/env bash
# Installs what is missing, builds everything for both targets and runs all tests.
set -euo pipefail
cd "$(dirname "$0")"
./setup.sh
tools/check-format
tools/check-layers
for preset in arm native sanitize; do
  cmake --preset "$preset" >/dev/null
  cmake --build --preset "$preset"
done
ctest --preset native -j"$(nproc)"
ctest --preset sanitize -j"$(nproc)"
