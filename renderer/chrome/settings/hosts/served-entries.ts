/*
 * Sorts what a machine serves into three groups, and puts a chosen address on the open canvas as a
 * page node. The sorting is a pure filter over the catalog. Placing reads the shared state once,
 * finds a spot beside the selection, asks for the defaults that hold at that spot, and only then
 * adds the node.
 */
import type { CanvasDoc } from '../../../../shared/canvas/types.ts'
import type { HerdrServeCatalog, HerdrServeEntry } from '../../../../shared/ipc/records/herdr.ts'
import { addNode } from '../../../app/document/document.ts'
import { makePageNode, resolveAuthoredPageHost } from '../../../app/document/factories.ts'
import type { Point } from '../../../app/document/placement.ts'
import { resolvePageSpawnDefaults } from '../../../../shared/canvas/region-defaults.ts'
import { state$ } from '../../../app/state.ts'

export interface ServedEntries {
  readonly services: readonly HerdrServeEntry[]
  readonly roots: readonly HerdrServeEntry[]
  readonly forwards: readonly HerdrServeEntry[]
}

/** What of a machine's catalog can be a page. */
export function openableEntries({
  services,
  entries,
}: Pick<HerdrServeCatalog, 'services' | 'entries'>): ServedEntries {
  // Services pass unfiltered, even without an address, so whoever shows them must handle a missing
  // publicUrl.
  return {
    services,
    roots: entries.filter(
      ({ kind, path = '/', publicUrl }) => kind === 'web' && path === '/' && Boolean(publicUrl),
    ),
    forwards: entries.filter(({ kind, publicUrl }) => kind === 'tcp-forward' && Boolean(publicUrl)),
  }
}

/**
 * Stands in for an anchor whose width is missing or 0.
 */
const NO_WIDTH = 260
const GAP = 40
/** From the corner of a new page to the middle of its upper part. */
const MIDDLE = { x: 130, y: 55 }

/** Puts the address on the open canvas, beside what is selected there. */
export function openServedPage({ publicUrl }: HerdrServeEntry, hostId: string): void {
  const url = publicUrl?.trim()
  const { doc, canvasName, selectedNodeId } = state$.getState()
  // Without an address or an open canvas nothing is added, and the caller is not told.
  if (!url || !canvasName) return
  const { x, y } = besideSelection(doc, selectedNodeId)
  // Defaults are looked up inside the new page rather than at its corner, which may lie just
  // outside a region: a page at (400, 100) asks at (530, 155).
  const defaults = resolvePageSpawnDefaults(doc, x + MIDDLE.x, y + MIDDLE.y)
  const host = resolveAuthoredPageHost(defaults?.host, hostId)
  addNode(makePageNode(x, y, url, { profile: defaults?.profile }, host), { edit: false })
}

function besideSelection({ nodes }: CanvasDoc, selectedNodeId: string): Point {
  // Falls back to the last node of the list when the selected id matches none.
  const anchor = nodes.find(({ id }) => id === selectedNodeId) ?? nodes.at(-1)
  if (!anchor) return { x: 160, y: 160 }
  // An anchor at x 100 with no width gives 100 + 260 + 40 = 400. The new page shares the anchor's
  // top edge.
  return { x: Math.round(anchor.x + (anchor.width || NO_WIDTH) + GAP), y: Math.round(anchor.y) }
}
