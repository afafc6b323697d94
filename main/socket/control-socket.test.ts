/*
 * Runs the lease, directory, socket path, token and line format functions against real files,
 * sockets and child processes, without mocks. Each test works in a fresh directory under /tmp.
 * Leases taken through the local helper collect in one shared list, which the teardown releases
 * before it deletes that directory. Stale sockets come from a child that is killed while it
 * listens, because an orderly close would delete the socket file. Cases that need Linux or root
 * are left out elsewhere.
 */
import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, onTestFinished, test } from 'vitest'
import { rotateControlFileToken, safeEqualToken } from './control-token.ts'
import { jsonLine } from './json-line.ts'
import {
  acquireControlListenerLease,
  controlListenerLeaseHeld,
  releaseControlListenerLease,
} from './listener-lease.ts'
import type { ControlListenerLease } from './listener-lease.ts'
import {
  captureControlSocketPathIdentity,
  controlSocketPathOwnedByLease,
  prepareControlDirectory,
  probeControlSocketLiveness,
  removeObservedSocket,
  removeOwnedControlSocketPath,
} from './socket-path.ts'

let home: string
let socketPath: string
const leases: ControlListenerLease[] = []

beforeEach(() => {
  // The short prefix keeps the socket path far below the length a socket address can hold: with
  // the six characters that mkdtemp adds, `/tmp/cs-XXXXXX/s` has 16.
  home = mkdtempSync('/tmp/cs-')
  socketPath = join(home, 's')
})
afterEach(async () => {
  // `splice(0)` empties the list while handing over its entries, so the next test starts with
  // none. Leases that a test has released itself may stay in the list, since a second release
  // simply resolves.
  await Promise.all(leases.splice(0).map(releaseControlListenerLease))
  rmSync(home, { recursive: true })
})

/**
 * The lease is listed after the wait, so a refused attempt rejects here and leaves nothing for the
 * teardown.
 */
async function lease(path = socketPath): Promise<ControlListenerLease> {
  const taken = await acquireControlListenerLease(path)
  leases.push(taken)
  return taken
}

/** The socket file of a process that was killed while it listened. */
async function leaveStaleSocket(path: string): Promise<void> {
  // `JSON.stringify` turns the path into a quoted literal for the script. The printed word tells
  // the parent that the socket file exists and accepts connections.
  const script = `require('node:net').createServer().listen(${JSON.stringify(path)}, () => console.log('up'))`
  const child = spawn(process.execPath, ['-e', script], { stdio: ['ignore', 'pipe', 'inherit'] })
  await once(child.stdout, 'data')
  // SIGKILL leaves the child no chance to close its server, which would remove the file.
  child.kill('SIGKILL')
  // After the exit the system has closed the listening end, so a connection to the leftover file
  // is refused.
  await once(child, 'exit')
  expect(lstatSync(path).isSocket()).toBe(true)
}

/** Takes leases as that system does. */
function actAs(os: string): void {
  // The whole descriptor is kept, so the restore brings back its attributes as well as its value.
  // Acquiring reads `process.platform` on each call, so the override picks the kind of holder.
  const own = Object.getOwnPropertyDescriptor(process, 'platform')!
  Object.defineProperty(process, 'platform', { value: os, configurable: true })
  onTestFinished(() => void Object.defineProperty(process, 'platform', own))
}

describe('listener lease', () => {
  // The lock file works on any system, so the darwin case runs everywhere. The other one needs the
  // real abstract names of Linux.
  test.each([
    { os: 'darwin', cause: { message: 'database is locked' } },
    ...(process.platform === 'linux' ? [{ os: 'linux', cause: { code: 'EADDRINUSE' } }] : []),
  ])('on $os is held once, also through a link to the directory, and can be taken again', async (given) => {
    actAs(given.os)
    // The link lies beside `home`, not in it, so the teardown would miss it and the test removes
    // it itself.
    symlinkSync(home, `${home}-link`)
    try {
      const first = await lease()
      // Resolving the directory turns both spellings into one key, so the second attempt meets the
      // lock of the first.
      await expect(lease(join(`${home}-link`, 's'))).rejects.toMatchObject({
        message: 'control listener lease unavailable: live listener or startup in progress',
        cause: given.cause,
      })
      // Two releases at once must share one operation, and neither may fail.
      await Promise.all([releaseControlListenerLease(first), releaseControlListenerLease(first)])
      expect(controlListenerLeaseHeld(first)).toBe(false)
      expect(() => captureControlSocketPathIdentity(first)).toThrow('control listener lease is not held')
      expect(controlListenerLeaseHeld(await lease())).toBe(true)
    } finally {
      rmSync(`${home}-link`)
    }
  })

  // Root is needed to start a child under another user id.
  test.runIf(process.platform === 'linux' && process.getuid!() === 0)(
    'does not depend on a name that another user holds',
    async ({ skip }) => {
      const digest = createHash('sha256').update(socketPath).digest('hex')
      // The doubled backslash reaches the child as the escape for a zero byte, which places the
      // name in the abstract namespace of Linux and not in the file system.
      const hold = `require('node:net').createServer().listen('\\0orlend-control-${digest}', () => console.log('up'))`
      const stranger = spawn(process.execPath, ['-e', hold], {
        uid: 65_534,
        stdio: ['ignore', 'pipe', 'inherit'],
      })
      // A child that cannot be started emits `error`, which makes `once` reject. The catch turns
      // that into a normal end, so the race below yields false and does not hang.
      const ended = once(stranger, 'exit').catch(() => undefined)
      const isUp = await Promise.race([
        once(stranger.stdout, 'data').then(() => true),
        ended.then(() => false),
      ])
      skip(!isUp, 'another user cannot run the Node.js of this folder')
      try {
        const first = await lease()
        expect(controlListenerLeaseHeld(first)).toBe(true)
        // With the name taken by the stranger, leases must still exclude each other.
        await expect(lease()).rejects.toThrow('live listener or startup in progress')
        await releaseControlListenerLease(first)
        expect(controlListenerLeaseHeld(first)).toBe(false)
        expect(controlListenerLeaseHeld(await lease())).toBe(true)
      } finally {
        stranger.kill()
      }
    },
  )

  test('refuses what is not a lease', async () => {
    // The cast satisfies the compiler, but the object was never registered, so the lookup finds no
    // state for it.
    const forged = {} as ControlListenerLease
    expect(controlListenerLeaseHeld(forged)).toBe(false)
    await expect(releaseControlListenerLease(forged)).rejects.toThrow('invalid control listener lease')
  })
})

describe('control directory', () => {
  test('is made private, whatever it was', () => {
    const directory = join(home, 'a', 'b')
    mkdirSync(directory, { recursive: true, mode: 0o755 })
    // Creating a directory that exists leaves its mode alone, so going from 0o755 to 0o700 takes
    // the explicit mode change.
    prepareControlDirectory(directory)
    expect(lstatSync(directory).mode & 0o777).toBe(0o700)
  })

  test('may not be a link', () => {
    symlinkSync(home, join(home, 'link'))
    expect(() => prepareControlDirectory(join(home, 'link'))).toThrow()
  })
})

describe('socket path', () => {
  test('is cleared of the socket of a dead process', async () => {
    await leaveStaleSocket(socketPath)
    // The list below is empty only if the quarantine directory is gone along with the stale
    // socket.
    await removeObservedSocket(await lease())
    // Without abstract names the lease is a file.
    expect(readdirSync(home).filter((name) => !name.startsWith('s.lease'))).toEqual([])
  })

  test('of a dead process is known as such also when we were too busy to hear it at once', async () => {
    await leaveStaleSocket(socketPath)
    const liveness = probeControlSocketLiveness(socketPath, 10)
    const end = performance.now() + 50
    // Blocks the event loop for 50 ms, so the probe's 10 ms timer is overdue before any socket
    // event can be handled. The refusal must still win over the timeout.
    while (performance.now() < end);
    expect(await liveness).toBe('inactive')
  })

  test('keeps a file and a live socket', async () => {
    const held = await lease()
    writeFileSync(socketPath, 'mine')
    // A plain file is refused by its type, before any connection is tried.
    await expect(removeObservedSocket(held)).rejects.toThrow('refusing to replace non-socket control path')
    expect(readFileSync(socketPath, 'utf8')).toBe('mine')
    rmSync(socketPath)

    const server = createServer((socket) => socket.destroy()).listen(socketPath)
    await once(server, 'listening')
    await expect(removeObservedSocket(held)).rejects.toThrow(
      'refusing to replace control socket with a live listener',
    )
    expect(existsSync(socketPath)).toBe(true)
    await new Promise((resolve) => server.close(resolve))
  })

  test('keeps a socket that took the place of the stale one', async () => {
    await leaveStaleSocket(socketPath)
    // The new file often gets the inode of the old one.
    const removal = removeObservedSocket(await lease(), async () => {
      // This hook runs after both probes, just before the last identity check, so that check alone
      // has to notice the swap. If the inode is reused, the birth time still differs.
      rmSync(socketPath)
      await leaveStaleSocket(socketPath)
    })
    await expect(removal).rejects.toThrow('control socket changed before quarantine')
    expect(existsSync(socketPath)).toBe(true)
  })

  test('is removed only while it is our own', async () => {
    const held = await lease()
    // Capturing looks at the lease and the file type, not at who listens, so a dead child's socket
    // can serve as our own here.
    await leaveStaleSocket(socketPath)
    const identity = captureControlSocketPathIdentity(held)
    expect(controlSocketPathOwnedByLease(held, identity)).toBe(true)

    // One nanosecond of difference in birth time is enough to make it another file, even with
    // equal device, inode and owner.
    const another = { ...identity, birthtimeNs: identity.birthtimeNs + 1n }
    expect(removeOwnedControlSocketPath(held, another)).toBe(false)
    expect(existsSync(socketPath)).toBe(true)
    expect(removeOwnedControlSocketPath(held, identity)).toBe(true)
    expect(existsSync(socketPath)).toBe(false)
  })
})

test('a token file is replaced as a whole and readable by its owner only', () => {
  const path = join(home, 'token')
  // 32 random bytes in hexadecimal give 64 characters.
  expect(rotateControlFileToken(path)).toMatch(/^[0-9a-f]{64}$/)
  rotateControlFileToken(path, 'second')
  expect(readFileSync(path, 'utf8')).toBe('second\n')
  expect(lstatSync(path).mode & 0o777).toBe(0o600)
  // No temporary file may remain after two rotations.
  expect(readdirSync(home)).toEqual(['token'])
})

// Texts of unequal length and values that are not text must give false and not throw.
test.each([
  ['token', 'token', true],
  ['token', 'tokens', false],
  ['token', 5, false],
])('%s and %s: same token %s', (a, b, same) => expect(safeEqualToken(a, b)).toBe(same))

// Plain `JSON.stringify` throws on a big integer.
test('big integers travel as text', () => expect(jsonLine({ seq: 12n })).toBe('{"seq":"12"}\n'))
