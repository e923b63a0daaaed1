#!/usr/bin/env bash
# golden.sh FILE COMMAND...: what the command prints, followed by its exit code, must be what the file holds.
diff -u "$1" <("${@:2}"; echo "exit $?")
