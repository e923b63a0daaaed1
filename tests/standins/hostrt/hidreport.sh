#!/usr/bin/env bash
# hidreport.sh HIDREPORT PLUGIN.so: exit codes, and that only what was decoded is printed.
export ASAN_OPTIONS=exitcode=99 UBSAN_OPTIONS=exitcode=99  # not to be taken for "not decoded"
hidreport=$1 plugin=$2 failures=0
file=$(mktemp); trap 'rm -f "$file"' EXIT

expect() {  # CODE FIRST_LINE_WITH_TEXT ARGUMENTS...
  local output code first
  output=$("$hidreport" "${@:3}" 2>/dev/null); code=$?
  first=$(grep -m1 . <<<"$output")
  [ "$code $first" = "$1 $2" ] && return
  echo "hidreport ${*:3}: got \"$code $first\", expected \"$1 $2\""; failures=$((failures + 1))
}

expect 0 "Decodes HID reports of a device with the help of a plug-in." --help
expect 0 "Version 0xD0" "$plugin" names
expect 0 "AB" "$plugin" decode -t feature -i 0xD0 -x "d0 41 42 00"
expect 0 "AB" "$plugin" decode -t feature -i Version -x d04142
expect 0 '"AB"' "$plugin" decode -t feature -i D0 -x d04142 --object -- -decimal
printf '\xd0from a file' >"$file"
expect 0 "from a file" "$plugin" decode -t feature -i D0 -f "$file"

expect 1 "" "$plugin" decode -t input -i D0 -x d04142
expect 1 "" "$plugin" decode -t feature -i E0 -x e00c --object
printf 'in 76 76\n\nfeature D0 d041\n' >"$file"
expect 1 "A" "$plugin" replay "$file"

printf 'feature D0 d041\nfeature D0 4\n' >"$file"
expect 2 "" "$plugin" replay "$file"
expect 2 "" "$plugin" replay /
expect 2 "" "$plugin" decode -t feature -i D0 -x d0413
expect 2 "" "$plugin" decode -t feature -i Vision -x d041
expect 2 "" "$plugin" decode -t output -i D0 -x d041
expect 2 "" "$plugin" decode -t feature -i D0
expect 2 "" "$plugin" names extra
expect 2 "" "$plugin" names -decimal
expect 2 "Invalid option: -Decimal (ReportDecoderPlugin -536870206)" "$plugin" names -- -Decimal
expect 2 "" /nowhere.so names
expect 2 "" "$(dirname "$hidreport")/libhostrt.so" names
expect 2 ""
exit $((failures != 0))
