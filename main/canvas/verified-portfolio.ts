import { deepFreeze } from '../../shared/canvas/deep-freeze.ts'
import type { StateReader } from '../state/index.ts'
import {
  readCommandCenterTopology,
  readLocalStationRole,
  readStationProjection,
  selectProjectionHead,
} from './active-portfolio.ts'
import type { ActivePortfolio } from './active-portfolio.ts'
import { actorRefsFromSeats, compileActorSeatRegistry } from './actor-seats.ts'
import type { CanvasDocuments, Topology } from './actor-seats.ts'
import { damagedIn, readStoredAuthority, selectHead } from './generations.ts'
import type { CanvasAuthority, HeadRow, StoredCanvases } from './generations.ts'

/**
 * Reads the canvases of this installation, and checks them again only when they may have changed: when the
 * head names another generation, or when another connection has written to the database.
 */
export class VerifiedPortfolio {
  readonly #mend: () => void
  #dataVersion: unknown
  #authority: CanvasAuthority | undefined
  /** As it was before another connection wrote to the database. */
  #remembered: CanvasAuthority | undefined
  #projection: ActivePortfolio | undefined
  #seated:
    | { readonly authority: CanvasAuthority; readonly hosts: string; readonly portfolio: ActivePortfolio }
    | undefined
  readonly #reported = new Set<string>()

  /** `mend` stores the canvases anew: another program has damaged them, and this one still knows how they were. */
  constructor(mend: () => void) {
    this.#mend = mend
  }

  readActivePortfolio(db: StateReader): ActivePortfolio {
    return readLocalStationRole(db) === 'remote'
      ? this.#readStationProjection(db)
      : this.#readCommandCenterPortfolio(db)
  }

  readAuthority(db: StateReader): CanvasAuthority {
    this.#forgetWhenWrittenElsewhere(db)
    const head = selectHead(db)
    if (isOf(head, this.#authority)) return this.#authority
    const remembered = isOf(head, this.#remembered) ? this.#remembered : undefined
    this.#remembered = undefined
    return (this.#authority = remembered ? this.#newest(db, remembered) : this.#readStored(db))
  }

  /** What is stored, unless it has lost something of what it was. */
  #newest(db: StateReader, remembered: CanvasAuthority): CanvasAuthority {
    try {
      const stored = readStoredAuthority(db)
      const isWhole = damagedIn(stored.documents).length <= damagedIn(remembered.documents).length
      if (isWhole && !stored.isCompleted) return stored
    } catch {
      // The canvas cannot be read at all.
    }
    console.warn('[canvases] another program has damaged stored canvases; they are stored anew')
    this.#mend()
    return { ...remembered, isCompleted: true }
  }

  #readStored(db: StateReader): CanvasAuthority {
    const stored = readStoredAuthority(db)
    if (stored.isCompleted) {
      this.#report('[canvases] missing canvases were taken from the generation before', stored.generation)
    }
    for (const [name, { reason }] of damagedIn(stored.documents)) {
      this.#report(`[canvases] canvas "${name}" is damaged, and waits to be restored:`, reason)
    }
    return stored
  }

  /** For whoever has changed stored canvases past their generations. */
  forget(): void {
    this.#authority = undefined
  }

  /** Spares the next read the check of what this process has just written. Call it after the commit. */
  committed(authority: CanvasAuthority): void {
    this.#authority = authority
  }

  #readCommandCenterPortfolio(db: StateReader): ActivePortfolio {
    const authority = this.readAuthority(db)
    const topology = readCommandCenterTopology(db)
    const hosts = JSON.stringify([...topology])
    if (this.#seated?.authority !== authority || this.#seated.hosts !== hosts) {
      const actorRefs = this.#actorRefs(authority.documents, topology)
      this.#seated = { authority, hosts, portfolio: { ...authority, actorRefs } }
    }
    return this.#seated.portfolio
  }

  /** An agent that cannot be seated must not keep the operator from the canvas that would mend it. */
  #actorRefs(stored: StoredCanvases, topology: Topology) {
    const documents: CanvasDocuments = new Map([...stored].map(([name, { doc }]) => [name, doc]))
    const registry = compileActorSeatRegistry(documents, topology, ({ message }) =>
      this.#report('[canvases] agent left without a seat:', message),
    )
    return deepFreeze(actorRefsFromSeats(registry))
  }

  #report(trouble: string, message: string): void {
    if (this.#reported.has(message)) return
    this.#reported.add(message)
    console.warn(trouble, message)
  }

  #readStationProjection(db: StateReader): ActivePortfolio {
    this.#forgetWhenWrittenElsewhere(db)
    const head = selectProjectionHead(db)
    const known = this.#projection
    const same = head && known?.generation === head.generation && known.intentSha256 === head.contentSha256
    return same ? known : (this.#projection = readStationProjection(db))
  }

  #forgetWhenWrittenElsewhere(db: StateReader): void {
    const dataVersion = db.get<{ data_version: number }>('PRAGMA data_version')?.data_version
    if (dataVersion === this.#dataVersion) return
    this.#dataVersion = dataVersion
    this.#remembered = this.#authority
    this.#authority = undefined
    this.#projection = undefined
  }
}

const isOf = (head: HeadRow | undefined, known: CanvasAuthority | undefined): known is CanvasAuthority =>
  known?.hasHead === (head !== undefined) &&
  known.generation === (head?.generation ?? '0') &&
  known.createdAt === head?.createdAt &&
  known.intentSha256 === head?.intentSha256
