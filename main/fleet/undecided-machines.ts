import { hash } from 'node:crypto'
import { PAUSED_CANVAS, PLAYING_CANVAS } from '../../shared/canvas/factory-pause.ts'
import type { PauseState } from '../../shared/ipc/records/factory.ts'
import type { InstallationId } from '../../shared/work/types.ts'
import type { Run } from '../base/subsystem.ts'
import {
  CanvasesService,
  decodeStationPortfolioBody,
  pauseStatesOf,
  runMainAuthoring,
} from '../canvas/index.ts'
import type { CanvasDocuments } from '../canvas/index.ts'
import { PausePlane } from '../kernel/index.ts'
import { StationRepository, connectedStations } from '../station/index.ts'
import type { StationFleetTargetIdentity, StationProjectionReference } from '../station/index.ts'
import { agentsAmong, lostCards, stillLost, withCards } from './lost-cards.ts'
import type { LostCards } from './lost-cards.ts'

/** Which projection a Remote shows. */
export type Shown = Pick<StationProjectionReference, 'generation' | 'contentSha256'>

export interface WaysToRemotes {
  /** What the machine shows, as the text that it got. */
  readonly canvasesOf: (hostId: string) => Promise<string>
  /** Has it brought up to date anew. */
  readonly wake: (hostId: string) => void
}

type PauseStates = ReadonlyMap<string, PauseState>

/** What a machine gets until the operator has decided. */
interface Kept {
  readonly documents: CanvasDocuments
  readonly pauseOf: (canvasName: string) => PauseState
  /** Takes the hash of what it gets. */
  readonly given: Set<string>
}

interface Undecided {
  /** What it showed when it was looked at, and got since. With anything else another Ruvoded Center has changed it. */
  readonly given: Set<string>
  /** Nothing as long as the machine does not tell what it shows. */
  lost?: LostCards
  /** It has not told just now. */
  isAsked?: boolean
  /** Its cards are on their way back. */
  isComingBack?: boolean
  readonly play: Map<string, PauseState>
  /** How the canvases stood here when that was last looked at. */
  readonly seen: Map<string, PauseState>
}

interface AtStart {
  readonly documents: CanvasDocuments
  readonly play: PauseStates
  /** What was sent before cannot be told from what was lost: the database could not be written. */
  readonly isDoubtful: boolean
}

/** So long a machine that did not tell what it shows is not asked again. */
const ASK_AGAIN_MS = 30_000

/**
 * Machines that show canvases from before a backup was restored here. To them a card that is missing would mean a deleted
 * one: they would end its program and cancel its tasks. So they keep it until the operator has decided. Nothing of this is
 * stored: a machine that was told nothing else shows it again after every restart.
 */
export class UndecidedMachines {
  readonly #run: Run<CanvasesService | PausePlane | StationRepository>
  readonly #remotes: WaysToRemotes
  readonly #undecided = new Map<InstallationId, Undecided>()
  /** What may be replaced on them, although this Ruvoded Center does not know it. */
  readonly #settled = new Map<InstallationId, ReadonlySet<string>>()
  /** What is gone since then was deleted by the operator, and not lost. */
  readonly #atStart: Promise<AtStart>

  constructor(run: Run<CanvasesService | PausePlane | StationRepository>, remotes: WaysToRemotes) {
    this.#run = run
    this.#remotes = remotes
    this.#atStart = Promise.all([this.#documents(), this.#playNow(), this.#doubtDamaged()]).then(
      ([documents, play, isDoubtful]) => ({ documents, play, isDoubtful }),
      () => ({ documents: new Map(), play: new Map(), isDoubtful: false }),
    )
  }

  /** Nothing for a machine that may have the canvases as they are. */
  async keptOn(
    { hostId, stationInstallationId: machine }: StationFleetTargetIdentity,
    shown: Shown,
  ): Promise<Kept | 'as they are' | undefined> {
    const isSettled = () => this.#settled.get(machine)?.has(shown.contentSha256) === true
    if (isSettled()) return undefined
    const known = this.#undecided.get(machine)
    const isKnown = async () =>
      (this.#settled.has(machine) || !(await this.#atStart).isDoubtful) &&
      this.#run((await this.#run(StationRepository)).knowsProjection(shown))
    if (!known && (await isKnown())) return undefined
    const undecided = await this.#look(hostId, shown, known)
    const documents = await this.#documents()
    // He may have decided meanwhile.
    if (isSettled()) return undefined
    this.#undecided.set(machine, undecided)
    // What was drawn again is a card like any other.
    undecided.lost &&= stillLost(undecided.lost, documents, hostId)
    if (undecided.lost?.size === 0 && !undecided.isComingBack) {
      this.#settle(hostId, machine)
      return undefined
    }
    connectedStations.setUndecided(hostId, { agents: undecided.lost && agentsAmong(undecided.lost) })
    if (!undecided.lost) return 'as they are'
    const pause = await this.#run(PausePlane)
    const { lost } = undecided
    const names = new Set([...documents.keys(), ...lost.keys()])
    return {
      documents: new Map(Array.from(names, (name) => [name, withCards(documents.get(name), name, lost)])),
      pauseOf: (name) => follow(undecided, name, pause.stateFor(name)),
      given: undecided.given,
    }
  }

  /** Whether work for the machine has to wait: nobody knows what it would refuse. */
  isUnread(machine: InstallationId): boolean {
    const undecided = this.#undecided.get(machine)
    return undecided !== undefined && !undecided.lost
  }

  /** Gives the agents of a machine their cards again, as they were. Fails when it has not told what they are. */
  async bringBack({ hostId, stationInstallationId: machine }: StationFleetTargetIdentity): Promise<void> {
    const undecided = this.#undecided.get(machine)
    if (!undecided) return
    const { lost } = undecided
    if (!lost) throw new Error('The machine does not tell what they are. Update Orlend there first.')
    undecided.isComingBack = true
    try {
      const documents = await this.#documents()
      for (const name of new Set([...documents.keys(), ...lost.keys()])) {
        const doc = documents.get(name)
        if (withCards(doc, name, lost) !== doc) await this.#putBack(undecided, name, lost, doc !== undefined)
      }
      this.#settle(hostId, machine)
    } finally {
      undecided.isComingBack = false
    }
  }

  /** With them comes what was paused of them. The canvas plays again, if it did and nobody has paused it since. */
  async #putBack(undecided: Undecided, name: string, lost: LostCards, isHere: boolean): Promise<void> {
    const [canvases, pause] = [await this.#run(CanvasesService), await this.#run(PausePlane)]
    const { playing, pausedNodes, pausedRegions } = follow(undecided, name, pause.stateFor(name))
    const write = isHere
      ? canvases.mutate(name, (doc) => withCards(doc, name, lost))
      : canvases.write(name, withCards(undefined, name, lost))
    await runMainAuthoring('fleet.lost-cards', () => this.#run(write))
    for (const { id, type } of lost.get(name)?.nodes ?? []) {
      const kind = type === 'group' ? 'region' : 'node'
      const isPaused = (kind === 'region' ? pausedRegions : pausedNodes).includes(id)
      if (isPaused) await this.#run(pause.setScopePaused(name, { kind, id }, true))
    }
    if (playing && !pause.stateFor(name).playing) await this.#run(pause.setPlaying(name, true))
  }

  /** The machine may have the canvases as they are, by which everything ends there that has no card. */
  letGo({ hostId, stationInstallationId: machine }: StationFleetTargetIdentity): void {
    if (this.#undecided.has(machine)) this.#settle(hostId, machine)
  }

  #settle(hostId: string, machine: InstallationId): void {
    this.#settled.set(machine, this.#undecided.get(machine)?.given ?? new Set())
    this.#undecided.delete(machine)
    connectedStations.setUndecided(hostId, undefined)
  }

  async #look(hostId: string, shown: Shown, known: Undecided | undefined): Promise<Undecided> {
    if (known?.isAsked || known?.isComingBack) return known
    if (known?.lost && known.given.has(shown.contentSha256)) return known
    const given = new Set([shown.contentSha256])
    const atStart = await this.#atStart
    const seen = new Map(atStart.play)
    try {
      const text = await this.#remotes.canvasesOf(hostId)
      if (hash('sha256', text) !== shown.contentSha256) throw new Error('it shows other canvases by now')
      const { documents, paused } = decodeStationPortfolioBody(text)
      const states = paused && pauseStatesOf(paused)
      const play = new Map(
        Array.from(documents.keys(), (name) => [name, states?.get(name) ?? PLAYING_CANVAS]),
      )
      return { given, lost: lostCards(documents, atStart.documents, hostId), play, seen }
    } catch (error) {
      console.warn(`[station-fleet] what ${hostId} shows is unknown:`, error)
      const untold: Undecided = { given, isAsked: true, play: new Map(), seen }
      const askAgain = () => {
        untold.isAsked = false
        this.#remotes.wake(hostId)
      }
      setTimeout(askAgain, ASK_AGAIN_MS).unref()
      return untold
    }
  }

  async #documents(): Promise<CanvasDocuments> {
    const canvases = await this.#run(CanvasesService)
    return (await this.#run(canvases.authoritySnapshot)).documents
  }

  /** A canvas that cannot be read shows how it was before, and may be that for good soon. */
  async #doubtDamaged(): Promise<boolean> {
    const [canvases, station] = [await this.#run(CanvasesService), await this.#run(StationRepository)]
    if (!(await this.#run(canvases.list)).some(({ damaged }) => damaged)) return false
    return this.#run(station.disownProjections).then(
      () => false,
      (error: unknown) => {
        console.warn('[station-fleet] what was sent before the damage could not be marked:', error)
        return true
      },
    )
  }

  async #playNow(): Promise<PauseStates> {
    const [canvases, pause] = [await this.#run(CanvasesService), await this.#run(PausePlane)]
    return new Map((await this.#run(canvases.list)).map(({ name }) => [name, pause.stateFor(name)]))
  }
}

/** What he plays or pauses here does so there, too. A canvas that was never played here goes on there as it is. */
function follow({ play, seen }: Undecided, canvasName: string, now: PauseState): PauseState {
  const [before, there] = [seen.get(canvasName) ?? PAUSED_CANVAS, play.get(canvasName)]
  if (!there) return now
  const merged = (which: 'pausedNodes' | 'pausedRegions') => [
    ...there[which].filter((id) => now[which].includes(id) || !before[which].includes(id)),
    ...now[which].filter((id) => !there[which].includes(id)),
  ]
  const state = {
    ...there,
    playing: now.everPlayed ? now.playing : there.playing,
    pausedNodes: merged('pausedNodes'),
    pausedRegions: merged('pausedRegions'),
  }
  seen.set(canvasName, now)
  play.set(canvasName, state)
  return state
}
