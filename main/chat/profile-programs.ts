import { makeRemoteCommand } from '../ssh/index.ts'
import type { RemoteCommand } from '../ssh/index.ts'
import { isHermesProfileName } from './agent-keys.ts'

// What other machines are asked about the profiles of their agents. This one reads the same files itself.

/** Prints a line for each profile: name, display name, Matrix user, home room, and whether there is a picture. */
export const identityBatchProgram = (): RemoteCommand =>
  makeRemoteCommand('/bin/sh', ['-c', IDENTITY_BATCH, 'orlend-plan:hermes-identity-batch'])

/** Prints the picture of a profile in base64. */
export function avatarProgram(profile: string): RemoteCommand {
  if (!isHermesProfileName(profile)) throw new Error('hermes profile name is not a safe remote argv token')
  return makeRemoteCommand('/bin/sh', ['-c', AVATAR, 'orlend-plan:hermes-avatar', profile])
}

/** `after` prints what follows a marker on the first line that has it, which is anywhere or at the line's beginning. */
const IDENTITY_BATCH = `LC_ALL=C; export LC_ALL
after() {
  line=$(sed -n "\\|$1$2|{s/[[:space:]]*$//;p;q;}" "$3" 2>/dev/null | tr '\\t' ' ')
  printf '%s' "\${line#*"$2"}"
}
profile() {
  shown=$(after '' 'Display name/code:' "$2/assets/identity-brief.md")
  [ -n "$shown" ] || shown=$(after '' 'Display name/code:' "$2/identity-brief.md")
  user=$(after '^' MATRIX_USER_ID= "$2/.env")
  room=$(after '^' MATRIX_HOME_ROOM_NAME= "$2/.env")
  [ -e "$2/assets/profile-picture.png" ] && picture=true || picture=false
  printf '%s\\t%s\\t%s\\t%s\\t%s\\n' "$1" "$shown" "$user" "$room" "$picture"
}
profile default "$HOME/.hermes"
for folder in "$HOME"/.hermes/profiles/*/; do
  folder=\${folder%/}
  [ -d "$folder" ] && profile "\${folder##*/}" "$folder"
done
exit 0`

const AVATAR = `case $1 in
  default) folder=$HOME/.hermes ;;
  *) folder=$HOME/.hermes/profiles/$1 ;;
esac
exec base64 < "$folder/assets/profile-picture.png"`
