import { closeSync, constants, fstatSync, openSync } from 'node:fs'
import type { Readable, Writable } from 'node:stream'
import type { LeaseHolder } from './listener-lease.ts'
import { CONTROL_FILE_MODE } from './modes.ts'

export interface LockChildExit {
  readonly code: number | null
  readonly signal: string | null
}

/** What the process plane's `spawnChild` offers, as far as the lock needs it. */
export type SpawnLockChild = (spec: {
  readonly source: string
  readonly purpose: string
  readonly command: string
  readonly args: readonly string[]
  readonly isolateProcessGroup: boolean
  readonly inheritedFileDescriptor: { readonly parentFd: number; readonly childFd: 3 }
}) => { readonly io: LockChildIo }

export interface LockChildIo {
  readonly stdin: Writable
  readonly stdout: Readable
  readonly stderr: Readable
  readonly closed: Promise<LockChildExit>
  readonly onClose: (listener: (exit: LockChildExit) => void) => () => void
  readonly onError: (listener: (error: Error) => void) => () => void
}

export const LOCKF_EX_CANTCREAT = 73
export const LOCKF_EX_TEMPFAIL = 75

const READY = 0x01
const MAX_STDERR_CHARS = 512
/** Reports that the lock is held, then keeps it until its input ends: the pipe closes when we die. */
const HOLD_SCRIPT = String.raw`trap '' INT; printf '\001'; /bin/cat >/dev/null`

/** macOS has no abstract names: a child keeps a lock on a file next to the socket. */
export async function acquireDarwinFileLease(
  leaseKey: string,
  spawnChild: SpawnLockChild,
): Promise<LeaseHolder> {
  const { io } = spawnOnLockFile(`${leaseKey}.lease`, spawnChild)
  let closed = false
  io.onClose(() => {
    closed = true
  })
  io.stdin.on('error', () => {})
  try {
    await lockTaken(io)
  } catch (error) {
    io.stdin.end()
    throw error
  }

  let releasing: Promise<void> | undefined
  const release = async () => {
    if (closed) return
    io.stdin.end()
    await io.closed
  }
  return { held: () => !closed, release: () => (releasing ??= release()) }
}

function spawnOnLockFile(path: string, spawnChild: SpawnLockChild) {
  const flags = constants.O_RDWR | constants.O_CREAT | constants.O_NOFOLLOW
  const descriptor = openSync(path, flags, CONTROL_FILE_MODE)
  try {
    assertOwnerPrivate(descriptor)
    return spawnChild({
      source: 'control-listener-lease',
      purpose: 'hold the Darwin control-listener lock',
      command: '/usr/bin/lockf',
      args: ['-s', '-t', '0', '-k', '/dev/fd/3', '/bin/sh', '-c', HOLD_SCRIPT],
      isolateProcessGroup: true,
      inheritedFileDescriptor: { parentFd: descriptor, childFd: 3 },
    })
  } finally {
    closeSync(descriptor)
  }
}

function assertOwnerPrivate(descriptor: number): void {
  const stat = fstatSync(descriptor, { bigint: true })
  if (!stat.isFile()) throw new Error('control listener lock is not a regular file')
  if (stat.uid !== BigInt(process.getuid!())) {
    throw new Error('control listener lock is not owned by this user')
  }
  if (stat.nlink !== 1n || (stat.mode & 0o077n) !== 0n) {
    throw new Error('control listener lock is not an owner-private inode')
  }
}

function lockTaken(io: LockChildIo): Promise<void> {
  return new Promise<void>((resolve, reject) => {
    let errorText = ''
    const collect = (chunk: Buffer | string) => {
      errorText = (errorText + chunk.toString()).slice(0, MAX_STDERR_CHARS)
    }
    const settle = (outcome: () => void) => {
      io.stdout.off('data', onData)
      io.stderr.off('data', collect)
      offClose()
      offError()
      // Unread output would keep the child from closing.
      io.stdout.resume()
      io.stderr.resume()
      outcome()
    }
    const onData = (chunk: Buffer | string) => {
      const ready = Buffer.from(chunk as string)[0] === READY
      settle(() =>
        ready ? resolve() : reject(new Error('control listener lock readiness handshake failed')),
      )
    }
    const offClose = io.onClose((exit) =>
      settle(() => reject(new Error(describeDarwinLockfFailure(exit, errorText)))),
    )
    const offError = io.onError((error) => settle(() => reject(error)))
    io.stdout.on('data', onData)
    io.stderr.on('data', collect)
  })
}

export function describeDarwinLockfFailure({ code, signal }: LockChildExit, stderrText: string): string {
  const detail = stderrText.trim()
  const suffix = detail === '' ? '' : `: ${detail}`
  if (code === LOCKF_EX_TEMPFAIL) {
    return `control listener lock unavailable: already held by another process (lockf EX_TEMPFAIL code=${code}; not an fd-inheritance failure)`
  }
  if (code === LOCKF_EX_CANTCREAT) {
    return `control listener lock unavailable: cannot open inherited lock descriptor (lockf EX_CANTCREAT code=${code}${suffix})`
  }
  return `control listener lock unavailable (code=${code} signal=${signal}${suffix})`
}
