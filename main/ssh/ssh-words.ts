import { SshSetupError } from './failures.ts'
import type { SshRoute } from './route.ts'

const option = (setting: string): readonly string[] => ['-o', setting]

const BASE = [
  'BatchMode=yes',
  'ConnectTimeout=6',
  'ConnectionAttempts=1',
  'ServerAliveInterval=15',
  'ServerAliveCountMax=3',
  'RequestTTY=no',
  'ForwardAgent=no',
  'ForwardX11=no',
  'PermitLocalCommand=no',
  'RemoteCommand=none',
  'ForkAfterAuthentication=no',
  'StdinNull=no',
].flatMap(option)

/** Programs that shared a connection would end together with the one that opened it. */
const OWN_CONNECTION = ['ControlMaster=no', 'ControlPath=none'].flatMap(option)

/** Canvases and reports are text of up to some megabytes, which a slow line would not carry in time. */
const SHORTER = option('Compression=yes')

function routeOptions({ identityFile, hostKeyPolicy }: SshRoute): readonly string[] {
  return [
    ...(identityFile === undefined
      ? []
      : [`IdentityFile=${quotedIfNeeded(identityFile)}`, 'IdentitiesOnly=yes']),
    ...(hostKeyPolicy === 'accept-new' ? ['StrictHostKeyChecking=accept-new'] : []),
  ].flatMap(option)
}

/** ssh parts the values of its options at blanks, as in its settings file. */
const quotedIfNeeded = (path: string): string =>
  /[\s"'\\]/.test(path) ? `"${path.replaceAll(/["\\]/g, String.raw`\$&`)}"` : path

/** The remote command is one word, whatever it holds. */
export const commandWords = (route: SshRoute, remoteCommand: string): readonly string[] => [
  ...BASE,
  ...routeOptions(route),
  ...option('ClearAllForwardings=yes'),
  ...OWN_CONNECTION,
  ...SHORTER,
  route.endpoint,
  remoteCommand,
]

export interface ForwardWords {
  readonly localSocket: string
  readonly controlSocket: string
  readonly master: readonly string[]
  readonly check: readonly string[]
  readonly request: readonly string[]
}

/**
 * Runs until its input ends. A server sends small answers at once only on connections that have a command; on others
 * every second one may wait 40 ms for the first to be acknowledged, and a key in a terminal has two.
 */
const HOLDS_ON = 'exec cat >/dev/null'

/** While it binds a control socket, ssh adds 17 characters to its name. */
const LONGEST_CONTROL_SOCKET = process.platform === 'darwin' ? 86 : 90

/**
 * A connection of its own that forwards one socket. It starts without one, and is asked for it as soon as it
 * answers on its control socket.
 */
export function forwardWords(
  route: SshRoute,
  remoteSocket: string,
  controlDir: string,
  nonce: string,
): ForwardWords {
  const localSocket = `${controlDir}/f-${nonce}`
  const controlSocket = `${controlDir}/m-${nonce}`
  if (!/^[A-Za-z0-9._+@/-]+$/.test(controlDir) || Buffer.byteLength(controlSocket) > LONGEST_CONTROL_SOCKET) {
    throw new SshSetupError({
      endpoint: route.endpoint,
      message: `the folder ${controlDir} has too long a name, or one with unusual characters, for connections to sockets of other machines`,
    })
  }
  const control = [
    '-F',
    'none',
    ...['BatchMode=yes', 'ForkAfterAuthentication=no', 'StdinNull=no'].flatMap(option),
    '-S',
    controlSocket,
  ]
  return {
    localSocket,
    controlSocket,
    master: [
      ...BASE,
      ...routeOptions(route),
      '-M',
      '-S',
      controlSocket,
      ...[
        'ControlPersist=no',
        'ClearAllForwardings=yes',
        'StreamLocalBindUnlink=yes',
        'StreamLocalBindMask=0177',
      ].flatMap(option),
      route.endpoint,
      HOLDS_ON,
    ],
    check: [...control, '-O', 'check', 'placeholder'],
    request: [...control, '-O', 'forward', '-L', `${localSocket}:${remoteSocket}`, 'placeholder'],
  }
}

const PASSED_ON = new Set([
  'HOME',
  'USER',
  'LOGNAME',
  'PATH',
  'SHELL',
  'LANG',
  'SSH_AUTH_SOCK',
  'SSH_AGENT_PID',
  'TMPDIR',
  'XDG_CONFIG_HOME',
])

/** ssh sees nothing else of the application's environment. */
export const allowedSshEnvironment = (source: NodeJS.ProcessEnv): readonly string[] =>
  Object.entries(source)
    .filter(([name, value]) => value !== undefined && (PASSED_ON.has(name) || /^LC_\w+$/.test(name)))
    .map(([name, value]) => `${name}=${value}`)
    .toSorted()
