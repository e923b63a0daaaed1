#!/usr/bin/env bash
# Builds the camera firmware for this machine, boots it against a scripted host and shows a camera settle on its scene.
# With arguments: runs camrun with them instead, e.g. ./run.sh my-script.txt
set -euo pipefail
root=$(cd "$(dirname "$0")" && pwd)
(
  cd "$root"
  ./setup.sh
  cmake --preset native >/dev/null
  cmake --build --preset native --target camrun >&2
)
if [ $# -eq 0 ]; then
  cd "$root"
  set -- examples/settle.txt
fi
"$root/build/native/camrun" "$@"
