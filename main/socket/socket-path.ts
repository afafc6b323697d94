/*
 * Prepares the private directory, tells socket files apart by identity, and clears away a socket
 * that nobody listens on. Functions that take a lease get the path from it, and so throw once it
 * is lost. Stale cleanup probes twice, compares identities, moves the file into a private
 * directory and deletes it there. A probe answers `ambiguous` when it cannot be sure, and cleanup
 * then leaves the file in place.
 */
import {
  closeSync,
  constants,
  fchmodSync,
  fstatSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  renameSync,
  rmdirSync,
  unlinkSync,
} from 'node:fs'
import type { BigIntStats } from 'node:fs'
import { createConnection } from 'node:net'
import { basename, dirname, join } from 'node:path'
import { requireListenerLease } from './listener-lease.ts'
import type { ControlListenerLease } from './listener-lease.ts'
import { CONTROL_DIRECTORY_MODE } from './modes.ts'

/** Tells the socket file that we created from one that another instance put in its place. */
export interface SocketPathIdentity {
  readonly dev: bigint
  readonly ino: bigint
  /**
   * An inode number can be reused after a file is deleted, so the birth time tells a new file from
   * the old one. Big integers keep the nanoseconds exact.
   */
  readonly birthtimeNs: bigint
  readonly uid: bigint
}

export const CONTROL_SOCKET_DISCOVERY_TIMEOUT_MS = 5000
export const CONTROL_SOCKET_CONFIRM_TIMEOUT_MS = 100

export function prepareControlDirectory(path: string): void {
  mkdirSync(path, { recursive: true, mode: CONTROL_DIRECTORY_MODE })
  // `mkdirSync` accepts an existing link to a directory; `O_NOFOLLOW` makes this open fail on one.
  // Later checks use the descriptor, so they concern the directory that was opened, whatever
  // happens to the name.
  const directory = openSync(path, constants.O_RDONLY | constants.O_DIRECTORY | constants.O_NOFOLLOW)
  try {
    if (!fstatSync(directory).isDirectory()) throw new Error('control root is not a directory')
    // Needed for a directory that existed before, whose mode `mkdirSync` leaves unchanged, and
    // because of the umask.
    fchmodSync(directory, CONTROL_DIRECTORY_MODE)
    if ((fstatSync(directory).mode & 0o777) !== CONTROL_DIRECTORY_MODE) {
      throw new Error('control directory permissions could not be hardened')
    }
  } finally {
    closeSync(directory)
  }
}

export function captureControlSocketPathIdentity(lease: ControlListenerLease): SocketPathIdentity {
  const stat = statOf(requireListenerLease(lease))
  if (!stat?.isSocket()) throw new Error('control listener path is not an owned Unix socket')
  return identityOf(stat)
}

export function controlSocketPathOwnedByLease(
  lease: ControlListenerLease,
  expected: SocketPathIdentity,
): boolean {
  return socketPathHasIdentity(requireListenerLease(lease), expected)
}

/** The same test without a lease, for a server that has lost its own. */
export function socketPathHasIdentity(path: string, expected: SocketPathIdentity): boolean {
  const stat = statOf(path)
  return !!stat?.isSocket() && sameInode(stat, expected) && stat.birthtimeNs === expected.birthtimeNs
}

export function removeOwnedControlSocketPath(
  lease: ControlListenerLease,
  expected: SocketPathIdentity,
): boolean {
  // False means that the path is empty or holds another file, and nothing was deleted. A lost
  // lease throws instead.
  if (!controlSocketPathOwnedByLease(lease, expected)) return false
  unlinkSync(requireListenerLease(lease))
  return true
}

/** Clears away the socket of a dead instance. Moved aside first, so that no live socket is ever deleted. */
export async function removeObservedSocket(
  lease: ControlListenerLease,
  beforeMove?: () => void | Promise<void>,
): Promise<void> {
  const path = requireListenerLease(lease)
  const found = statOf(path)
  if (!found) return
  if (!found.isSocket()) throw new Error('refusing to replace non-socket control path')
  // Remembered before the probes, so that a file that appears while they run is not taken for the
  // one they tested.
  const observed = identityOf(found)

  const first = await probeControlSocketLiveness(path, CONTROL_SOCKET_DISCOVERY_TIMEOUT_MS)
  if (first === 'active') throw new Error('refusing to replace control socket with a live listener')
  if (first === 'ambiguous') {
    throw new Error('control socket liveness is ambiguous; refusing stale cleanup')
  }
  // The second, shorter probe catches a listener that started after the first one.
  const second = await probeControlSocketLiveness(path, CONTROL_SOCKET_CONFIRM_TIMEOUT_MS)
  if (second === 'active') throw new Error('control socket became live before quarantine')
  if (second === 'ambiguous') throw new Error('control socket liveness became ambiguous before quarantine')
  // The probes gave other code time to run, so the lease may have been released meanwhile. The
  // same holds after the hook below.
  requireListenerLease(lease)

  // The directory lies beside the socket, so the move stays a rename within one file system.
  const quarantine = mkdtempSync(join(dirname(path), '.orlend-stale-'))
  const directory = lstatSync(quarantine)
  if (!directory.isDirectory() || (directory.mode & 0o777) !== CONTROL_DIRECTORY_MODE) {
    throw new Error('stale socket quarantine is not owner-only')
  }
  await beforeMove?.()
  requireListenerLease(lease)
  if (!socketPathHasIdentity(path, observed)) throw new Error('control socket changed before quarantine')

  const moved = join(quarantine, basename(path))
  renameSync(path, moved)
  requireListenerLease(lease)
  // Between the check and the rename the path could still change, so the moved file is examined
  // again. If it is not the observed one, it stays in quarantine and is not deleted.
  const caught = statOf(moved)
  if (!caught?.isSocket() || !sameInode(caught, observed)) {
    throw new Error('control socket changed during quarantine')
  }
  unlinkSync(moved)
  rmdirSync(quarantine)
}

export type SocketLiveness = 'active' | 'inactive' | 'ambiguous'

export function probeControlSocketLiveness(path: string, timeoutMs: number): Promise<SocketLiveness> {
  return new Promise<SocketLiveness>((resolve) => {
    const socket = createConnection(path)
    const settle = (liveness: SocketLiveness) => {
      // `timer` is declared further down, which works because `settle` runs from later events.
      clearTimeout(timer)
      socket.destroy()
      resolve(liveness)
    }
    // A busy process may have the answer already and not have heard it yet.
    const timer = setTimeout(() => setImmediate(settle, 'ambiguous'), timeoutMs)
    socket.once('connect', () => settle('active'))
    // A refused connection means that no one listens, and a missing file that nothing is there;
    // other errors prove neither. The handler stays attached, so a late error cannot go unhandled,
    // and a second `settle` changes nothing.
    socket.on('error', (error: NodeJS.ErrnoException) =>
      settle(error.code === 'ECONNREFUSED' || error.code === 'ENOENT' ? 'inactive' : 'ambiguous'),
    )
  }).catch(() => 'ambiguous')
}

function statOf(path: string): BigIntStats | undefined {
  return lstatSync(path, { bigint: true, throwIfNoEntry: false })
}

function identityOf({ dev, ino, birthtimeNs, uid }: BigIntStats): SocketPathIdentity {
  return Object.freeze({ dev, ino, birthtimeNs, uid })
}

/**
 * Leaves out the birth time, which `socketPathHasIdentity` adds for its stricter test.
 */
function sameInode(stat: BigIntStats, expected: SocketPathIdentity): boolean {
  return stat.dev === expected.dev && stat.ino === expected.ino && stat.uid === expected.uid
}
