#!/usr/bin/env bash
# Processor time for each frame of one camera with exposure, white balance and focus, the models and the host included, and
# how much faster than real time that is.
set -euo pipefail
cd "$(dirname "$0")/.."
frames=600
framesPerSecond=30

seconds() { # FRAMES
  local script; script=$(mktemp)
  trap 'rm -f "$script"' RETURN
  cat >"$script" <<END
include "$PWD/benchmarks/loops.inc"
frames $1
END
  { TIMEFORMAT='%U %S'; time build/native/camrun "$script" >/dev/null; } 2>&1 | awk '{print $1 + $2}'
}

first=$(seconds 1)
many=$(seconds $((frames + 1)))
awk -v first="$first" -v many="$many" -v n=$frames -v rate=$framesPerSecond \
  'BEGIN {each = (many - first) / n; printf "a frame %.1f ms, %.1f times real time\n", each * 1e3, 1 / (each * rate)}'
