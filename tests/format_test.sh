#!/usr/bin/env bash
# Fails when clang-format would change a source file. With --mend it changes them.
set -euo pipefail
cd "$(dirname "$(readlink -f "$0")")/.."
how=(--dry-run --Werror)
[ "${1-}" != --mend ] || how=(-i)
find . \( -path ./build -o -path ./.git \) -prune -o \( -name '*.cpp' -o -name '*.h' \) -print0 |
  xargs -0 -n 200 -P "$(nproc)" clang-format "${how[@]}"
