/*
 * Holds the rows of the palette and answers a search over them. Rows for agents are made from the
 * harness ids, the others are written out through the entry helper, and all get their group
 * heading from the role that their kind resolves to. A row does not touch the document itself: its
 * add callback is handed the actions when it is called. The list is built once, when the module
 * loads, and filterEntries picks from it without changing it.
 */
import {
  Eye,
  FileText,
  Globe,
  Link,
  ListChecks,
  MessagesSquare,
  SquareDashed,
  SquareTerminal,
  Timer,
} from 'lucide-react'
import type { ComponentType, ReactNode } from 'react'
import { resolveSpec, roleOf } from '../../../shared/canvas/kinds.ts'
import type { FactoryRole, HarnessId } from '../../../shared/canvas/types.ts'
import { HARNESS_IDS, templateFor } from '../../../shared/harness/templates.ts'
import { HarnessMark } from '../../ui/marks/harness-mark.tsx'
import type { AddActions } from './add-actions.ts'
import { HermesAgentsToAdd } from './hermes-agents.tsx'

export interface PaletteEntry {
  readonly key: string
  readonly label: string
  readonly sub: string
  readonly icon: ReactNode
  /** The accessible name. */
  readonly name: string
  readonly group: string
  /** Only on agents: the row opens the choice of host and model. */
  readonly harness?: HarnessId
  /**
   * Missing on the agent rows, which carry a harness instead, so a caller must check before
   * calling it.
   */
  readonly add?: (actions: AddActions) => void
  /** Says more than `sub`, where that depends on what there is. */
  readonly Sub?: ComponentType
}

/**
 * Mapped over FactoryRole, so a new role without a heading here fails the type check.
 */
export const PALETTE_GROUP_BY_ROLE: { readonly [Role in FactoryRole]: string } = {
  actor: 'Actors',
  sink: 'Sinks',
  scheduler: 'Schedulers',
  geography: 'Geography',
}

export function paletteGroupFor(kind: string | undefined, isGroup = false): string {
  return PALETTE_GROUP_BY_ROLE[roleOf(resolveSpec({ isGroup, kind }))]
}

/**
 * Rows follow the order of HARNESS_IDS. The key prefix keeps them apart from the rows written by
 * hand.
 */
const agents = HARNESS_IDS.map((harness): PaletteEntry => {
  const { displayName } = templateFor(harness)
  return {
    key: `agent-${harness}`,
    label: displayName,
    sub: '',
    icon: <HarnessMark agent={harness} size={20} title={false} />,
    name: `Choose ${displayName} agent host and model`,
    group: paletteGroupFor('agent'),
    harness,
  }
})

/**
 * The kind defaults to the key and decides the group only. Pass it where the two differ: the row
 * with key tasks is grouped as kind task, and the Hermes row as agent. The key group is the one
 * that is resolved as a region.
 */
const entry = (
  key: string,
  label: string,
  sub: string,
  icon: ReactNode,
  name: string,
  add: PaletteEntry['add'],
  kind: string | undefined = key,
): PaletteEntry => ({ key, label, sub, icon, name, group: paletteGroupFor(kind, key === 'group'), add })

/**
 * This order is what an unfiltered palette shows, and it also settles the order among equally good
 * matches.
 */
const PALETTE_ENTRIES: readonly PaletteEntry[] = [
  ...agents,
  {
    ...entry(
      'hermes-agents',
      'Hermes agents',
      'to chat with',
      <MessagesSquare />,
      'Add Hermes agents to chat with',
      (actions) => actions.addHermesAgents(),
      'agent',
    ),
    Sub: HermesAgentsToAdd,
  },
  entry(
    'terminal',
    'terminal',
    'native shell · geography',
    <SquareTerminal />,
    'Add native terminal work surface',
    (actions) => actions.addTerminal(),
  ),
  entry(
    'herdr',
    'herdr',
    'attach an existing pane',
    <SquareTerminal />,
    'Add herdr work surface',
    (actions) => actions.addHerdr(),
  ),
  entry(
    'tasks',
    'tasks',
    'task list · blocks when edged',
    <ListChecks />,
    'Add tasks',
    (actions) => actions.addTasks(),
    'task',
  ),
  entry(
    'requests',
    'requests',
    'input-required · blocks when edged',
    <ListChecks />,
    'Add requests',
    (actions) => actions.addRequests(),
  ),
  entry('artifacts', 'artifacts', 'published parts shelf', <FileText />, 'Add artifacts', (actions) =>
    actions.addArtifacts(),
  ),
  entry(
    'page',
    'page',
    'work surface · browser session',
    <Globe />,
    'Add browser page work surface',
    (actions) => actions.addPage(),
  ),
  entry('watcher', 'watcher', 'condition over live data', <Eye />, 'Add watcher', (actions) =>
    actions.addWatcher(),
  ),
  entry('timer', 'timer', 'pulse on an interval', <Timer />, 'Add timer', (actions) => actions.addTimer()),
  entry('text', 'note', 'freeform text', <FileText />, 'Add note', (actions) => actions.create('text')),
  entry('file', 'file', 'workspace path', <FileText />, 'Add file', (actions) => actions.create('file')),
  entry('link', 'link', 'web reference', <Link />, 'Add link', (actions) => actions.create('link')),
  entry('group', 'region', 'spatial container', <SquareDashed />, 'Add region', (actions) =>
    actions.create('group'),
  ),
]

/** Those whose name begins with the text come first: Enter takes the first. */
export function filterEntries(query: string): readonly PaletteEntry[] {
  // Only label and sub are searched, not the accessible name or what Sub draws. A blank query
  // matches every row and keeps the list's order.
  const needle = query.trim().toLowerCase()
  const found = PALETTE_ENTRIES.filter(({ label, sub }) =>
    [label, sub].some((text) => text.toLowerCase().includes(needle)),
  )
  const isNamed = ({ label }: PaletteEntry) => label.toLowerCase().startsWith(needle)
  // Both halves keep the order of the list. Among the rows written out above, "re" puts requests
  // and region first, then note and link, which match only through their sub.
  return [...found.filter(isNamed), ...found.filter((entry) => !isNamed(entry))]
}
