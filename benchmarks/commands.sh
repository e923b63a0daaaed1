#!/usr/bin/env bash
# Processor time from the camera firmware's start to its first answer, and for each command after that, the host's part
# included. Natively, and in the emulator when the image is there.
set -euo pipefail
cd "$(dirname "$0")/.."
commands=20000

seconds() { # COMMANDS [camrun's options]
  local script; script=$(mktemp)
  cat >"$script" <<END
boot
wait 1s log() contains "CTRL READY"
record 0x0003 28
repeat $1
  post IO record length length
  ring IO
  receive IO
end
END
  { TIMEFORMAT='%U %S'; time build/native/camrun "${@:2}" "$script" >/dev/null; } 2>&1 | awk '{print $1 + $2}'
  rm "$script"
}

report() { # NAME [camrun's options]
  local first many
  first=$(seconds 1 "${@:2}")
  many=$(seconds $((commands + 1)) "${@:2}")
  awk -v name="$1" -v first="$first" -v many="$many" -v n=$commands \
    'BEGIN {printf "%-9s first answer %4.0f ms, a command %6.1f us\n", name, first * 1e3, (many - first) / n * 1e6}'
}

report native
[ ! -e build/arm/camfirm.elf ] || report emulated --emulator build/arm/camfirm.elf
