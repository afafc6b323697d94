/*
 * Replays the choices of a region against the live host and returns a snapshot of the step that
 * could be reached. Each stage asks the host, adds the answer to the snapshot, and returns early
 * when the seed names nothing further or the host refuses. Problems the host reports end up in the
 * error field next to the rows found so far, while a rejected call is left to the caller.
 */
import type {
  HerdrHost,
  HerdrPaneRow,
  HerdrOpResult,
  HerdrSession,
  HerdrSessionRow,
  HerdrTabRow,
  HerdrWorkspaceRow,
} from '../../../shared/ipc/records/herdr.ts'
import type { PageBridge } from '../../app/bridge.ts'
import type { HerdrState } from '../herdr-store.ts'

export type WizardStep = 'host' | 'session' | 'workspace' | 'tab' | 'pane'

/** How far the wizard has come, and what it can offer there. */
export interface HerdrWizardSnapshot {
  readonly step: WizardStep
  readonly hosts: readonly HerdrHost[]
  readonly sessions: readonly HerdrSessionRow[]
  readonly workspaces: readonly HerdrWorkspaceRow[]
  readonly tabs: readonly HerdrTabRow[]
  /** Those of the chosen tab. */
  readonly panes: readonly HerdrPaneRow[]
  readonly hostId: string
  /**
   * Null both before a session is picked and for the default session; only the step tells the two
   * apart.
   */
  readonly session: HerdrSession
  readonly workspaceId: string
  readonly tabId: string
  /** The region has chosen the first steps. */
  readonly seedApplied: boolean
  readonly error: string
}

export const emptyResult = (hosts: readonly HerdrHost[]): HerdrWizardSnapshot => ({
  step: 'host',
  hosts,
  sessions: [],
  workspaces: [],
  tabs: [],
  panes: [],
  hostId: '',
  session: null,
  workspaceId: '',
  tabId: '',
  seedApplied: false,
  error: '',
})

type Api = Pick<
  Required<PageBridge>,
  | 'herdrHosts'
  | 'herdrEnsureServer'
  | 'herdrListSessions'
  | 'herdrListWorkspaces'
  | 'herdrListTabs'
  | 'herdrListPanes'
>

/** Goes as far as the defaults of the region reach, and stops where they no longer hold. */
export async function bootstrapHerdrWizard(
  api: Api,
  seed: HerdrState['wizardSeed'],
): Promise<HerdrWizardSnapshot> {
  let reached = emptyResult(await api.herdrHosts())
  // Merges into the snapshot and returns it, so a failure can be reported in one statement without
  // losing the earlier steps.
  const reach = (more: Partial<HerdrWizardSnapshot>) => (reached = { ...reached, ...more })
  const hostId = seed?.host.trim()
  if (!seed || !hostId) return reached

  const host = await api.herdrEnsureServer(hostId, null)
  if (!host.ok) return reach({ error: host.message || `region host unavailable: ${hostId}` })
  const sessions = await api.herdrListSessions(hostId)
  // A session list that failed counts as an empty one here and sets no error.
  reach({ step: 'session', hostId, sessions: rowsOf(sessions), seedApplied: true })

  const { session } = seed
  // Null names the default session and goes on; only undefined means that the region leaves the
  // session open.
  if (session === undefined) return reached
  const server = await api.herdrEnsureServer(hostId, session)
  if (!server.ok) return reach({ error: server.message || 'region session unavailable' })
  const workspaces = await api.herdrListWorkspaces(hostId, session)
  reach({ step: 'workspace', session, workspaces: rowsOf(workspaces) })
  if (!workspaces.ok) return reach({ error: workspaces.message || 'list workspaces failed' })

  const workspaceId = seed.workspaceId?.trim()
  if (!workspaceId) return reached
  // The id is checked before it is stored: a seed with w9 on a host that lists only w1 stays at
  // the workspace step, with w1 on offer.
  if (!workspaces.data.some((row) => row.workspaceId === workspaceId)) {
    return reach({ error: `region workspace missing on host: ${workspaceId}` })
  }
  const tabs = await api.herdrListTabs(hostId, session, workspaceId)
  reach({ step: 'tab', workspaceId, tabs: rowsOf(tabs) })
  if (!tabs.ok) return reach({ error: tabs.message || 'list tabs failed' })

  const tabId = seed.tabId?.trim()
  if (!tabId) return reached
  if (!tabs.data.some((row) => row.tabId === tabId)) return reach({ error: `region tab missing: ${tabId}` })
  // Panes are listed for the whole workspace, so they are narrowed to the tab afterwards.
  const panes = await api.herdrListPanes(hostId, session, workspaceId)
  reach({ step: 'pane', tabId, panes: panesOfTab(rowsOf(panes), tabId) })
  return panes.ok ? reached : reach({ error: panes.message || 'list panes failed' })
}

const rowsOf = <Row>(answer: HerdrOpResult<readonly Row[]>): readonly Row[] => (answer.ok ? answer.data : [])

/** Some hosts do not tell the tabs of their panes: then all of them. */
export function panesOfTab(panes: readonly HerdrPaneRow[], tabId: string): readonly HerdrPaneRow[] {
  // With p1 in t1 and p2 in t2, asking for t1 gives p1, and asking for t3 gives both. A pane that
  // names no tab belongs to whichever tab is asked for.
  const inTab = panes.filter((pane) => !pane.tabId || pane.tabId === tabId)
  return inTab.length > 0 ? inTab : panes
}
