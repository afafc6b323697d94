# Says in one line whether this machine can take the release, and changes nothing.
# The caller sets before it: files (a folder that every path begins with; empty for those of the machine itself),
# installer, bridge.
set -eu
umask 077
export LC_ALL=C

refuse() {
  printf 'LINUX_REMOTE_PREFLIGHT_REFUSED_V3 reason=%s\n' "$1"
  exit 0
}

is_decimal() {
  case $1 in '' | *[!0-9]*) return 1 ;; esac
}

is_number() {
  case $1 in 0?*) return 1 ;; esac
  is_decimal "$1"
}

is_version() {
  case $1 in *.*.*.*) return 1 ;; *.*.*) ;; *) return 1 ;; esac
  minor_patch=${1#*.}
  is_number "${1%%.*}" && is_number "${minor_patch%%.*}" && is_number "${minor_patch#*.}"
}

is_sha256() {
  case $1 in *[!0-9a-f]*) return 1 ;; esac
  [ ${#1} -eq 64 ]
}

IFS= read -r bundle_bytes || refuse disk
IFS= read -r version || refuse version
IFS= read -r package_sha256 || refuse package
IFS= read -r manifest_sha256 || refuse package

is_number "$bundle_bytes" && [ ${#bundle_bytes} -le 10 ] || refuse disk
[ "$bundle_bytes" -gt 0 ] && [ "$bundle_bytes" -le 3221225472 ] || refuse disk
is_version "$version" || refuse version
is_sha256 "$package_sha256" && is_sha256 "$manifest_sha256" || refuse package

for command in /bin/hostname /usr/bin/awk /usr/bin/cat /usr/bin/cmp /usr/bin/df /usr/bin/dpkg /usr/bin/dpkg-query \
  /usr/bin/getconf /usr/bin/grep /usr/bin/id /usr/bin/loginctl /usr/bin/stat /usr/bin/sudo /usr/bin/systemctl \
  /usr/bin/tr /usr/bin/uname /usr/bin/wc; do
  [ -f "$files$command" ] && [ -x "$files$command" ] || refuse commands
done
bin=$files/usr/bin

os_release() {
  "$bin/awk" -F= -v "name=$1" '$1 == name { value = $2; gsub(/^"|"$/, "", value) } END { print value }' \
    "$files/etc/os-release" 2>/dev/null
}
[ "$(os_release ID)" = ubuntu ] || refuse os
[ "$(os_release VERSION_ID)" = 24.04 ] || refuse release
[ "$("$bin/uname" -m)" = x86_64 ] || refuse architecture

libc=$("$bin/getconf" GNU_LIBC_VERSION 2>/dev/null) || refuse libc
case $libc in 'glibc '*.*) libc=${libc#glibc } ;; *) refuse libc ;; esac
libc_major=${libc%%.*}
libc_minor=${libc#*.}
libc_minor=${libc_minor%%.*}
is_decimal "$libc_major" && is_decimal "$libc_minor" || refuse libc
[ "$libc_major" -gt 2 ] || { [ "$libc_major" -eq 2 ] && [ "$libc_minor" -ge 39 ]; } || refuse libc

uid=$("$bin/id" -u)
gid=$("$bin/id" -g)
host=$("$files/bin/hostname")
is_number "$uid" && is_number "$gid" && [ "$uid" != 0 ] && [ "$gid" != 0 ] || refuse identity
case $host in '' | *[!a-z0-9.-]* | .* | *.) refuse identity ;; esac
[ ${#host} -le 253 ] || refuse identity

"$bin/systemctl" --user show-environment >/dev/null 2>&1 || refuse systemd-user

disk=$("$bin/df" -PB1 "$files/var" "$files/opt" "$HOME" 2>/dev/null |
  "$bin/awk" '$4 ~ /^[0-9]+$/ && (least == "" || $4 + 0 < least + 0) { least = $4 } END { print least }')
is_number "$disk" && [ "$disk" -ge $((bundle_bytes * 3 + 536870912)) ] || refuse disk

tab=$(printf '\t')
package=$("$bin/dpkg-query" -W -f="\${Status}$tab\${Version}" orlend 2>/dev/null) || :
case $package in
  '') current=none ;;
  "install ok installed$tab"*)
    current=${package#*"$tab"}
    is_version "$current" || refuse package
    ;;
  "deinstall ok config-files$tab"*"$tab"*) refuse package ;;
  "deinstall ok config-files$tab"*) current=none ;;
  *) refuse package ;;
esac

unit=orlend-remote.service
enabled=$("$bin/systemctl" --user is-enabled "$unit" 2>/dev/null) || :
active=$("$bin/systemctl" --user is-active "$unit" 2>/dev/null) || :
if [ "$current" = none ]; then
  [ "$enabled/$active" = not-found/inactive ] || refuse systemd-user
  enabled=0 active=0 unit_state=not-found
else
  case $enabled in enabled) enabled=1 ;; disabled) enabled=0 ;; *) refuse systemd-user ;; esac
  case $active in active) active=1 ;; inactive) active=0 ;; *) refuse systemd-user ;; esac
  unit_state=present
fi

case $("$bin/loginctl" show-user "$uid" --property=Linger --value 2>/dev/null) in
  yes) linger=1 ;;
  no) linger=0 ;;
  *) refuse linger ;;
esac

has_file_of_root() {
  [ -f "$1" ] && [ ! -L "$1" ] && [ "$("$bin/stat" -c %u:%g:%a:%h "$1")" = 0:0:755:1 ]
}
helper=0 bridge_found=0
if has_file_of_root "$installer"; then helper=1; fi
if has_file_of_root "$bridge"; then bridge_found=1; fi

is_private() {
  [ ! -L "$1" ] && [ "$("$bin/stat" -c %u:%a "$1")" = "$uid:600" ]
}

property() {
  printf '%s\n' "$properties" | "$bin/awk" -v "name=$1=" '
    index($0, name) == 1 { count++; value = substr($0, length(name) + 1) }
    END { if (count == 1) print value }'
}

is_ready() {
  properties=$("$bin/systemctl" --user show "$unit" \
    --property=ActiveState --property=SubState --property=MainPID --property=InvocationID 2>/dev/null) || return 1
  [ "$(property ActiveState)/$(property SubState)" = active/running ] || return 1
  pid=$(property MainPID)
  generation=$(property InvocationID)
  is_number "$pid" && [ "$pid" -gt 1 ] || return 1
  case $generation in *[!0-9a-f]*) return 1 ;; esac
  [ ${#generation} -eq 32 ] || return 1
  changed=$("$bin/dpkg" --verify orlend 2>&1) && [ -z "$changed" ] || return 1
  receipt=$files/run/user/$uid/orlend-remote/ready-$generation
  [ -f "$receipt" ] && is_private "$receipt" || return 1
  printf '%s\n' "$generation" | "$bin/cmp" -s - "$receipt" || return 1
  { "$bin/tr" '\0' '\n' <"$files/proc/$pid/cmdline"; } 2>/dev/null |
    "$bin/grep" -Fx '/opt/Orlend Ruvoded/resources/systemd/orlend-remote-launch-v1' >/dev/null || return 1
  socket=$HOME/.orlend/work/control.sock
  token=$HOME/.orlend/work/token
  [ -S "$socket" ] && is_private "$socket" && [ -f "$token" ] && is_private "$token"
}
ready=0
if [ "$enabled$active" = 11 ] && is_ready; then ready=1; else generation=none; fi

printf 'LINUX_REMOTE_PREFLIGHT_V3 disk=%s current=%s enabled=%s active=%s linger=%s helper=%s bridge=%s ready=%s ' \
  "$disk" "$current" "$enabled" "$active" "$linger" "$helper" "$bridge_found" "$ready"
printf 'generation=%s uid=%s gid=%s host=%s libc=%s unit=%s\n' \
  "$generation" "$uid" "$gid" "$host" "$libc_major.$libc_minor" "$unit_state"
