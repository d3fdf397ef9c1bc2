#!/usr/bin/env bash
# For program_test.cpp, under xvfb-run: starts the console, adds a local domain by keyboard alone, and quits.
set -eu
# For the sanitizer's build: the library of the desktop's message bus keeps a buffer for good.
echo 'leak:libdbus-1' >"$QUILLON_HOME/temp/known_leaks"
export LSAN_OPTIONS=suppressions=$QUILLON_HOME/temp/known_leaks:print_suppressions=0
"$QUILLON_HOME/quillon-console" &
console=$!
trap 'kill $console 2>/dev/null || true' EXIT

title() { xdotool getwindowfocus getwindowname 2>/dev/null || true; }
has_title() { [[ $(title) == "$1"* ]]; }
has_left() { [[ -n $(title) && $(title) != "$1" ]]; }
await() {
  for _ in $(seq 600); do
    "$@" && return
    sleep 0.05
  done
  echo "waited in vain for: $*; the window in front is \"$(title)\""
  exit 1
}
# Presses keys, and waits until another window has the focus.
change_window() {
  local before
  before=$(xdotool getwindowfocus)
  xdotool key "$@"
  await is_other_window "$before"
}
is_other_window() { [[ -n $(title) && $(xdotool getwindowfocus) != "$1" ]]; }

await has_left ""
until has_title "General settings"; do
  node=$(title)
  xdotool key Down
  await has_left "$node"
done
change_window shift+Tab l Return # the card "Local domains"
change_window alt+a
xdotool type "$1"
change_window Return
change_window ctrl+Return
xdotool key ctrl+q
wait $console
