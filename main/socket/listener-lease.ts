import { realpathSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { acquireLinuxAbstractLease } from './abstract-name-holder.ts'
import { acquireDarwinFileLease } from './lock-file-holder.ts'
import type { SpawnLockChild } from './lock-file-holder.ts'

declare const leaseBrand: unique symbol

/** The right to listen on one socket path. The operating system takes it back when the process dies. */
export interface ControlListenerLease {
  readonly [leaseBrand]: true
}

export interface LeaseHolder {
  readonly held: () => boolean
  readonly release: () => Promise<void>
}

interface ListenerLeaseState {
  readonly socketPath: string
  readonly holder: LeaseHolder
  released: boolean
  releaseFlight?: Promise<void>
}

export interface LeaseOptions {
  /** macOS holds the lease through a child process; Linux needs none. */
  readonly spawnChild?: SpawnLockChild
}

const leases = new WeakMap<ControlListenerLease, ListenerLeaseState>()

export async function acquireControlListenerLease(
  socketPath: string,
  options: LeaseOptions = {},
): Promise<ControlListenerLease> {
  const leaseKey = join(realpathSync(dirname(socketPath)), basename(socketPath))
  let holder: LeaseHolder
  try {
    holder = await holderFor(leaseKey, options)
  } catch (cause) {
    throw new Error('control listener lease unavailable: live listener or startup in progress', { cause })
  }
  const lease = Object.freeze({}) as ControlListenerLease
  leases.set(lease, { socketPath, holder, released: false })
  return lease
}

function holderFor(leaseKey: string, { spawnChild }: LeaseOptions): Promise<LeaseHolder> {
  if (process.platform === 'linux') return acquireLinuxAbstractLease(leaseKey)
  if (process.platform === 'darwin' && spawnChild) return acquireDarwinFileLease(leaseKey, spawnChild)
  throw new Error(`control listener leases unsupported on ${process.platform}`)
}

export function releaseControlListenerLease(lease: ControlListenerLease): Promise<void> {
  const state = leases.get(lease)
  if (!state) return Promise.reject(new Error('invalid control listener lease'))
  if (state.released) return Promise.resolve()
  state.releaseFlight ??= state.holder.release().then(
    () => {
      state.released = true
    },
    (error: unknown) => {
      delete state.releaseFlight
      throw error
    },
  )
  return state.releaseFlight
}

export function controlListenerLeaseHeld(lease: ControlListenerLease): boolean {
  const state = leases.get(lease)
  return state !== undefined && !state.released && state.holder.held()
}

/** The socket path of a lease that is still held; anything else throws. */
export function requireListenerLease(lease: ControlListenerLease): string {
  const state = leases.get(lease)
  if (!state) throw new Error('invalid control listener lease')
  if (state.released || !state.holder.held()) throw new Error('control listener lease is not held')
  return state.socketPath
}
