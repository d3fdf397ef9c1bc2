#!/usr/bin/env bash
# Fails when the map in docs/architecture.md lacks a folder with code, or names one or a file that is not there.
set -euo pipefail
cd "$(dirname "$(readlink -f "$0")")/.."
map=docs/architecture.md
faults=$(
  find . \( -path ./build -o -path ./.git -o -name bench -o -name testing \) -prune -o \
    \( -name '*.cpp' -o -name '*.h' \) -printf '%P\n' | sed 's|[^/]*$||' | sort -u |
    while read -r folder; do
      grep -q "^| \`$folder\`" "$map" || echo "not in the map: $folder"
    done
  { sed -n 's/^| `\([^`]*\/\)`.*/\1/p' "$map" && grep -o '`[a-z0-9_]*/[a-z0-9_/]*\.[a-z]*`' "$map" | tr -d '`'; } |
    while read -r path; do
      [ -e "$path" ] || echo "not there: $path"
    done
)
[ -z "$faults" ] || { echo "$faults" && exit 1; }
