/*
 * Builds a folder that answers the installer like a Mac, and runs the installer on it with the
 * local bash. Small shell programs take the place of macOS tools and share plain files as their
 * state: starting the job writes pid and links the sockets, and lsof reads that same pid. install
 * makes a bundle, generates the script with the paths of these tools and pipes the bundle in as a
 * tar. A change through tool must come before the install it is meant for, since the script holds
 * the paths as text.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'
import { launchAgent } from '../../../platform/index.ts'
import { buildRemoteDeployScript } from './installer-script.ts'
import type { DeployTransfer } from './installer-script.ts'

/**
 * The CODESIGN tool prints the same team and authority, so these values must change in both
 * places. The apostrophe puts the quoting of the generated script to the test.
 */
export const MAKER = {
  teamIdentifier: 'ABCDE12345',
  signingAuthority: "Developer ID Application: O'Lend (ABCDE12345)",
}

/**
 * What the tools of a Mac do here. `$mac` is a folder with the state of its launchd: the file "job" when ours is
 * loaded, and "pid" while it runs. Its sockets are there as soon as it runs. While "sick" exists, nothing starts.
 */
const TOOLS = {
  UNAME: 'echo Darwin',
  LAUNCHCTL: `case $1 in
  print) [ -f $mac/job ] ;;
  bootstrap | load) [ ! -f $mac/job ] && : >$mac/job ;;
  bootout) rm -f $mac/job $mac/pid ;;
  kickstart)
    [ -f $mac/job ] && [ ! -f $mac/sick ] || exit 113
    if [ ! -f $mac/pid ]; then
      echo x >>$mac/starts
      echo $((4000 + $(wc -l <$mac/starts))) >$mac/pid
      for name in $(cat $mac/sockets); do ln -f $mac/spare.sock "$mac/home/.orlend/$name/control.sock"; done
    fi
    cat $mac/pid ;;
esac`,
  LSOF: `pid=$(cat $mac/pid 2>/dev/null)
case "$*" in
  *' -U '*) [ -n "$pid" ] && echo "p$pid" ;;
  *) printf 'p1\\nftxt\\nn/sbin/launchd\\n'
    [ -z "$pid" ] || printf 'p%s\\nftxt\\nn%s\\n' "$pid" "$app/Contents/MacOS/Orlend Ruvoded" ;;
esac | case "$*" in *' -p '*) tail -n +4 ;; *) cat ;; esac
[ -n "$pid" ]`,
  UUIDGEN: 'cat /proc/sys/kernel/random/uuid 2>/dev/null || exec /usr/bin/uuidgen',
  DITTO: 'exec tar -xf "$3" -C "$4"',
  SHASUM: 'sha256sum "$3" 2>/dev/null || exec /usr/bin/shasum -a 256 "$3"',
  CODESIGN: `for bundle; do :; done
[ "$1" = --verify ] && exec test ! -e "$bundle/Contents/forged"
printf 'Executable=%s/Contents/MacOS/Orlend Ruvoded\\nIdentifier=brannoc.orlendcommand\\n' "$bundle" >&2
printf "Authority=Developer ID Application: O'Lend (ABCDE12345)\\nAuthority=Apple Root CA\\n" >&2
printf 'CodeDirectory v=20500 size=99 flags=0x10000(runtime) hashes=9\\nSignature size=8999\\n' >&2
printf 'TeamIdentifier=ABCDE12345\\nCDHash=%s\\n' "$(cat "$bundle/Contents/cdhash")" >&2`,
  PLUTIL: `awk -v "key=\${2%.*}" -v "index_=\${2##*.}" '
  /<key>/ { inside = index($0, "<key>" key "</key>"); count = 0 }
  inside && /<string>/ && (index_ == key || count++ == index_) {
    gsub(/^ *<string>|<.string>$/, ""); print; found = 1; exit
  }
  END { exit !found }' "$6"`,
  STAT: `set -- $(ls -din "$3" 2>/dev/null)
case $2 in
  d*) kind=Directory ;;
  s*) kind=Socket ;;
  -*) kind='Regular File' ;;
  *) exit 1 ;;
esac
echo "1:$1:$4:$kind"`,
}
/** These do here what they do there, or nothing. */
const OWN_TOOLS = {
  ID: '/usr/bin/id',
  ENV: '/usr/bin/env',
  PS: '/bin/ps',
  TAR: '/usr/bin/tar',
  FIND: '/usr/bin/find',
  OSASCRIPT: '/usr/bin/true',
  SLEEP: '/usr/bin/true',
}

/**
 * The bundle's program echoes this inside single quotes, so the text must hold no apostrophe.
 */
const receipt = JSON.stringify({
  protocol: 'orlend-state-update-preflight/v1',
  candidateId: '01234567-89ab-4def-8123-456789abcdef',
  source: 'fresh',
  sourceSchemaVersion: 0,
  targetSchemaVersion: 7,
  targetSchemaSha256: 'a'.repeat(64),
  installationId: 'ins_1',
  role: 'unenrolled',
  canvasCount: 0,
  actorSeatCount: 0,
  workSnapshotCount: 0,
  pendingCommandCount: 0,
  armedRegionCount: 0,
  schedulerCursorCount: 0,
  ready: true,
})
/**
 * The PLUTIL tool reads line by line, so a key and its string must stay on separate lines. Asked
 * for CFBundleExecutable, it finds the key line and prints the string that follows.
 */
const INFO = `<key>CFBundleIdentifier</key>
<string>brannoc.orlendcommand</string>
<key>CFBundleExecutable</key>
<string>Orlend Ruvoded</string>
<key>CFBundleShortVersionString</key>
<string>1.2.9</string>
`

const write = (path: string, content: string, mode = 0o644) => {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, content)
  // writeFileSync applies a mode only to a new file, and the umask cuts it. chmod sets the execute
  // bit in full, on a rewritten tool too.
  chmodSync(path, mode)
}

/** An application as macOS has it. */
export function makeMacBundle(folder: string, cdHash: string): string {
  const bundle = join(folder, 'Orlend Ruvoded.app')
  write(join(bundle, 'Contents/Info.plist'), INFO)
  // The CODESIGN tool reports the content of this file as the CDHash, so this is what makes one
  // build differ from another.
  write(join(bundle, 'Contents/cdhash'), cdHash)
  const program = `#!/bin/sh\necho '[state] opened'\necho '${receipt}'\n`
  write(join(bundle, 'Contents/MacOS/Orlend Ruvoded'), program, 0o755)
  write(join(bundle, 'Contents/Resources/bin/orlend-station'), '#!/bin/sh\n', 0o755)
  write(join(bundle, 'Contents/Resources/bin/orlend-browser'), '#!/bin/sh\n', 0o755)
  return bundle
}

interface Run {
  readonly cdHash?: string
  readonly transfer?: DeployTransfer
  /** Instead of the application. */
  readonly input?: Buffer
  /** Kills the script before the first command that begins like this. */
  readonly killAt?: string
}

/** A Mac on which this build runs, unless it is to have none yet. */
export function makeMac(build = 'b'.repeat(40)) {
  // /tmp is a symbolic link on macOS, so the path is resolved first to agree with paths that tools
  // print. The short root also keeps socket paths below the system's limit of about a hundred
  // bytes.
  const mac = realpathSync(mkdtempSync('/tmp/om-'))
  onTestFinished(() => rmSync(mac, { recursive: true, force: true }))
  const file = (name: string) => join(mac, name)
  const appPath = file('Applications/Orlend Ruvoded.app')
  const lockPath = file('Applications/.orlend-command-deploy.lock')
  const tools = Object.fromEntries(
    Object.entries(TOOLS).map(([name, script]) => {
      write(file(`tools/${name}`), `#!/bin/sh\nmac='${mac}'\napp='${appPath}'\n${script}\n`, 0o755)
      return [name, file(`tools/${name}`)]
    }),
  )
  for (const name of ['term', 'browser']) mkdirSync(file(`home/.orlend/${name}`), { recursive: true })
  mkdirSync(file('Applications'))
  write(file('sockets'), 'term browser')
  // Python leaves the socket file behind when it exits, whereas Node removes its own on close.
  // LAUNCHCTL later hard-links this one file as control.sock for each name in the file sockets.
  execFileSync('python3', [
    '-c',
    'import socket, sys; socket.socket(socket.AF_UNIX).bind(sys.argv[1])',
    file('spare.sock'),
  ])

  if (build !== '') {
    makeMacBundle(file('Applications'), build)
    const plist = launchAgent({
      label: 'brannoc.orlendcommand',
      command: [`${appPath}/Contents/MacOS/Orlend Ruvoded`],
      logs: file('home/Library/Logs'),
    })
    write(file('home/Library/LaunchAgents/brannoc.orlendcommand.plist'), plist)
    // kickstart exits with 113 unless job exists, and execFileSync would then throw. This is start
    // number 1, so the first build runs as pid 4001.
    write(file('job'), '')
    execFileSync(tools.LAUNCHCTL!, ['kickstart'])
  }
  const runtime = { appPath, lockPath, tools: { ...OWN_TOOLS, ...tools } }
  const install = async ({
    cdHash = 'c'.repeat(40),
    transfer = { kind: 'app-tar' },
    input,
    killAt,
  }: Run = {}) => {
    const sent = makeMacBundle(file(`sent-${cdHash.slice(0, 4)}`), cdHash)
    const script = buildRemoteDeployScript({
      remoteHome: file('home'),
      cdHash,
      transfer,
      maker: MAKER,
      runtime,
    })
    if (killAt && !script.includes(killAt)) throw new Error(`The script has no ${killAt}`)
    // A function supplies the text because in a replacement string $$ would shrink to a single $,
    // and the shell would no longer see its own pid.
    const killed = killAt ? script.replace(killAt, () => `kill -9 $$; ${killAt}`) : script
    const bash = spawn('/bin/bash', ['-c', killed])
    // A script that stops early closes its input. Without the handler the broken pipe would
    // surface as an unhandled error and hide the exit status.
    bash.stdin.on('error', () => {}).end(input ?? execFileSync('tar', ['-C', sent, '-cf', '-', '.']))
    const [stdout, stderr, [status]] = await Promise.all([
      text(bash.stdout),
      text(bash.stderr),
      once(bash, 'exit'),
    ])
    return { status, stdout, stderr }
  }
  return {
    file,
    runtime,
    install,
    write: (name: string, content: string) => write(file(name), content),
    /** In place of the tool that the Mac has. */
    tool: (name: string, script: string) => {
      write(file(`tools/${name}`), `#!/bin/sh\n${script}\n`, 0o755)
      // Tools such as TAR and ENV point to the system's own program at first, so writing the file
      // is not enough: the path has to change as well.
      runtime.tools = { ...runtime.tools, [name]: file(`tools/${name}`) }
    },
    has: (name: string) => existsSync(file(name)),
    /** The build that is installed. */
    installed: () => {
      const path = join(appPath, 'Contents/cdhash')
      // One character is enough to tell the builds apart: a hash of forty times c gives 'c'. With
      // nothing installed the answer is undefined.
      return existsSync(path) ? readFileSync(path, 'utf8')[0] : undefined
    },
  }
}
