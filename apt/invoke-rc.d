#!/bin/sh
# While ./quillon installs packages, this folder stands first on their scripts' PATH, so that no server is started,
# stopped or enabled. The machine's own policy-rc.d plays no part in it.
#
# Every order is passed over; the state of a server is unknown.
case " $* " in *" status "*) exit 4 ;; esac
