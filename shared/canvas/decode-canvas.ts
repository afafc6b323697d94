/*
 * Builds one nested decoder for a whole canvas document out of small combinators and runs it over
 * unknown input to get a `Decoded` result. Input passes from the document into its lists of nodes
 * and edges, then into the optional `devev` extension of each. Tasks, requests, artifacts and
 * messages on a node are left to the work decoders. The constants refer to one another by value
 * while the module loads, so a part must be declared above the record that uses it. The exported
 * function can stand above `canvasDoc` because it reads that constant when called.
 */
import { workArtifacts, workMessages, workRequests, workTasks } from '../work/decoders.ts'
import {
  boundedText,
  choice,
  decode,
  finite,
  flag,
  list,
  map,
  matching,
  nullable,
  oneOf,
  optional,
  record,
  text,
} from '../work/strict-decoder.ts'
import type { Decoded } from '../work/strict-decoder.ts'
import { ALL_PORTS } from './ports.ts'
import { STATION_HOST_ID_PATTERN } from './station-hosts.ts'
import type {
  CanvasDoc,
  CanvasEdge,
  CanvasNode,
  DevevBrowser,
  DevevEdgeExtension,
  DevevEntity,
  DevevHerdr,
  DevevNodeExtension,
  DevevRegion,
  DevevRegionDefaults,
  DevevTerminal,
  DevevTerminalLaunch,
  DevevTimer,
  DevevView,
  DevevWatch,
  EdgeCriteria,
  FileNode,
  GroupNode,
  LinkNode,
  TextNode,
} from './types.ts'

/** Every document passes here before it is stored or trusted. */
export const decodeCanvasDoc = (input: unknown): Decoded<CanvasDoc> => decode(canvasDoc, input)

/**
 * Holds two places to the station pattern: the page defaults of a region and the `host` of a node.
 * The `host` of a herdr is decoded as plain text, so it may be a value that this pattern refuses.
 */
const hostId = matching(STATION_HOST_ID_PATTERN, 'a host id')

const entity = record<DevevEntity>({ kind: text, name: optional(text) })

const view = record<DevevView>({
  orbit: optional(text),
  glyphQuery: optional(text),
  states: optional(list(text)),
})

const regionDefaults = record<DevevRegionDefaults>({
  herdr: optional(
    record<NonNullable<DevevRegionDefaults['herdr']>>({
      host: text,
      session: optional(nullable(text)),
      workspaceId: optional(text),
      tabId: optional(text),
    }),
  ),
  page: optional(
    record<NonNullable<DevevRegionDefaults['page']>>({
      url: optional(text),
      profile: optional(text),
      host: optional(hostId),
    }),
  ),
  paths: optional(map(text)),
})

const region = record<DevevRegion>({
  hold: optional(flag),
  instruction: optional(text),
  defaults: optional(regionDefaults),
})

/**
 * One flat record serves all three kinds, and `kind` is the only required field. A
 * `stat_threshold` without `stat`, `op` or `value` gets through, so whoever evaluates a watch has
 * to cope with their absence.
 */
const watch = record<DevevWatch>({
  kind: oneOf('glyphs_done', 'glyphs_entered_state', 'stat_threshold'),
  project: optional(text),
  orbit: optional(text),
  glyphIds: optional(list(text)),
  state: optional(text),
  source: optional(oneOf('hermes')),
  key: optional(text),
  stat: optional(text),
  op: optional(oneOf('gt', 'lt', 'eq')),
  value: optional(finite),
  flagOnUnsatisfied: optional(flag),
})

const timer = record<DevevTimer>({ everyMinutes: finite })

/**
 * `session` may be absent or null, and both pass, so a reader must be ready for either.
 */
const herdr = record<DevevHerdr>({
  host: text,
  session: optional(nullable(text)),
  workspaceId: optional(text),
  tabId: optional(text),
  paneId: optional(text),
  terminalId: optional(text),
  label: optional(text),
  onDelete: optional(oneOf('detach', 'kill-pane')),
})

export const terminalLaunch = record<DevevTerminalLaunch>({
  kind: oneOf('shell', 'command', 'harness'),
  argv: optional(list(text)),
  cwd: optional(text),
  env: optional(map(text)),
})

const terminal = record<DevevTerminal>({
  bindingId: text,
  label: optional(text),
  onDelete: optional(oneOf('detach', 'kill-session')),
  launch: optional(terminalLaunch),
  harness: optional(oneOf('claude', 'codex', 'grok', 'hermes')),
  sessionId: optional(text),
})

const browser = record<DevevBrowser>({ profile: text, onDelete: optional(oneOf('detach', 'kill-session')) })

const nodeExtension = record<DevevNodeExtension>({
  entity: optional(entity),
  flags: optional(list(oneOf('blocker', 'parked', 'attention'))),
  view: optional(view),
  region: optional(region),
  watch: optional(watch),
  timer: optional(timer),
  tasks: optional(workTasks),
  requests: optional(workRequests),
  artifacts: optional(workArtifacts),
  messages: optional(workMessages),
  herdr: optional(herdr),
  terminal: optional(terminal),
  browser: optional(browser),
  host: optional(hostId),
  workRole: optional(boundedText(1, 64)),
})

/**
 * Spread into each of the four node records, so a change here or in `extended` reaches every node
 * type at once.
 */
const placed = { x: finite, y: finite, width: finite, height: finite, color: optional(text) }
const extended = { devev: optional(nodeExtension) }

/**
 * The value of `type` picks the record to decode with. Each record lists its own `type` again
 * because it has to produce the complete node, tag included.
 */
const node = choice<CanvasNode, 'type'>('type', {
  text: record<TextNode>({ id: text, type: oneOf('text'), ...placed, ...extended, text }),
  file: record<FileNode>({
    id: text,
    type: oneOf('file'),
    ...placed,
    ...extended,
    file: text,
    subpath: optional(text),
  }),
  link: record<LinkNode>({ id: text, type: oneOf('link'), ...placed, ...extended, url: text }),
  group: record<GroupNode>({
    id: text,
    type: oneOf('group'),
    ...placed,
    ...extended,
    label: optional(text),
    background: optional(text),
    backgroundStyle: optional(oneOf('cover', 'ratio', 'repeat')),
  }),
})

/**
 * Narrows the union to the member with that mode, so each record below is checked against its own
 * fields and not against the union.
 */
type Criteria<Mode> = Extract<EdgeCriteria, { mode: Mode }>

const criteria = choice<EdgeCriteria, 'mode'>('mode', {
  tasks: record<Criteria<'tasks'>>({ mode: oneOf('tasks'), itemIds: optional(list(text)) }),
  proof: record<Criteria<'proof'>>({ mode: oneOf('proof'), step: text, inputsHash: optional(text) }),
  approval: record<Criteria<'approval'>>({ mode: oneOf('approval'), step: text }),
})

/**
 * Spreading `ALL_PORTS` makes a port added to that list acceptable here without another edit.
 */
const edgeExtension = record<DevevEdgeExtension>({
  criteria: optional(criteria),
  kind: optional(oneOf('blocks', 'relates')),
  ports: optional(list(oneOf(...ALL_PORTS))),
})

const side = oneOf('top', 'right', 'bottom', 'left')
const end = oneOf('none', 'arrow')

const edge = record<CanvasEdge>({
  id: text,
  fromNode: text,
  fromSide: optional(side),
  fromEnd: optional(end),
  toNode: text,
  toSide: optional(side),
  toEnd: optional(end),
  color: optional(text),
  label: optional(text),
  devev: optional(edgeExtension),
})

/**
 * Nodes and edges are decoded apart, and the ends of an edge as mere text. Nothing here ties an
 * end to an existing node, so readers need a fallback for an unknown id.
 */
const canvasDoc = record<CanvasDoc>({ nodes: list(node), edges: list(edge) })
