/*
 * Turns the pause state of single canvases into one compact record for a whole portfolio, and back
 * again. One direction flattens the states into three sorted lists, the other regroups these lists
 * by canvas name. Sorting by code units makes equal states give equal lists, so a decoder can
 * rebuild the record and compare it with what it received.
 */
import { PLAYING_CANVAS } from '../../shared/canvas/factory-pause.ts'
import { byCodeUnits } from '../../shared/canvas/text-order.ts'
import type { PauseState } from '../../shared/ipc/records/factory.ts'
import { list, record, text } from '../../shared/work/strict-decoder.ts'

type PauseStates = ReadonlyMap<string, PauseState>

interface Place {
  readonly canvasName: string
  readonly nodeId: string
}

/** What does not play on the Ruvoded Center. */
export interface PortfolioPause {
  readonly canvases: readonly string[]
  readonly nodes: readonly Place[]
  readonly regions: readonly Place[]
}

const place = record<Place>({ canvasName: text, nodeId: text })
export const portfolioPause = record<PortfolioPause>({
  canvases: list(text),
  nodes: list(place),
  regions: list(place),
})

/** Nothing when everything plays. */
export function pauseOfPortfolio(
  canvasNames: Iterable<string>,
  pauseOf: (canvasName: string) => PauseState,
): PortfolioPause | undefined {
  const states = Array.from(canvasNames)
    .toSorted(byCodeUnits)
    .map((canvasName) => ({ canvasName, ...pauseOf(canvasName) }))
  // `which` picks one of the two id lists by a computed key. Places come out by canvas first, then
  // by node id, and `toSorted` leaves the list of the state as it was.
  const places = (which: 'pausedNodes' | 'pausedRegions') =>
    states.flatMap(({ canvasName, [which]: ids }) =>
      ids.toSorted(byCodeUnits).map((nodeId) => ({ canvasName, nodeId })),
    )
  const canvases = states.filter(({ playing }) => !playing).map(({ canvasName }) => canvasName)
  const [nodes, regions] = [places('pausedNodes'), places('pausedRegions')]
  return canvases.length + nodes.length + regions.length > 0 ? { canvases, nodes, regions } : undefined
}

/** How the canvases stand of which anything is paused. All others play. */
export function pauseStatesOf({ canvases, nodes, regions }: PortfolioPause): PauseStates {
  // A canvas that plays itself still needs an entry when a node or region in it is paused.
  const names = new Set([...canvases, ...[...nodes, ...regions].map(({ canvasName }) => canvasName)])
  const idsIn = (places: readonly Place[], name: string) =>
    places.filter(({ canvasName }) => canvasName === name).map(({ nodeId }) => nodeId)
  return new Map(
    Array.from(names, (name) => [
      name,
      {
        ...PLAYING_CANVAS,
        playing: !canvases.includes(name),
        pausedNodes: idsIn(nodes, name),
        pausedRegions: idsIn(regions, name),
      },
    ]),
  )
}
