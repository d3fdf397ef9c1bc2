#!/bin/sh
# A new init script gets its links as one that is switched off, which later upgrades respect. Links that are there stay.
case "$2" in
  defaults | start) exec /usr/sbin/update-rc.d "$1" defaults-disabled ;;
  enable) exit 0 ;;
esac
exec /usr/sbin/update-rc.d "$@"
