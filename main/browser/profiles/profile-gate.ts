/*
 * Tracks in memory whether each profile is open, and an epoch that tells admissions from before a
 * wipe from later ones. An admission takes a snapshot and asks isCurrent later on; a wipe begins a
 * block and ends it by committing or cancelling. The epoch only rises, so a ticket that has gone
 * out of date stays so. Nothing is stored: a new gate takes every valid profile as open at epoch
 * 0.
 */
import { isValidProfileId } from '../rules.ts'
import type { BrowserProfileBlock, BrowserProfileDisposition, BrowserProfileGate } from './types.ts'

interface ProfileState {
  epoch: bigint
  disposition: BrowserProfileDisposition
}

export function makeBrowserProfileGate(): BrowserProfileGate {
  const states = new Map<string, ProfileState>()
  /** The one block of each profile that is closed. */
  const blocks = new WeakMap<BrowserProfileBlock, ProfileState>()

  const stateOf = (profile: string) => {
    const known = states.get(profile)
    if (known) return known
    const state: ProfileState = { epoch: 0n, disposition: 'open' }
    states.set(profile, state)
    return state
  }
  // Frozen, so that no holder can move its ticket to another epoch.
  const ticket = (profile: string, { epoch }: ProfileState) => Object.freeze({ profile, epoch })

  // Finds the state by the identity of the block. A used block is no longer in the map, so a
  // second ending returns false and changes nothing.
  const release = (block: BrowserProfileBlock, disposition: BrowserProfileDisposition) => {
    const state = blocks.get(block)
    if (!state) return false
    blocks.delete(block)
    state.disposition = disposition
    return true
  }

  return {
    snapshot: (profile) => {
      if (!isValidProfileId(profile)) return undefined
      const state = stateOf(profile)
      return state.disposition === 'open' ? ticket(profile, state) : undefined
    },
    isCurrent: ({ profile, epoch }) => {
      if (!isValidProfileId(profile)) return false
      const state = states.get(profile)
      // Asking creates no state; without one the profile is still at the epoch where stateOf would
      // start it.
      return state ? state.disposition === 'open' && state.epoch === epoch : epoch === 0n
    },
    disposition: (profile) =>
      isValidProfileId(profile) ? (states.get(profile)?.disposition ?? 'open') : undefined,

    begin: (profile) => {
      if (!isValidProfileId(profile)) return { ok: false, code: 'invalid' }
      const state = stateOf(profile)
      if (state.disposition === 'quiescing') return { ok: false, code: 'busy' }
      if (state.disposition === 'deleted') return { ok: false, code: 'deleted' }
      // Rises at the start and not at the end: a ticket of epoch 0 no longer matches 1, whichever
      // way the block is released.
      state.epoch += 1n
      state.disposition = 'quiescing'
      const block = ticket(profile, state)
      blocks.set(block, state)
      return { ok: true, data: block }
    },
    commitDeleted: (block) => release(block, 'deleted'),
    // What was admitted before the block stays out all the same: its pages are gone.
    cancelBeforeMutation: (block) => release(block, 'open'),
    // The way back from 'deleted'. On a profile that is open it also puts earlier tickets out, and
    // during a block it is refused, since only the block's holder may end that.
    markCreated: (profile) => {
      if (!isValidProfileId(profile)) return { ok: false, code: 'invalid' }
      const state = stateOf(profile)
      if (state.disposition === 'quiescing') return { ok: false, code: 'busy' }
      state.epoch += 1n
      state.disposition = 'open'
      return { ok: true, data: ticket(profile, state) }
    },
  }
}
