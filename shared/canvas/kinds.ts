import { portSet } from './ports.ts'
import type { PortSet } from './ports.ts'
import type { CanvasNode, FactoryRole } from './types.ts'

/** What agents offer to each other. */
export const ACTOR_ACTOR_INBOX_PORTS = portSet('msg.list', 'msg.send')

/** The kinds that play a part in the factory. Every other kind, or none, is geography. */
export const KindSpecs = {
  agent: { role: 'actor', offers: ACTOR_ACTOR_INBOX_PORTS },
  page: { role: 'sink', offers: portSet('browser.automate') },
  task: {
    role: 'sink',
    offers: portSet('tasks.list', 'tasks.claim', 'tasks.update', 'msg.list', 'msg.send'),
  },
  requests: { role: 'sink', offers: portSet('request.create', 'msg.list', 'msg.send') },
  artifacts: { role: 'sink', offers: portSet('artifact.publish') },
  watcher: { role: 'scheduler', offers: portSet() },
  timer: { role: 'scheduler', offers: portSet() },
} as const satisfies { readonly [kind: string]: { readonly role: FactoryRole; readonly offers: PortSet } }

type WellKnownKind = keyof typeof KindSpecs
type KindOf<Role extends FactoryRole> = {
  [Kind in WellKnownKind]: (typeof KindSpecs)[Kind]['role'] extends Role ? Kind : never
}[WellKnownKind]
export type SinkKind = KindOf<'sink'>

export const WELL_KNOWN_KINDS = Object.keys(KindSpecs) as readonly WellKnownKind[]

export type NodeSpec =
  | { readonly _tag: 'Actor'; readonly kind: KindOf<'actor'>; readonly offers: PortSet }
  | { readonly _tag: 'Sink'; readonly kind: SinkKind; readonly offers: PortSet }
  | { readonly _tag: 'Scheduler'; readonly kind: KindOf<'scheduler'>; readonly offers: PortSet }
  | { readonly _tag: 'Geography'; readonly kind?: string; readonly offers: PortSet }

const TAGS = { actor: 'Actor', sink: 'Sink', scheduler: 'Scheduler' } as const
const ROLES = { Actor: 'actor', Sink: 'sink', Scheduler: 'scheduler', Geography: 'geography' } as const
const NO_PORTS = portSet()

const SPECS = new Map(
  WELL_KNOWN_KINDS.map((kind) => {
    const { role, offers } = KindSpecs[kind]
    return [kind as string, { _tag: TAGS[role], kind, offers } as NodeSpec]
  }),
)

export function resolveSpec({ isGroup, kind }: { isGroup: boolean; kind?: string }): NodeSpec {
  const spec = isGroup || kind === undefined ? undefined : SPECS.get(kind)
  return spec ?? { _tag: 'Geography', kind, offers: NO_PORTS }
}

export const roleOf = (spec: NodeSpec): FactoryRole => ROLES[spec._tag]
export const offersOf = (spec: NodeSpec): PortSet => spec.offers

export const nodeKind = (node: CanvasNode | undefined): string | undefined => node?.devev?.entity?.kind

export const specOfNode = (node: CanvasNode): NodeSpec =>
  resolveSpec({ isGroup: node.type === 'group', kind: nodeKind(node) })

export const roleOfNode = (node: CanvasNode): FactoryRole => roleOf(specOfNode(node))

/** No caller yet: for whoever takes cards that another program has made. */
export const isWellKnownKind = (kind: string): kind is WellKnownKind => SPECS.has(kind)

/** Kinds that run on a station host. */
export const isExecutableEntityKind = (kind: unknown): boolean =>
  kind === 'agent' || kind === 'page' || kind === 'watcher' || kind === 'timer'

/** Looks at the kind alone, not at the type of the node. */
export const isExecutableNode = (node: CanvasNode): boolean => isExecutableEntityKind(nodeKind(node))

/** Kinds that keep work items. */
export const isWorkStoreKind = (kind: string | undefined): boolean =>
  kind === 'task' || kind === 'requests' || kind === 'artifacts'

/** Kinds on which work arrives: those that keep items, and the inbox of an agent. */
export const isWorkSurfaceKind = (kind: string | undefined): boolean =>
  kind === 'agent' || isWorkStoreKind(kind)
