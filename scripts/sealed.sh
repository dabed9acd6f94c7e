#!/bin/sh
# sealed.sh COMMAND...: runs a command with a loopback of its own and no other network, a new home, an environment from
# nothing, and without this machine's homes and system-wide settings of coding agents. Ends all that the command
# started.
new=$(mktemp -d)
trap 'rm -rf "$new"' EXIT
mkdir "$new/home" "$new/temp"
[ "$(id -u)" = 0 ] || as=--map-root-user
env -i NEW="$new" unshare $as --net --mount --pid --ipc --fork --kill-child --mount-proc sh -c '
  PATH=/usr/sbin:/usr/bin:/sbin:/bin
  ip link set lo up || exit
  for folder in /root /home /run /etc/claude-code /etc/codex; do
    case "$PWD/ $NEW/ $(command -v node)" in *"$folder/"*) ;; *) [ ! -d $folder ] || mount -t tmpfs none $folder ;; esac
  done
  exec env -i HOME="$NEW/home" LANG=C.UTF-8 TMPDIR="$NEW/temp" PATH=/usr/local/bin:/usr/bin:/bin "$@"' sealed "$@"
