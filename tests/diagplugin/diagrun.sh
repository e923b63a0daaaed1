#!/usr/bin/env bash
# diagrun.sh DIAGRUN PLUGIN.so FILE: runs each line of the file, "ARGUMENTS [| WORLD LINE; WORLD LINE...]", and shows what
# it said. Left out are counters that stand at 0, the calls that read or set a property, and the log but for its errors.
log=$(mktemp); trap 'rm -f "$log"' EXIT
while IFS='|' read -r arguments world; do
  printf '\n> %s\n' "$arguments${world:+|$world}"
  # shellcheck disable=SC2086
  "$1" "$2" $arguments --world <(tr ';' '\n' <<<"$world") 2>"$log" | grep -vE ': 0 events|^call .* [gs]et '
  result=${PIPESTATUS[0]}
  grep -E '^(diagrun|error): ' "$log"
  echo "exit $result"
done <"$3"
