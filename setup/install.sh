#!/usr/bin/env bash
# ./quillon install: puts the programs of a build into a folder of their own, and makes an installation beside them or
# brings the one that is there up to date. As root it adds an account, a group and a systemd unit.
#
#   FOLDER/quillon   the command      FOLDER/programs/   what only root may change      FOLDER/data/   mail and settings
set -euo pipefail
build=$1
shift
checkout=$(dirname "$(dirname "$(readlink -f "$0")")")

fail() {
  echo "quillon install: $1" >&2
  exit 1
}

has_account() {
  [ -g "$data" ] && [ "$(stat -c %U "$data")" = "$(stat -c %G "$data")" ] && [ "$(stat -c %u "$data")" != 0 ]
}

program_of_unit() {
  sed -n 's|^ExecStart="\(.*\)"$|\1|p' "/etc/systemd/system/$1.service" 2>/dev/null
}

read_arguments() {
  folder='' account='' owner=''
  local plain=''
  while [ $# != 0 ]; do
    case $1 in
      --no-account) plain=yes ;;
      --account) account=${2-} && [ -n "$account" ] && shift || fail "--account needs a name" ;;
      -*) fail "there is no option $1" ;;
      *) [ -z "$folder" ] && folder=$(realpath -m -- "$1") || fail "name one folder" ;;
    esac
    shift
  done
  [ -n "$folder" ] || fail "name the folder: ./quillon install [--account NAME | --no-account] FOLDER"
  [[ $folder =~ ^[[:alnum:]/._+\ -]+$ ]] || fail "the folder's path may hold letters, digits, blanks and . _ + - only"
  data=$folder/data programs=$folder/programs state_file=$folder/.stopped

  # An installation that has an account keeps it. Only a copy, which that account's unit does not run, can get another.
  if has_account; then
    owner=$(stat -c %U "$data")
    : "${account:=$owner}"
    [ -z "$plain" ] && { [ "$account" = "$owner" ] || [ "$(program_of_unit "$owner")" != "$programs/quillon-serve" ]; } ||
      fail "$folder belongs to the account $owner"
  elif [ "$(id -u)" = 0 ] && [ -z "$plain" ]; then
    : "${account:=quillon}"
  fi
  [ -z "$account" ] || [ "$(id -u)" = 0 ] || fail "only root can install for the account $account"
  [[ $account =~ ^([a-z][a-z0-9_-]*)?$ ]] && [ "$account" != root ] || fail "$account is no name for the account"
  unit=/etc/systemd/system/$account.service
}

# Without those of the service, which is stopped when its time has come.
programs_in_use() {
  local process program
  find /proc/[0-9]*/exe -maxdepth 0 -lname "$folder/*" -printf '%h %l\n' 2>/dev/null | while read -r process program; do
    grep -qs "/$account\.service$" "$process/cgroup" || echo "$program"
  done
}

# Two at a time would take each other's programs away.
await_others() {
  local parent
  parent=$(dirname "$folder")
  mkdir -p "$parent"
  [ -r "$parent" ] || return 0
  exec 9<"$parent"
  # A network folder may have no such lock, and anybody can hold it.
  flock --nonblock 9 2>/dev/null || [ $? != 1 ] ||
    { echo "Waiting for another installation, at most ten minutes." && flock --timeout 600 9; } ||
    echo "The other one still runs. This one goes on."
}

check_folder() {
  # An update that was killed between two steps of replace_programs has left no others.
  [ -e "$programs" ] || [ ! -d "$programs.old" ] || mv "$programs.old" "$programs"
  [ "$folder" != "$(realpath "$build/installation")" ] || fail "$folder is the build's own installation; copy it first"
  [ ! -f "$(dirname "$folder")/programs/.installed" ] || fail "$folder lies in the installation $(dirname "$folder"); name that"
  if [ -e "$folder" ] && [ ! -f "$programs/.installed" ] && [ ! -f "$folder/registry.db" ]; then
    [ -d "$folder" ] && [ -z "$(ls -A "$folder")" ] || fail "$folder holds something else than an installation"
  fi
  local running
  running=$(programs_in_use | sort -u | xargs -d '\n') || true
  [ -z "$running" ] || fail "stop what still runs in $folder: $running"
  [ -n "$account" ] || return 0
  [[ ! $folder/ =~ ^(/tmp|/var/tmp)/ ]] ||
    fail "the service could not start in $folder, for it has a /tmp of its own; choose another folder, or --no-account"
  local place
  for place in /run /usr/local/lib /usr/lib /lib; do
    [ ! -e "$place/systemd/system/$account.service" ] ||
      fail "the service $account is another program's; choose another name with --account"
  done
  # The unit of an installation that was moved leads nowhere, and may be replaced.
  local other
  other=$(program_of_unit "$account") || return 0
  [ "$other" = "$programs/quillon-serve" ] || { [ -n "$other" ] && [ ! -e "$other" ]; } ||
    fail "$unit belongs to something else; choose another name with --account"
}

# A group that has outlasted its account serves again.
add_account() {
  local group=(--user-group)
  ! getent group "$account" >/dev/null || group=(--gid "$account")
  id "$account" &>/dev/null ||
    useradd --system "${group[@]}" --no-create-home --home-dir /nonexistent --shell /usr/sbin/nologin "$account"
  [ "$(id -gn "$account")" = "$account" ] || fail "the account $account is there, but has no group of its own"
  as_account test -x "$(dirname "$folder")" || fail "the account $account can't reach $(dirname "$folder")"
}

# From a folder that every account can read, and without root's terminal, in which the account could type.
as_account() (
  cd /
  [ -z "$account" ] || set -- setsid --wait setpriv --reuid "$account" --regid "$account" --clear-groups "$@"
  exec "$@"
)

# A copy of a build's installation has programs and data in one folder. The registry goes last, for it marks such a one.
move_data_apart() {
  [ -f "$folder/registry.db" ] || return 0
  local entry
  for entry in "$folder"/* "$folder"/.[!.]*; do
    case ${entry##*/} in data | programs | quillon | registry.db) continue ;; esac
    [ -e "$entry" ] || continue
    if grep -qxF -- "${entry##*/}" "$build/deliverables.txt"; then rm "$entry"; else mv "$entry" "$data/"; fi
  done
  mv "$folder/registry.db" "$data/"
}

# Beside the old ones, which the service still uses.
copy_programs() {
  rm -rf "$programs.new" "$programs.old"
  mkdir "$programs.new"
  (cd "$build/installation" && xargs -a "$build/deliverables.txt" install -m 755 -t "$programs.new")
  cp "$programs/.installed" "$programs.new/"
  [ -z "$account" ] || keep_libraries
  sync -f "$programs.new"
}

# They came with packages for building, and "apt autoremove" would take them along with those. The file .installed lists
# them, for whoever removes the installation.
keep_libraries() {
  command -v apt-mark >/dev/null || return 0
  local files packages
  files=$(ldd "$programs.new"/* 2>/dev/null | sed -n 's|.* => \(/[^ ]*\) .*|\1\n/usr\1|p' | sort -u) || true
  packages=$(xargs dpkg -S <<<"$files" 2>/dev/null | sed 's|: /.*||; s|, |\n|g' | sort -u) || true
  xargs apt-mark showauto <<<"$packages" >>"$programs.new/.installed"
  xargs apt-mark manual <<<"$packages" >/dev/null
}

# Mail waits from here on. If anything fails, the service goes on with its old programs. An update that is killed leaves
# the state to the next one.
stop_service() {
  [ -z "$account" ] || state=$(cat "$state_file" 2>/dev/null || systemctl is-active "$account" 2>/dev/null) || true
  [[ $state =~ ^(active|activating|reloading)$ ]] || state=''
  trap '' HUP PIPE # where the connection breaks, the update goes on
  trap go_back EXIT
  [ -z "$state" ] || { echo "$state" >"$state_file" && systemctl stop "$account"; }
}

# A service that was just starting would go on with the old plug-ins, so it ends first. No second Ctrl-C leaves it
# stopped, or its state to the next update.
go_back() {
  trap '' INT
  [ -z "$state" ] || systemctl stop "$account" || true
  [ ! -d "$programs.old" ] || { rm -rf "$programs" && mv "$programs.old" "$programs"; }
  [ -z "$state" ] || { echo "The service goes on with its old programs." || true; systemctl start "$account"; } >&2
  rm -f "$state_file"
}

replace_programs() {
  mv "$programs" "$programs.old"
  mv "$programs.new" "$programs"
}

give_data_to_account() {
  chown root:root "$folder" "$programs"
  chmod 755 "$folder"
  [ "$owner" != "$account" ] || return 0
  chown -hR "$account:$account" "$data"
  as_account chmod -R g=u,o= "$data"
  as_account find "$data" -depth -type d -exec chmod g+s {} +
}

write_unit() {
  sed "s|@ACCOUNT@|$account|g; s|@FOLDER@|$folder|g" "$checkout/setup/quillon.service" >"$unit"
  [ ! -d /run/systemd/system ] || systemctl daemon-reload
}

# What kept it from starting before may do so still.
start_service() {
  [ -z "$state" ] || systemctl start "$account" || [ "$state" = activating ]
  trap - EXIT
  rm -rf "$state_file" "$programs.old"
  install -m 755 "$checkout/quillon" "$folder/quillon"
}

# An older version may have trusted any. Nothing else counts: the service may know a password that this account doesn't.
tell_of_untrusted_server() {
  local fault
  fault=$(as_account env -u QUILLON_HOME "$programs/quillon-setup" --records) || return 0
  grep -qiE 'certificate|SSL error|not support SSL' <<<"$fault" || return 0
  printf '%s\n' "From now on the records of verdicts and mail wait in $data/Data," \
    "for the server of their database isn't trusted:" "  $fault" "docs/logging.md tells which certificate it needs."
}

tell_next_steps() {
  echo "Quillon is installed in $folder. Its commands are typed there:"
  printf '  cd %q && ./quillon\n' "$folder"
  [ -n "$account" ] || return 0
  local sudo=${SUDO_USER:+sudo }
  [ "$state" != active ] || { echo "The service has started again." && return; }
  echo "To start it now and with the machine:"
  echo "  ${sudo}systemctl enable --now $account"
  echo "To let somebody administer it:"
  echo "  ${sudo}usermod --append --groups $account NAME"
}

state='' # of the service, before it was stopped
read_arguments "$@"
umask 022
await_others
check_folder
[ -z "$account" ] || add_account
mkdir -p "$programs"
touch "$programs/.installed"
[ -d "$data" ] || mkdir -m 700 "$data"
move_data_apart
copy_programs
stop_service
replace_programs
[ -z "$account" ] || give_data_to_account
as_account env -u QUILLON_HOME "$programs/quillon-setup"
[ -z "$account" ] || write_unit
start_service
tell_of_untrusted_server
tell_next_steps
