import type { NodeOwners } from './document/node-owners.ts'
import type { NodePart, PageSubsystem, Places, SurfacePart } from './subsystem.ts'
import type { SurfaceKind } from './workbench.ts'

// What the listed subsystems offer, for those who draw and call it. They are handed over at the start: the list knows
// all of them, and they know the page.

let subsystems: readonly PageSubsystem[] = []
let nodes: ReadonlyMap<string, NodePart> = new Map()
let surfaces: ReadonlyMap<string, SurfacePart> = new Map()

export function listSubsystems(list: readonly PageSubsystem[]): void {
  subsystems = list
  nodes = byKind<NodePart>(list.map((one) => one.nodes))
  surfaces = byKind<SurfacePart>(list.map((one) => one.surfaces))
}

export const listedSubsystems = (): readonly PageSubsystem[] => subsystems

/** Empty for a kind of which nobody knows anything, and for a text that is no kind. */
export const nodePart = (kind: string | undefined): NodePart => nodes.get(kind ?? '') ?? {}

export const surfacePart = (kind: SurfaceKind): SurfacePart | undefined => surfaces.get(kind)

/** Nothing: the nodes own nothing of the kind. */
export function nodeOwner<Name extends keyof NodeOwners>(name: Name): NodeOwners[Name] | undefined {
  return subsystems.find(({ owners }) => owners?.[name])?.owners?.[name]
}

/** In the order of the list. */
export function partsAt<At extends keyof Places>(at: At) {
  return subsystems.flatMap(({ name, places }) => {
    const Part = places?.[at]
    return Part ? [{ name, Part }] : []
  })
}

function byKind<Part extends object>(tables: readonly (object | undefined)[]): ReadonlyMap<string, Part> {
  const joined = new Map<string, Part>()
  for (const [kind, part] of tables.flatMap((table) => Object.entries<Part>({ ...table }))) {
    const known = joined.get(kind)
    const twice = Object.keys(part).find((name) => known && name in known)
    if (twice) throw new Error(`Two subsystems have a "${twice}" for "${kind}".`)
    joined.set(kind, { ...known, ...part })
  }
  return joined
}
