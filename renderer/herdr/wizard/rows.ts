/*
 * Turns the wizard's snapshot into the rows of its present step, each with its texts and a pick
 * that is bound to its id. The filter is applied after the rows are built, so the steps need no
 * filtering of their own.
 */
import type { HerdrPaneRow } from '../../../shared/ipc/records/herdr.ts'
import type { HerdrWizardSnapshot } from './bootstrap.ts'
import { pickHost, pickPane, pickSession, pickTab, pickWorkspace } from './wizard.ts'

export interface WizardRow {
  /**
   * Tells the row apart in React's list and, together with the step, in the guard against double
   * picks.
   */
  readonly key: string
  readonly label: string
  readonly sub: string
  /** What the filter looks at beside the label. */
  readonly id?: string
  readonly cwd?: string
  readonly pick: () => void
}

/** What can be picked at the present step. */
export function wizardRows(wizard: HerdrWizardSnapshot, filter: string): readonly WizardRow[] {
  // An empty filter keeps every row, because any label includes the empty string. What stands in
  // sub is not searched for itself, so "running" finds no session by its state.
  const needle = filter.trim().toLowerCase()
  return allRows(wizard).filter(
    ({ id, label, cwd }) =>
      id?.includes(needle) || [label, cwd].some((text) => text?.toLowerCase().includes(needle)),
  )
}

function allRows(wizard: HerdrWizardSnapshot): readonly WizardRow[] {
  switch (wizard.step) {
    case 'host':
      return wizard.hosts.map(({ id, label }) => ({ key: id, id, label, sub: id, pick: () => pickHost(id) }))
    case 'session':
      // The default session is offered even when the list is empty or still loading. A listed
      // session called default is left out, or it would appear twice.
      return [
        { key: '__default', label: 'default', sub: 'unnamed session', pick: () => pickSession(null) },
        ...wizard.sessions
          .filter(({ name }) => name !== 'default')
          .map(({ name, running, default: isDefault }) => ({
            key: name,
            label: name,
            sub: running ? 'running' : isDefault ? 'default' : 'session',
            pick: () => pickSession(name),
          })),
      ]
    case 'workspace':
      // A count of 0 is still shown as "0 panes"; only a host that gives no count leaves it out.
      return wizard.workspaces.map(({ workspaceId: id, label, paneCount }) => ({
        key: id,
        id,
        label: label || id,
        sub: joined(id, paneCount !== undefined && `${paneCount} panes`),
        pick: () => pickWorkspace(id),
      }))
    case 'tab':
      return wizard.tabs.map(({ tabId: id, label, agentStatus }) => ({
        key: id,
        id,
        label: label || id,
        sub: joined(id, agentStatus),
        pick: () => pickTab(id),
      }))
    case 'pane':
      return wizard.panes.map((pane) => ({
        key: pane.paneId,
        id: pane.paneId,
        cwd: pane.cwd,
        label: paneLabel(pane),
        sub: joined(pane.cwd, pane.agentStatus),
        // The label goes along as the title for the node.
        pick: () => pickPane(pane, paneLabel(pane)),
      }))
  }
}

const paneLabel = ({ agent, paneId }: HerdrPaneRow): string => joined(agent, paneId)

/**
 * Missing parts take their separator with them: a pane p2 without an agent reads "p2", not " ·
 * p2".
 */
const joined = (...parts: readonly (string | false | undefined)[]): string =>
  parts.filter(Boolean).join(' · ')
