/** Shared by all users of the machine: if another user has made the folder, the picture is refused. */
export const HERDR_IMAGE_STAGE_DIR = '/tmp/orlend-herdr-images'

const HERDR_STAGE_BASENAME = /^orlend-clip-[a-z0-9]{1,24}-[0-9a-f]{8}\.(png|jpg|gif|webp|bmp)$/

/** Throws for every name that is not one of ours, so what is left needs no quoting. */
export function confineHerdrStagePath(remoteName: string): string {
  if (!HERDR_STAGE_BASENAME.test(remoteName)) {
    throw new Error('herdr stage basename is not a product token')
  }
  return `${HERDR_IMAGE_STAGE_DIR}/${remoteName}`
}

/** Writes its standard input into a new file that nobody else can read, and touches nothing that is there already. */
const programFor = (path: string) => `set -eu
umask 077
refuse() {
  printf '%s\\n' "orlend-remote-plan: $1" >&2
  exit 73
}
dir='${HERDR_IMAGE_STAGE_DIR}'
path='${path}'
if [ -L "$dir" ]; then refuse 'stage dir is a symlink'; fi
/bin/mkdir -p "$dir"
if [ -L "$dir" ] || [ ! -d "$dir" ]; then refuse 'stage dir unsafe'; fi
# Everybody on the machine can make a folder of this name first, and exchange what is in it.
if [ ! -O "$dir" ]; then refuse 'stage dir unsafe'; fi
case $(/bin/ls -ld "$dir") in
  d????-??-*) ;;
  *) refuse 'stage dir unsafe' ;;
esac
if [ -L "$path" ]; then refuse 'stage path is a symlink'; fi
if [ -e "$path" ]; then refuse 'stage path already exists'; fi
set -C
if ! cat > "$path"; then
  set +C
  /bin/rm -f "$path"
  exit 73
fi
set +C
/bin/chmod 600 "$path"
`

/** The program that another machine runs with the picture as its input, and the file that it makes. */
export function compileHerdrImageStage(remoteName: string) {
  const path = confineHerdrStagePath(remoteName)
  return {
    path,
    executable: '/bin/sh',
    args: ['-c', programFor(path), 'orlend-plan:herdr-image-stage'],
  } as const
}
