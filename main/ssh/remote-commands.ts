import { SHARED_SERVERS } from '../process/index.ts'
import { SshInputError } from './failures.ts'
import { makeRemoteCommand } from './remote-command.ts'
import type { RemoteCommand } from './remote-command.ts'

/** Everything that the application runs on other machines, apart from the station itself. */
export const remoteUname = (): RemoteCommand => makeRemoteCommand('/usr/bin/uname', ['-s'])

export const remoteCat = (path: string): RemoteCommand => makeRemoteCommand('/bin/cat', [readPath(path)])

export const remoteHermesCli = (args: readonly string[]): RemoteCommand => tool('hermes', toolArgs(args))

/** The same for an agent that talks until its connection ends. */
export const remoteHermesSession = (args: readonly string[]): RemoteCommand =>
  tool('/bin/sh', ['-c', UNTIL_CUT_OFF, 'sh', 'hermes', ...toolArgs(args)])

export const remoteHerdrCli = (args: readonly string[]): RemoteCommand => tool('herdr', toolArgs(args))

export const remoteProductVersion = (name: 'herdr' | 'hermes'): RemoteCommand =>
  tool(name, [name === 'herdr' ? '--version' : 'version'])

/**
 * A plain ssh command reads no start file of the account, and would miss tools that a login shell finds. The shell is
 * asked with a program, since not all shells write their variables alike, and all of it is one line, since not all take
 * line breaks in quotes.
 */
const WITH_LOGIN_PATH = [
  `found=$("\${SHELL:-/bin/sh}" -lc 'printenv PATH' </dev/null 2>/dev/null | tail -n 1)`,
  'case $found in /*) PATH=$found:$PATH; export PATH ;; esac',
  'exec "$@"',
].join('; ')

/**
 * Some agents work on, for nobody, when their input has ended: after a moment to save their work, all that runs then below
 * this shell ends with it.
 */
const UNTIL_CUT_OFF = [
  'exec 3<&0',
  `below() { ps -A -ww -o pid= -o ppid= -o args= | awk -v top=$$ '/^ *[0-9]+ +[0-9]+ ${SHARED_SERVERS}/ { next } { up[$1] = $2 } END { for (pid in up) for (at = up[pid]; at > 1; at = up[at]) if (at == top) print pid }'; }`,
  '( { cat <&3; left=$(below); exec >/dev/null; sleep 1; left="$left $(below)"; kill $left; sleep 2; kill -9 $left; } 2>/dev/null & ) | "$@" 3<&-',
].join('; ')

const tool = (name: string, args: readonly string[]): RemoteCommand =>
  makeRemoteCommand('/bin/sh', ['-c', WITH_LOGIN_PATH, 'sh', name, ...args])

const TAILSCALE_STATUS = ['tailscale', 'serve', 'status', '--json']
const LISTENERS_OF = ['lsof', '-nP', '-iTCP', '-sTCP:LISTEN', '-a', '-p']

/** What this machine is asked directly, another one is asked through here. */
export function remoteHostProbe(argv: readonly string[]): RemoteCommand {
  const [program, ...args] = argv
  if (argv.join('\0') === TAILSCALE_STATUS.join('\0')) return tool(program!, args)
  if (argv.length !== 7 || argv.slice(0, 6).join('\0') !== LISTENERS_OF.join('\0')) {
    return refuse('host probe argv is not an allowlisted product shape')
  }
  const pids = argv[6]!.split(',')
  const areGood = pids.length <= 256 && pids.every((pid) => /^[1-9]\d{0,9}$/.test(pid))
  if (!areGood) return refuse('lsof pid list must be a bounded comma-joined positive integer list')
  return tool(program!, args)
}

function readPath(path: string): string {
  const isClean = /^(?:\/[A-Za-z0-9._+@-]+)+$/.test(path) && !path.includes('..') && path.length <= 512
  return isClean ? path : refuse('remote read path must be a clean absolute POSIX path')
}

function toolArgs(args: readonly string[]): readonly string[] {
  if (args.length > 64) refuse('remote CLI argument count exceeds product bound')
  const isGood = (arg: string) => arg !== '' && !arg.includes('\0') && Buffer.byteLength(arg) <= 64 * 1024
  return args.every(isGood) ? args : refuse('remote CLI argument is not a safe product token')
}

function refuse(message: string): never {
  throw new SshInputError({ message })
}
