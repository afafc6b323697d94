import { isDeepStrictEqual } from 'node:util'
import { Effect } from 'effect'
import type { InstallationId } from '../../shared/work/types.ts'
import { Subscribers } from '../base/subscribers.ts'
import { StationLivePeerUnavailable } from './live-peers.ts'
import type { LivePeers, StationLivePeer } from './live-peers.ts'

/** What the registry needs of a conversation with another station. */
interface Session {
  readonly isOpen: boolean
  /** The conversation does not end while the action runs. */
  readonly withOpen: <T>(action: () => Promise<T>) => Promise<T>
}

interface Entry {
  readonly witness: StationLivePeer
  readonly session: Session
}

/** Works with cards that are missing here since a backup was restored. */
export interface UndecidedPeer {
  /** Those without a card. Nothing when it does not tell. */
  readonly agents?: number
}

/** Which Remotes are connected and up to date now: at most one session for each host. */
export class LivePeerRegistry implements LivePeers {
  readonly #entries = new Map<string, Entry>()
  #unusable: ReadonlySet<string> = new Set()
  readonly #undecided = new Map<string, UndecidedPeer>()
  readonly #playing = new Map<InstallationId, ReadonlySet<string>>()
  readonly #subscribers = new Subscribers<void>('[station-fleet] connection listener failed:')

  /** Answers how to take the Remote out again. */
  activate(hostId: string, installationId: InstallationId, session: Session): () => void {
    const entry = { witness: { hostId, installationId }, session }
    this.#entries.set(hostId, entry)
    this.#subscribers.tell()
    return () => {
      if (this.#entries.get(hostId) === entry) this.#entries.delete(hostId)
    }
  }

  /** The Remote is offered no more work, though its session goes on. */
  retire(hostId: string): void {
    this.#entries.delete(hostId)
  }

  /** Called whenever a Remote can be worked with again, or another decision is asked for. */
  onActivated(listener: () => void): void {
    this.#subscribers.add(listener)
  }

  /** These answer, and cannot be used until the operator has done something for them. */
  setUnusable(hostIds: ReadonlySet<string>): void {
    this.#unusable = hostIds
  }

  isUnusable(hostId: string): boolean {
    return this.#unusable.has(hostId)
  }

  /** The operator has to say what becomes of its agents, or has done so. */
  setUndecided(hostId: string, peer: UndecidedPeer | undefined): void {
    if (isDeepStrictEqual(peer, this.#undecided.get(hostId))) return
    if (peer) this.#undecided.set(hostId, peer)
    else this.#undecided.delete(hostId)
    this.#subscribers.tell()
  }

  undecided(): ReadonlyMap<string, UndecidedPeer> {
    return this.#undecided
  }

  /** The canvases that play there, as the Remote has confirmed. */
  setPlaying(installationId: InstallationId, canvases: ReadonlySet<string>): void {
    if (isDeepStrictEqual(canvases, this.#playing.get(installationId))) return
    this.#playing.set(installationId, canvases)
    this.#subscribers.tell()
  }

  /** Also of one that is away: it goes on with what it knows. */
  plays(installationId: InstallationId, canvasName: string): boolean {
    return this.#playing.get(installationId)?.has(canvasName) === true
  }

  isLive(hostId: string, installationId: InstallationId): boolean {
    const entry = this.#entries.get(hostId)
    return entry?.witness.installationId === installationId && entry.session.isOpen
  }

  readonly require: LivePeers['require'] = (hostId, installationId) =>
    Effect.suspend(() => {
      const entry = this.#entries.get(hostId)
      if (entry === undefined) {
        return unavailable({ hostId, installationId }, 'Remote Station does not have a live session')
      }
      if (entry.witness.installationId !== installationId) {
        return unavailable(entry.witness, 'Live Station identity does not match the claim target')
      }
      return entry.session.isOpen
        ? Effect.succeed(entry.witness)
        : unavailable(entry.witness, 'Remote Station session is no longer open')
    })

  readonly withSession: LivePeers['withSession'] = (witness, operation) =>
    Effect.suspend(() => {
      const entry = this.#entries.get(witness.hostId)
      if (entry?.witness !== witness) {
        return unavailable(witness, 'Live Station witness is no longer current')
      }
      const closed = () =>
        new StationLivePeerUnavailable({
          ...witness,
          message: 'Remote Station session closed before the guarded operation',
        })
      const held = Effect.tryPromise({ try: () => holdOpen(entry.session), catch: closed })
      return Effect.acquireUseRelease(
        held,
        () => operation,
        (release) => Effect.sync(release),
      )
    })
}

/** Answers once the session cannot end any more, with the way to let go of it. */
function holdOpen(session: Session): Promise<() => void> {
  const held = Promise.withResolvers<() => void>()
  const released = Promise.withResolvers<void>()
  session
    .withOpen(() => {
      held.resolve(released.resolve)
      return released.promise
    })
    .catch(held.reject)
  return held.promise
}

const unavailable = ({ hostId, installationId }: StationLivePeer, message: string) =>
  Effect.fail(new StationLivePeerUnavailable({ hostId, installationId, message }))

/** Of this process. */
export const connectedStations = new LivePeerRegistry()
