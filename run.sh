#!/usr/bin/env bash
# Builds the camera firmware for this machine, boots it against a scripted host and shows a camera settle on its scene.
# With arguments: runs camrun with them instead, e.g. ./run.sh my-script.txt
set -euo pipefail
cd "$(dirname "$0")"
./setup.sh
cmake --preset native >/dev/null
cmake --build --preset native --target camrun >&2
build/native/camrun "${@:-examples/settle.txt}"
