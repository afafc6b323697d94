# Installs the application on this Mac. What is to be installed comes in on standard input. Written for bash 3.2.
# The caller sets before it: home, app, lock, transfer, archive_sha256, cd_hash, requirement, label, team, authority,
# plist_base64, and the paths of the tools: UNAME, ID, ENV, PS, LAUNCHCTL, LSOF, UUIDGEN, TAR, DITTO, SHASUM, CODESIGN,
# FIND, PLUTIL, STAT, OSASCRIPT, SLEEP.
#
# Until the old version is put away, every failure leaves the machine as it was. A run that is killed leaves its lock,
# and in it all that the next run needs to go on.
set -euo pipefail
umask 022

product='Orlend Ruvoded'
exe=$app/Contents/MacOS/$product
incoming=$app.incoming
candidate=$incoming/$product.app
IN_EXE=$candidate/Contents/MacOS/$product
IN_STATION_EXE=$candidate/Contents/Resources/bin/orlend-station
IN_BROWSER_EXE=$candidate/Contents/Resources/bin/orlend-browser
plist=$home/Library/LaunchAgents/$label.plist
incoming_plist=$plist.incoming
term_socket=$home/.orlend/term/control.sock
browser_socket=$home/.orlend/browser/control.sock

# Nobody may listen any more. That is no reason to stop half-way.
say() { printf '%s\n' "$*" 2>/dev/null || :; }
complain() { printf '%s\n' "$*" >&2 2>/dev/null || :; }
stop() {
  local status=$1
  shift
  complain "$*"
  exit "$status"
}

in_the_way() {
  complain "$1 $2"
  stop 8 "Look at it, and remove it before you try again: /bin/rm -rf '$2'"
}

[ "$("$UNAME" -s)" = Darwin ] || stop 3 "REMOTE_NOT_DARWIN $("$UNAME" -s)"
[ -x "$LSOF" ] || stop 3 PROCESS_OBSERVER_UNAVAILABLE
uid=$("$ID" -u)
domain=gui/$uid
job=$domain/$label

# --- Files that may change under our hands

identity() { "$STAT" -f '%d:%i:%u:%HT' "$1" 2>/dev/null; }

# Its identity, when it is of this type and ours.
owned() {
  local found
  [ ! -L "$1" ] && found=$(identity "$1") || return 1
  case $found in *":$uid:$2") printf '%s' "$found" ;; *) return 1 ;; esac
}
is_same() { [ -n "$2" ] && [ ! -L "$1" ] && [ "$(identity "$1")" = "$2" ]; }
is_there() { [ -e "$1" ] || [ -L "$1" ]; }
is_program() { [ -f "$1" ] && [ ! -L "$1" ] && [ -x "$1" ]; }

# Overwrites nothing. mv itself does not tell whether it has moved anything.
move() {
  local id
  id=$(identity "$1") && ! is_there "$2" && /bin/mv -n "$1" "$2" && ! is_there "$1" && is_same "$2" "$id"
}

# --- The lock

# When the process began, with single blanks.
started() {
  set -- $(TZ=UTC LC_ALL=C "$PS" -o lstart= -p "$1" 2>/dev/null || :)
  printf '%s' "${*-}"
}
is_alive() {
  local token pid since
  read -r token pid since <<<"$1"
  [ -n "$since" ] && [ "$(started "$pid")" = "$since" ]
}

token=$("$UUIDGEN")
[ -n "$token" ]
me="$token $$ $(started $$)"
[ -d "$lock" ] || /bin/mkdir "$lock" || [ -d "$lock" ] || stop 3 "DEPLOY_LOCK_REFUSED $lock"
owned "$lock" Directory >/dev/null || in_the_way DEPLOY_LOCK_IDENTITY_INVALID "$lock"
/bin/chmod 0700 "$lock"

# A link exists together with what it says, so only one run can make it. Who finds the holder dead, follows it.
link=$lock/owner
first=
until /bin/ln -s "$me" "$link" 2>/dev/null; do
  holder=$(/usr/bin/readlink "$link") && ! is_alive "$holder" || stop 8 "DEPLOY_ALREADY_IN_PROGRESS $lock"
  first=${first:-$holder}
  link=$lock/after-${holder%% *}
done
if [ "$(/usr/bin/readlink "$lock/owner")" != "${first:-$me}" ]; then
  /bin/rm -f "$link"
  stop 8 "DEPLOY_ALREADY_IN_PROGRESS $lock"
fi

activated=0 was_stopped=0
app_id='' contents_id='' plist_id=''

# --- Processes

# Whoever runs the program. Fails when the answer cannot be trusted.
running() {
  local path=$1
  shift
  { "$LSOF" -n ${1+"$@"} -d txt -Fp -Fn 2>/dev/null || :; } | /usr/bin/awk -v "path=$path" '
    /^p[0-9]+$/ { pid = substr($0, 2); known = 1; next }
    /^n/ { if ($0 == "n" path || $0 == "n" path " (deleted)") found[pid]; next }
    !/^(ftxt)?$/ { strange = 1 }
    END { for (pid in found) print pid; exit (strange || !known) }'
}
runs() { [ "$(running "$1" -a -p "$2")" = "$2" ]; }
is_gone() {
  local found
  found=$(running "$1") || { complain "PROCESS_OBSERVATION_FAILED executable=$1"; return 1; }
  [ -z "$found" ]
}

# Whoever has the socket open.
holders() {
  local found status=0
  found=$("$LSOF" -n -a -U -Fp -- "$1" 2>/dev/null) || status=$?
  [ "$status" -le 1 ] && printf '%s\n' "$found" |
    /usr/bin/awk '/^p[0-9]+$/ { print substr($0, 2); next } !/^(f.*)?$/ { strange = 1 } END { exit strange }'
}

within() {
  local left=$1
  shift
  until "$@"; do
    left=$((left - 1))
    [ "$left" -gt 0 ] || return 1
    "$SLEEP" 1
  done
}

job_exists() { "$LAUNCHCTL" print "$job" >/dev/null 2>&1; }
is_down() { ! job_exists && is_gone "$exe"; }
load_job() { "$LAUNCHCTL" bootstrap "$domain" "$plist" 2>/dev/null || "$LAUNCHCTL" load -w "$plist"; }
# Sets pid. A loaded job that rests is started.
ask_pid() {
  pid=$("$LAUNCHCTL" kickstart -p "$job") || return 1
  pid=${pid##* }
  case $pid in '' | 0 | 1 | *[!0-9]*) return 1 ;; esac
}

# --- The end of every run

resume_incumbent() {
  [ "$was_stopped" -eq 1 ] || return 0
  within 30 is_gone "$IN_EXE" || return 1
  within 30 is_down || :
  [ -z "$app_id" ] || { is_same "$app" "$app_id" && is_same "$app/Contents" "$contents_id"; } || return 1
  [ -z "$plist_id" ] || is_same "$plist" "$plist_id" || return 1
  job_exists || load_job || return 1
  ask_pid && within 30 runs "$exe" "$pid" || return 1
  say "INCUMBENT_RESUMED pid=$pid"
}

release_lock() {
  [ "$(/usr/bin/readlink "$link")" = "$me" ] && /bin/mv "$lock" "$lock.$token" && /bin/rm -rf "$lock.$token"
}

finish() {
  local status=$?
  trap - EXIT
  trap '' HUP INT TERM
  set +e
  if [ "$status" -ne 0 ] && [ "$activated" -eq 1 ]; then
    # The lock stays, so that the next run knows what it finds here.
    complain "DEPLOY_FORWARD_REPAIR_REQUIRED app=$app incoming=$incoming plist=$plist"
    exit 13
  fi
  if [ "$status" -ne 0 ] && ! resume_incumbent; then
    complain "DEPLOY_INCUMBENT_RESUME_FAILED app=$app plist=$plist"
    exit 13
  fi
  if ! /bin/rm -rf "$incoming" "$incoming_plist" "$lock/retired-app" "$lock/retired-plist"; then
    complain "DEPLOY_STAGING_CLEANUP_REFUSED incoming=$incoming plist_incoming=$incoming_plist"
    exit 13
  fi
  if [ "$status" -ne 0 ]; then
    complain DEPLOY_NOT_STARTED
    status=12
  fi
  if ! release_lock; then
    complain "DEPLOY_LOCK_RELEASE_FAILED $lock"
    [ "$status" -ne 0 ] || status=10
  fi
  exit "$status"
}
trap finish EXIT
trap 'exit 130' HUP INT TERM
trap '' PIPE

# --- What a killed run has left

if [ "$link" != "$lock/owner" ]; then
  if ! is_there "$app/Contents" && [ -d "$lock/retired-app/Contents" ]; then
    /bin/mkdir -p "$app"
    move "$lock/retired-app/Contents" "$app/Contents"
  fi
  # One that was made for a new version which never came.
  if [ -d "$app" ] && ! is_there "$app/Contents"; then /bin/rmdir "$app"; fi
  if ! is_there "$plist" && [ -f "$lock/retired-plist" ]; then move "$lock/retired-plist" "$plist"; fi
  /bin/rm -rf "$incoming" "$incoming_plist" "$lock/retired-app" "$lock/retired-plist"
  if [ -e "$lock/stopped" ] && [ -f "$exe" ] && [ -f "$plist" ] && ! job_exists; then was_stopped=1; fi
fi
/bin/rm -rf "$lock".*

for path in "$incoming" "$incoming_plist" "$app.previous" "$app.rejected" "$plist.previous" "$plist.rejected"; do
  ! is_there "$path" || in_the_way UNBOUND_DEPLOY_PATH_PRESENT "$path"
done

# --- The new version arrives, while the old one runs

/bin/mkdir -p "${app%/*}" "${plist%/*}" "$home/Library/Logs/$product"
/bin/mkdir "$incoming"
if [ "$transfer" = release-zip ]; then
  zip=$incoming/release.zip
  /bin/cat >"$zip"
  digest=$("$SHASUM" -a 256 "$zip")
  [ "${digest%% *}" = "$archive_sha256" ] || stop 3 INCOMING_ARCHIVE_DIGEST_MISMATCH
  "$DITTO" -x -k "$zip" "$incoming" || stop 3 INCOMING_ARCHIVE_EXPAND_FAILED
  /bin/rm -f "$zip"
  [ -d "$candidate" ] || stop 3 "INCOMING_ARCHIVE_MISSING_BUNDLE $candidate"
else
  /bin/mkdir "$candidate"
  "$TAR" -C "$candidate" -xf -
fi

plist_value() { "$PLUTIL" -extract "$2" raw -o - "$1" 2>/dev/null; }

# Says what keeps a folder from being this application, signed by its maker. Any version will do without a hash.
fault_of() {
  local said shown hash
  [ "$("$FIND" "$1" -mindepth 1 -maxdepth 1)" = "$1/Contents" ] || { echo ROOT_SHAPE_INVALID; return; }
  said=$("$CODESIGN" --verify --deep --strict --verbose=2 -R "$requirement" "$1" 2>&1) ||
    { complain "$said"; echo SIGNATURE_INVALID; return; }
  [ "$(plist_value "$1/Contents/Info.plist" CFBundleIdentifier)" = "$label" ] &&
    [ "$(plist_value "$1/Contents/Info.plist" CFBundleExecutable)" = "$product" ] ||
    { echo PRODUCT_IDENTITY_MISMATCH; return; }
  [ -n "${2:-}" ] || return 0
  shown=$("$CODESIGN" -d --verbose=4 "$1" 2>&1) || { echo SIGNATURE_METADATA_UNAVAILABLE; return; }
  signed() {
    printf '%s\n' "$shown" | /usr/bin/awk -v "key=$1=" '
      index($0, key) == 1 && $0 != key { count++; if (count == 1) value = substr($0, length(key) + 1) }
      END { if (count == 1 || (count > 1 && key == "Authority=")) print value }'
  }
  hash=$(signed CDHash | /usr/bin/tr 'A-F' 'a-f')
  if [ "$(signed Executable)" != "$1/Contents/MacOS/$product" ]; then echo SIGNATURE_EXECUTABLE_MISMATCH
  elif [ "$(signed Identifier)" != "$label" ]; then echo SIGNATURE_IDENTIFIER_MISMATCH
  elif [ "$(signed TeamIdentifier)" != "$team" ]; then echo SIGNATURE_TEAM_MISMATCH
  elif [ "$(signed Authority)" != "$authority" ]; then echo SIGNATURE_AUTHORITY_MISMATCH
  elif [ "$hash" != "$2" ]; then echo SIGNATURE_GENERATION_MISMATCH
  fi
}
is_our_plist() {
  [ "$(plist_value "$1" Label)" = "$label" ] && [ "$(plist_value "$1" ProgramArguments.0)" = "$exe" ] &&
    ! plist_value "$1" ProgramArguments.1 >/dev/null
}

is_program "$IN_EXE" || stop 3 "INCOMING_EXECUTABLE_INVALID $IN_EXE"
is_program "$IN_STATION_EXE" || stop 3 "INCOMING_STATION_HELPER_INVALID $IN_STATION_EXE"
is_program "$IN_BROWSER_EXE" || stop 3 "INCOMING_BROWSER_HELPER_INVALID $IN_BROWSER_EXE"
fault=$(fault_of "$candidate" "$cd_hash")
[ -z "$fault" ] || stop 3 "REMOTE_$fault $candidate"
candidate_id=$(owned "$candidate/Contents" Directory) || stop 3 "INCOMING_CONTENTS_IDENTITY_INVALID $candidate"

printf '%s' "$plist_base64" | /usr/bin/base64 -d >"$incoming_plist" || stop 3 "PLIST_INCOMING_WRITE_FAILED $incoming_plist"
/bin/chmod 0644 "$incoming_plist"
is_our_plist "$incoming_plist" || stop 3 "PLIST_INCOMING_PRODUCT_IDENTITY_MISMATCH $incoming_plist"

# --- The old version, if it is ours to replace

if is_there "$app"; then
  app_id=$(owned "$app" Directory) || stop 4 "EXISTING_APP_NOT_OWNED $app"
  contents_id=$(owned "$app/Contents" Directory) || stop 4 "EXISTING_APP_CONTENTS_NOT_OWNED $app"
  fault=$(fault_of "$app")
  [ -z "$fault" ] || stop 4 "EXISTING_APP_$fault $app"
fi
if is_there "$plist"; then
  plist_id=$(owned "$plist" 'Regular File') || stop 4 "EXISTING_PLIST_NOT_OWNED $plist"
  is_our_plist "$plist" || stop 4 "EXISTING_PLIST_PRODUCT_IDENTITY_MISMATCH $plist"
fi
pid='' old_pid=''
if job_exists; then
  [ -n "$app_id" ] && [ -n "$plist_id" ] || stop 4 "LAUNCHD_JOB_WITHOUT_ADMITTED_INCUMBENT $job"
  # One that does not come up has nothing to lose.
  if ask_pid && within 10 runs "$exe" "$pid"; then
    old_pid=$pid
  else
    is_gone "$exe" || stop 4 "OLD_LAUNCHD_EXECUTABLE_NOT_PROVEN pid=$pid"
  fi
  was_stopped=1
  : >"$lock/stopped"
  "$OSASCRIPT" -e 'with timeout of 5 seconds' -e "tell application \"$product\" to quit" -e 'end timeout' \
    >/dev/null 2>&1 || :
  "$LAUNCHCTL" bootout "$job" >/dev/null 2>&1 || :
  within 30 is_down || stop 4 "OLD_GENERATION_STILL_PRESENT exe_pids=$(running "$exe" | /usr/bin/tr '\n' ,)"
else
  pids=$(running "$exe") || stop 4 PROCESS_OBSERVATION_FAILED
  [ -z "$pids" ] || stop 4 "UNSUPERVISED_INCUMBENT_REQUIRES_LAUNCHAGENT exe_pids=$(printf %s "$pids" | /usr/bin/tr '\n' ,)"
fi

# From here on a socket in one of these places belongs to the new version.
for socket in "$term_socket" "$browser_socket"; do
  is_there "$socket" || continue
  socket_id=$(owned "$socket" Socket) || stop 5 "CONTROL_PATH_NOT_OWNED_SOCKET $socket"
  pids=$(holders "$socket") || stop 5 "CONTROL_SOCKET_OBSERVATION_FAILED $socket"
  [ -z "$pids" ] || stop 5 "CONTROL_SOCKET_STILL_LIVE $socket"
  is_same "$socket" "$socket_id" || stop 5 "CONTROL_SOCKET_CHANGED_BEFORE_RETIREMENT $socket"
  /bin/rm -f "$socket"
done

# --- The new version proves itself on a copy of the state

account=$("$ID" -un) || stop 5 REMOTE_ACCOUNT_NAME_UNAVAILABLE
printed=$(cd "$home" && "$ENV" -i HOME="$home" LOGNAME="$account" PATH=/usr/bin:/bin:/usr/sbin:/sbin PWD="$home" \
  USER="$account" "$IN_EXE" --orlend-state-preflight </dev/null) || stop 5 "STATE_PREFLIGHT_FAILED status=$?"
receipt=${printed##*$'\n'}
count='(0|[1-9][0-9]{0,15})'
uuid='[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}'
sha256='[0-9a-f]{64}'
form="^\{\"protocol\":\"orlend-state-update-preflight/v1\",\"candidateId\":\"$uuid\","
form="$form\"source\":\"(fresh\",\"sourceSchemaVersion\":$count,\"targetSchemaVersion\":$count,\"targetSchemaSha256\":\"$sha256\""
form="$form|installed\",\"sourceSchemaVersion\":$count,\"targetSchemaVersion\":$count,\"targetSchemaSha256\":\"$sha256\",\"backupFile\":\"orlend-backup-$uuid\.db\"),"
form="$form\"installationId\":\"[A-Za-z0-9][A-Za-z0-9._:-]{0,127}\",\"role\":\"(unenrolled|command-center|remote)\","
for name in canvasCount actorSeatCount workSnapshotCount pendingCommandCount armedRegionCount schedulerCursorCount; do
  form="$form\"$name\":$count,"
done
form="$form(\"activeIntent\":\{\"generation\":\"(0|[1-9][0-9]*)\",\"contentSha256\":\"$sha256\"\},)?\"ready\":true\}\$"
[[ $receipt =~ $form ]] || stop 5 STATE_PREFLIGHT_RECEIPT_INVALID
within 30 is_gone "$IN_EXE" || stop 5 "CANDIDATE_PREFLIGHT_PROCESS_STILL_PRESENT $IN_EXE"
is_same "$candidate/Contents" "$candidate_id" || stop 5 "INCOMING_BUNDLE_CHANGED_DURING_STATE_PREFLIGHT $candidate"
say STATE_PREFLIGHT_READY

# --- The new version takes the place of the old one. From here on a run only goes forward.

begin_candidate_activation() {
  activated=1
}
begin_candidate_activation

if [ -n "$app_id" ]; then
  is_same "$app" "$app_id" && is_same "$app/Contents" "$contents_id" || stop 5 "EXISTING_APP_CHANGED_BEFORE_RETIREMENT $app"
  /bin/mkdir "$lock/retired-app"
  move "$app/Contents" "$lock/retired-app/Contents" || stop 5 "EXISTING_APP_RETIREMENT_COLLISION $app"
  /bin/rmdir "$app" || stop 5 "EXISTING_APP_ROOT_NOT_EMPTY_AFTER_RETIREMENT $app"
fi
/bin/mkdir "$app" || stop 5 "UNADMITTED_APP_APPEARED_BEFORE_PUBLICATION $app"
is_same "$candidate/Contents" "$candidate_id" && move "$candidate/Contents" "$app/Contents" ||
  stop 5 "INCOMING_BUNDLE_PUBLICATION_COLLISION $app"
if [ -n "$plist_id" ]; then
  is_same "$plist" "$plist_id" && move "$plist" "$lock/retired-plist" || stop 5 "EXISTING_PLIST_RETIREMENT_COLLISION $plist"
fi
move "$incoming_plist" "$plist" || stop 5 "UNADMITTED_PLIST_APPEARED_BEFORE_PUBLICATION $plist"
fault=$(fault_of "$app" "$cd_hash")
[ -z "$fault" ] || stop 5 "PUBLISHED_APP_$fault $app"

# --- The new version runs

load_job
ask_pid || stop 6 NEW_LAUNCHD_PID_NOT_PROVEN
[ "$pid" != "$old_pid" ] || stop 6 "NEW_LAUNCHD_PID_REUSED old_pid=$old_pid"
within 30 runs "$exe" "$pid" || stop 6 "NEW_LAUNCHD_GENERATION_NOT_PROVEN old_pid=$old_pid"

listens() { [ -S "$1" ] && [ "$(holders "$1")" = "$pid" ]; }
is_ready() {
  job_exists && runs "$exe" "$pid" || stop 7 "NEW_LAUNCHD_GENERATION_LOST expected_pid=$pid"
  term=0 browser=0
  if listens "$term_socket"; then term=1; fi
  if listens "$browser_socket"; then browser=1; fi
  [ "$term$browser" = 11 ]
}
if ! within 60 is_ready; then
  complain "STATION_PARTIAL pid=$pid term=$term browser=$browser"
  stop 2 "CONTROL_SOCKET_TIMEOUT pid=$pid term=$term browser=$browser"
fi
say "STATION_READY pid=$pid term=1 browser=1"
