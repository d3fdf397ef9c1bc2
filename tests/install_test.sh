#!/usr/bin/env bash
# ./quillon install, without account and unit: install_test.sh BUILD_FOLDER
set -euo pipefail
build=$1
checkout=$(dirname "$(dirname "$(readlink -f "$0")")")
work=$(realpath "$(mktemp -d)")
server=''
trap '[ -z "$server" ] || stop; rm -rf "$work"' EXIT
trap 'echo "Failed in line $LINENO: $BASH_COMMAND"; cat "$work"/output' ERR
set -o errtrace
unset QUILLON_HOME
cd "$work"

install() { "$checkout/setup/install.sh" "$build" --no-account "$@"; }
says() { grep -qF -- "$1" <<<"$("${@:2}" 2>&1 || true)"; }
soon() {
  for _ in {1..1200}; do "$@" && return || sleep 0.05; done
  "$@"
}
is_quiet() { [ -z "$(find /proc/[0-9]*/exe -maxdepth 0 -lname "$work/*" 2>/dev/null)" ]; }
start() {
  : >output
  "$@" >>output 2>&1 &
  server=$!
  soon grep -q 'Ctrl-C ends' output
}
stop() {
  kill "$server" && wait "$server"
  server=''
  soon is_quiet
}
send() {
  printf 'From: %s\r\nTo: %s\r\nSubject: %s\r\n\r\nHello.\r\n' "$1" "$2" "$3" >mail.eml
  curl -sS "smtp://$(sed -n 's/^Quillon listens at \([^,]*\),.*/\1/p' output)" --mail-from "$1" --mail-rcpt "$2" -T mail.eml
  soon grep -q "$4" output
}

mkdir other && touch other/letter output
says "holds something else" install other
[ "$(ls other)" = letter ]
[ "$(id -u)" != 0 ] || says "could not start in /tmp/none" "$checkout/setup/install.sh" "$build" /tmp/none
[ ! -e /tmp/none ]

# A copy of a checkout is built for itself, and keeps what lies in its build.
mkdir theirs
cp "$checkout"/{quillon,packages.txt,CMakePresets.json} theirs
printf '%s\n' 'cmake_minimum_required(VERSION 3.25)' 'project(small NONE)' \
  'add_custom_target(installation COMMAND cmake -E touch made)' >theirs/CMakeLists.txt
theirs/quillon build
mv theirs/build/default/{made,mail}
cp -a theirs copied
copied/quillon build
[ -f copied/build/default/made ] && [ -f copied/build/default/mail ] && [ ! -e theirs/build/default/made ]

touch -d '+1 day' copied/CMakeLists.txt
says "copied/CMakeLists.txt is dated in the future" copied/quillon build

# What root has built in somebody's checkout, and what he builds there now, is the owner's.
if [ "$(id -u)" = 0 ]; then
  chmod 755 "$work"
  chown nobody theirs
  theirs/quillon build
  [ -f theirs/build/default/made ]
  [ -z "$(find theirs/build ! -user nobody)" ]
fi

# Like that of a build: programs and data in one folder, with mail in its quarantine and its queue.
mkdir old
(cd "$build/installation" && xargs -a "$build/deliverables.txt" cp -t "$work/old")
old/quillon-setup
printf '%s\n' '[SOFTWARE\Orvel\QL15\Smtp]' 'Listen = "127.0.0.1:0"' 'NextHop = "smtp://127.0.0.1:1"' >my.registry
old/quillon-setup --set my.registry
sqlite3 old/config.mdb "INSERT INTO antispam2_blacklist (entry, type) VALUES ('*@example.net', 5);
  UPDATE actions SET actionsflag = 2048; UPDATE DOMAIN_LIST SET description = 'Not $work/older'"
start old/quillon-serve
send eve@example.net bob@localhost Kept quarantine
send bob@localhost far@example.org Waiting 'not yet delivered'
says "stop what still runs" install old
stop

install old
[ "$(ls old | xargs)" = "data programs quillon" ]
says "lies in the installation" install old/data
says "$build" ldd old/programs/* && false
says Kept old/quillon quarantine
grep -rq 'Subject: Waiting' old/data/queue

# A copy stays out of the original, and out of use until it has been told its place.
cp -a old "new place"
says "was made in $work/old/data" "new place/quillon" serve
"new place/quillon" setup
says "Not $work/older" sqlite3 "new place/data/config.mdb" 'SELECT description FROM DOMAIN_LIST'
mv old away
(install "new place" >first_output) & # two at once take turns
install "new place"
wait $!

# What is made in an installation that a group shares stays usable for all of it, also where an IMAP server may pass.
chmod -R g=u,o= "new place/data"
chmod g+s,o+x "new place/data"
umask 077
start "new place/quillon" serve
send eve@example.net bob@localhost Second quarantine
send ann@example.org bob@localhost Good 'delivered to bob@localhost'

# The fetching service comes back as the mail server's, and not with the account and surroundings of the command.
soon says "looks for new mail" "new place/quillon" pop3 now
CALLER=member says "is being fetched" "new place/quillon" pop3 add 127.0.0.1:1 ann bob@localhost <<<secret
fetchers=$(find /proc/[0-9]*/exe -maxdepth 0 -lname "$work/*/pullsvc" -printf '%h/environ ' 2>/dev/null || true)
[ -n "$fetchers" ]  # the old one may still be ending
[ -z "$(grep -zls ^CALLER= $fetchers || true)" ]

# A second backup takes the place of the first, and both can be made while the service runs.
for _ in 1 2; do "new place/quillon" backup >backup.tar; done
says "Stop the service" "new place/quillon" restore <backup.tar
kill -9 "$server" && wait "$server" || true
says "quillon-attendant" "new place/quillon" restore <backup.tar
start "new place/quillon" serve
stop
head -c 100000 backup.tar >half.tar
says "Nothing is restored" "new place/quillon" restore <half.tar
says "Nothing is restored" "new place/quillon" restore < <(cat half.tar)

# What has come since the backup stays, and mail that was read since comes no second time.
start "new place/quillon" serve
send eve@example.net bob@localhost Later quarantine
stop
good=$(grep -rl 'Subject: Good' "new place/data/mailboxes")
mv "$good" "${good%/new/*}/cur/$(basename "$good"):2,S"
"new place/quillon" restore <backup.tar
[ "$("new place/quillon" quarantine | grep -c eve@example.net)" = 3 ]
[ "$(grep -rl 'Subject: Good' "new place/data/mailboxes" | wc -l)" = 1 ]

rm -r "new place/data"/{config.mdb,Quarantine,mailboxes}
"new place/quillon" restore <backup.tar
grep -rq 'Subject: Good' "new place/data/mailboxes"
[ "$("new place/quillon" quarantine | grep -c eve@example.net)" = 2 ]

# A mail to both is one file with the same name in both mailboxes. Each gets his own back, wherever the other one has
# moved his since, also from an archive with links, as tar alone makes it.
good=$(grep -rl 'Subject: Good' "new place/data/mailboxes")
cp -al "new place/data/mailboxes"/{bob,sue}%40localhost
archive="new place/data/Data/archive.mdb"
sqlite3 "$archive" "INSERT INTO arc_in_bodies (id, type) VALUES (7, 1)"
"new place/quillon" backup >backup.tar
[ -z "$(tar tvf backup.tar | sed -n '/^h/p')" ] # while mail comes and goes, a link could lead to another's
tar c --exclude=./{run,temp,log} -C "new place/data" . >linked.tar
mv "$good" "${good%/new/*}/cur/$(basename "$good"):2,S"
for backup in backup.tar linked.tar; do
  rm -r "new place/data/mailboxes/sue%40localhost"
  sqlite3 "$archive" "DELETE FROM arc_in_bodies"
  "new place/quillon" restore <$backup
  grep -rq 'Subject: Good' "new place/data/mailboxes/sue%40localhost"
  [ "$(grep -rl 'Subject: Good' "new place/data/mailboxes" | wc -l)" = 2 ]
  [ "$(sqlite3 "$archive" "SELECT id FROM arc_in_bodies")" = 7.0 ]
done

# What a restore has cut on a full disk comes whole, also where somebody has opened his mailbox before it is repeated.
truncate -s 20 "$(grep -rl 'Subject: Good' "new place/data/mailboxes/sue%40localhost")"
truncate -s 0 "$(grep -rl 'Subject: Good' "new place/data/mailboxes/bob%40localhost")"
"new place/quillon" restore <backup.tar
[ "$(grep -rl 'Subject: Good' "new place/data/mailboxes" | wc -l)" = 2 ]
[ -z "$(find "new place/data/mailboxes" -path '*/cur/*' -empty)" ]

# A backup has each mail, also when its reader flags all of a folder that tar has begun with.
many="new place/data/mailboxes/many/cur"
mkdir -p "$many"
for i in {1..30}; do { echo 'Subject: Many' && head -c 20000 /dev/zero; } >"$many/$i.many"; done
"new place/quillon" backup | {
  sed -u '/Subject: Many/q'
  for mail in "$many"/*; do mv "$mail" "$mail:2,S"; done
  cat
} >backup.tar
[ "$(tar tf backup.tar | sed -n 's|.*/\([0-9]*\)[.]many.*|\1|p' | sort -u | wc -l)" = 30 ]
rm -r "${many%/*}"

[ -z "$(find "new place/data" -mindepth 1 ! -perm -g=rw -o -perm /o=rwx | tee -a output)" ]
[ ! -e old ]

# Mail that the quarantine cannot take is delivered, and the service says so.
sqlite3 "new place/data/config.mdb" "UPDATE Quarantine SET DBPath = '$work/other/letter'"
start "new place/quillon" serve
send eve@example.net bob@localhost Third 'but could not be quarantined'
stop
