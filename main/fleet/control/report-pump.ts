import { messageOf } from '../../../shared/message-of.ts'
import type { Run } from '../../base/subsystem.ts'
import { CanvasesService } from '../../canvas/index.ts'
import { toldSeats } from '../../harness/index.ts'
import { WorkRepository } from '../../records/index.ts'
import { StationApiService } from '../api/types.ts'
import { StationPeerRejectedError, StationPeerSessionCapacityError } from '../session/failures.ts'
import { StationRepository } from '../../station/index.ts'
import type { StationControlServer } from './control-server.ts'

const MAX_REPORT_ROUNDS_PER_WAKE = 32
const FIRST_RETRY_MS = 100
const LONGEST_RETRY_MS = 5000
/** Agents that start or end a turn together are told of together. */
const SEATS_DELAY_MS = 200
/** A report that gets no answer ends a session whose line is dead, so that the next one is let in. */
const PROOF_OF_LIFE_MS = 60_000

export interface StationRemoteReportPump {
  /** Why the last report did not get through, for the log and the doctor. */
  readonly lastFailure: () => string | undefined
  readonly close: () => Promise<void>
}

interface Options {
  readonly run: Run<CanvasesService | StationApiService | StationRepository | WorkRepository>
  readonly control: Pick<StationControlServer, 'sessionReady' | 'subscribeSession' | 'report'>
  readonly seats?: typeof toldSeats
  readonly proofOfLifeMs?: number
}

/** Tells the Ruvoded Center what this Remote's agents do, as soon as it happens and somebody listens. */
export async function startStationRemoteReportPump({
  run,
  control,
  seats = toldSeats,
  proofOfLifeMs = PROOF_OF_LIFE_MS,
}: Options): Promise<StationRemoteReportPump> {
  const [api, station, work, canvases] = await Promise.all([
    run(StationApiService),
    run(StationRepository),
    run(WorkRepository),
    run(CanvasesService),
  ])
  let isClosed = false
  let isPending = false
  let running: Promise<void> | undefined
  let retries = 0
  let retry: NodeJS.Timeout | undefined
  let lastFailure: string | undefined
  /** What the Ruvoded Center hears of the agents here in this session. After a failure nobody knows what it has heard. */
  let toldOfSeats: string | undefined
  let lookingAtSeats: NodeJS.Timeout | undefined

  const wake = () => {
    isPending = true
    if (isClosed || running || retry) return
    running = drain().finally(() => {
      running = undefined
      if (isPending && !isClosed && !retry) wake()
    })
  }

  async function drain(): Promise<void> {
    while (isPending && !isClosed) {
      isPending = false
      try {
        // Something may have changed meanwhile, which is to be told, too.
        if (await report()) isPending = true
        lastFailure = undefined
        retries = 0
      } catch (error) {
        lastFailure = messageOf(error)
        toldOfSeats = undefined
        const isWorthARetry =
          error instanceof StationPeerSessionCapacityError ||
          (error instanceof StationPeerRejectedError && error.retryable)
        if (!isWorthARetry) console.warn('[station-report] not delivered:', lastFailure)
        else if (control.sessionReady()) retryLater()
        return
      }
    }
  }

  /** Answers whether there is more to tell. */
  async function report(): Promise<boolean> {
    const [stored, pairing] = [await run(station.configuration), await run(station.pairing)]
    // Before it shows canvases nobody here can have done anything.
    const isAtWork = stored?.configuration.role === 'remote' && (await run(station.projectionHead))
    if (!isAtWork || !pairing) return false
    const center = pairing.commandCenterInstallationId
    for (let round = 0; round < MAX_REPORT_ROUNDS_PER_WAKE; round++) {
      if (!control.sessionReady()) return false
      const request = await run(api.prepareReport(center))
      const seatsNow = seats.list()
      const text = JSON.stringify(seatsNow)
      const isNews = text !== toldOfSeats
      toldOfSeats = text
      const response = await control.report(isNews ? { ...request, seats: seatsNow } : request)
      const { peerHasMore } = await run(api.acceptReportResponse(center, request, response))
      if (!request.batch.hasMore && !peerHasMore) return false
    }
    return true
  }

  function retryLater(): void {
    isPending = true
    retry = setTimeout(
      () => {
        retry = undefined
        wake()
      },
      Math.min(FIRST_RETRY_MS * 2 ** Math.min(retries++, 16), LONGEST_RETRY_MS),
    ).unref()
  }

  const lookAtSeats = () => {
    lookingAtSeats ??= setTimeout(() => {
      lookingAtSeats = undefined
      if (control.sessionReady() && JSON.stringify(seats.list()) !== toldOfSeats) wake()
    }, SEATS_DELAY_MS).unref()
  }

  const unsubscribe = [
    work.subscribeChanges(wake),
    // With its first canvases it has something to tell: that none of their agents runs yet.
    canvases.subscribeChanges(() => toldOfSeats === undefined && control.sessionReady() && wake()),
    seats.subscribe(lookAtSeats),
    control.subscribeSession((isReady) => {
      toldOfSeats = undefined
      clearTimeout(retry)
      retry = undefined
      retries = 0
      if (isReady) wake()
    }),
  ]
  const proof = setInterval(() => control.sessionReady() && wake(), proofOfLifeMs).unref()

  return {
    lastFailure: () => lastFailure,
    close: async () => {
      isClosed = true
      clearTimeout(retry)
      clearTimeout(lookingAtSeats)
      clearInterval(proof)
      for (const stop of unsubscribe) stop()
      await running
    },
  }
}
