import { cardTitle } from '../../shared/canvas/node-title.ts'
import { findNode } from '../../shared/canvas/work-target.ts'
import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { oneLine } from '../../shared/one-line.ts'
import { taskBrief } from '../../shared/work/item-text.ts'
import type { InstallationId } from '../../shared/work/types.ts'
import type { Run } from '../base/subsystem.ts'
import { CanvasesService } from '../canvas/index.ts'
import { endOf, WorkRepository } from '../records/index.ts'
import type { StationFleetTarget } from '../station/index.ts'

type Services = CanvasesService | WorkRepository

/** An agent may finish a task in the moment in which it is canceled, and begin another one. */
const MOST_ATTEMPTS = 5

/** What becomes of a machine that is removed, as a question to the operator. */
export async function questionOfRemoval(
  run: Run<Services>,
  host: RemoteHost,
  target: StationFleetTarget | undefined,
  isConnected: boolean,
): Promise<string> {
  const ask = `Remove “${host.label}”?`
  if (target === undefined) return ask
  const work = await workOf(run, target.stationInstallationId)
  if (isConnected) {
    const canceled = work && ` Open there, and canceled then: ${work}.`
    return `${ask}\nIts agents stop taking work.${canceled}`
  }
  const left = leftBehind(work)
  return `${ask}\nIt cannot be reached now, so it is not told: its agents go on there, and nobody sees it. To stop them, remove it once it answers again.${left}`
}

const leftBehind = (work: string): string =>
  work && ` Open there when it was last heard of: ${work}. You can settle that once it is removed.`

/** What becomes of a rented machine that does not run. `unknown` is what its provider says when he does not know it. */
export function questionOfRentedRemoval(name: string, work: string, unknown?: string): string {
  const ask = `Remove “${name}”?`
  const left = leftBehind(work)
  return unknown === undefined
    ? `${ask}\nIt stays rented, and can be resumed under “Box”.${left}`
    : `${ask}\nBox cannot say how it is: ${unknown.replace(/[.\s]+$/, '')}. If it was not deleted there, it goes on costing money, and you have to end it there.${left}`
}

/** What is lost with the installation that a machine had before, as a question to the operator. */
export async function questionOfRenewal(
  run: Run<Services>,
  host: RemoteHost,
  gone: InstallationId,
): Promise<string> {
  const work = await workOf(run, gone)
  const left = work
    ? `What was open there is canceled: ${work}.`
    : 'Nothing was open there, as far as it had told.'
  return `“${host.label}” was set up anew: the installation that worked for this Ruvoded Center is gone from it. Take the machine up again?\nIts cards stay, and their agents start afresh. ${left} What was done there and not reported yet is lost.`
}

/** "Scout on “Paint the door”, Coder asking “Which colour?”, nobody yet on “Dig”" */
export async function workOf(run: Run<Services>, installation: InstallationId): Promise<string> {
  const [canvases, repository] = [await run(CanvasesService), await run(WorkRepository)]
  const items = await run(repository.openItemsOf(installation))
  if (items.length === 0) return ''
  const actors = await run(canvases.activeActorRefs)
  const documents = new Map(
    (await run(canvases.liveDocuments)).map(({ canvasName, doc }) => [canvasName, doc]),
  )
  const told = await Promise.all(
    items.map(async ({ lane, sink, itemId, seatId }) => {
      const actor = actors.find((one) => one.seatId === seatId)
      const doc = actor && documents.get(actor.canvasName)
      const node = doc && findNode(doc, actor.nodeId)
      const { tasks, requests } = await run(repository.readSnapshot(sink.canvasName, sink.nodeId))
      const item = (lane === 'task' ? tasks : requests).items.find(({ id }) => id === itemId)
      const who = node ? cardTitle(node) : seatId === null ? 'nobody yet' : 'an agent'
      return `${who} ${lane === 'task' ? 'on' : 'asking'} “${item ? oneLine(taskBrief(item)) : itemId}”`
    }),
  )
  const shown = told.slice(0, 5)
  return [...shown, ...(told.length > shown.length ? [`${told.length - shown.length} more`] : [])].join(', ')
}

/** Cancels what is open on the machine, until the machine has confirmed that. */
export async function endWorkOf(
  run: Run<Services>,
  installation: InstallationId,
  synchronize: () => Promise<void>,
): Promise<void> {
  const repository = await run(WorkRepository)
  for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
    await synchronize()
    const items = await run(repository.openItemsOf(installation))
    if (items.length === 0) return
    for (const { lane, sink, itemId } of items) {
      const action = endOf(lane, itemId, 'The machine of the agent who asked was removed.')
      const item = { kind: lane, itemId, sink }
      await run(repository.enqueueRemoteCommand({ sink, item, action, targetInstallationId: installation }))
    }
  }
  throw new Error('its agents go on taking work')
}
