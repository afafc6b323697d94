import { nodeKind } from '../../shared/canvas/kinds.ts'
import { herdrDeleteAction } from '../../shared/canvas/on-delete.ts'
import { isValidStationHostId } from '../../shared/canvas/station-hosts.ts'
import type { DevevHerdr } from '../../shared/canvas/types.ts'
import type { HerdrCreated, HerdrOpResult } from '../../shared/ipc/records/herdr.ts'
import { getOrlendApi } from '../app/bridge.ts'
import { removeNodes } from '../app/document/delete-nodes.ts'
import { editNode, nodeById } from '../app/document/edit.ts'
import { state$ } from '../app/state.ts'
import { isAutoDerivedLabel } from './card-text.ts'
import { metaEntryOf, setConnectionEvent, setHerdrToast } from './herdr-store.ts'
import { closeHerdrTerminal, openHerdrWizardFor, rebindHerdrTerminal } from './pane-views.ts'

// Every outcome is told in the toast.

/** Takes the node off the canvas. Its pane goes on running. */
export function detachHerdrNode(nodeId: string): void {
  closeHerdrTerminal(nodeId)
  removeNodes(new Set([nodeId]))
}

export async function killHerdrPane(nodeId: string, herdr: DevevHerdr): Promise<void> {
  const { host, session = null, paneId } = herdr
  if (!paneId) return setHerdrToast('Kill unavailable — pane id missing')
  const kill = getOrlendApi()?.herdrKillPane
  if (!kill) return setHerdrToast('Kill unavailable — herdr API missing')
  closeHerdrTerminal(nodeId)
  const answer = await kill(host, session, paneId)
  // A pane that was gone already counts as closed; otherwise its card could never be deleted.
  if (!answer.ok && answer.code !== 'not_found')
    return setHerdrToast(answer.message || 'Kill pane failed — card kept')
  setConnectionEvent(nodeId, { type: 'pane_closed' })
  setHerdrToast(answer.ok ? 'Pane closed on host' : 'Pane was closed already')
  detachHerdrNode(nodeId)
}

export async function killHerdrTab(nodeId: string, herdr: DevevHerdr): Promise<void> {
  const { host, session = null, tabId } = herdr
  if (!tabId) return setHerdrToast('Kill tab unavailable — no tab id')
  const kill = getOrlendApi()?.herdrKillTab
  if (!kill) return setHerdrToast('Kill tab unavailable — herdr API missing')
  closeHerdrTerminal(nodeId)
  const answer = await kill(host, session, tabId)
  if (!answer.ok && answer.code !== 'not_found')
    return setHerdrToast(answer.message || 'Kill tab failed — card kept')
  setHerdrToast(answer.ok ? 'Tab closed on host' : 'Tab was closed already')
  detachHerdrNode(nodeId)
}

/** False for a node without a binding. One whose pane cannot be killed stays. */
export async function handleHerdrNodeDelete(nodeId: string): Promise<boolean> {
  const node = nodeById(state$.getState().doc, nodeId)
  const herdr = node?.devev?.herdr
  if (!herdr || nodeKind(node) !== 'herdr') return false
  if (herdrDeleteAction({ ...herdr, explicitKill: false }) === 'kill-pane') await killHerdrPane(nodeId, herdr)
  else detachHerdrNode(nodeId)
  return true
}

const recreating = new Set<string>()

/** Gives the node a new pane beside where the old one was. Pressed twice it makes one. */
export async function recreateHerdrPane(nodeId: string, herdr: DevevHerdr): Promise<void> {
  if (recreating.has(nodeId)) return
  recreating.add(nodeId)
  await recreatePane(nodeId, herdr).finally(() => recreating.delete(nodeId))
}

async function recreatePane(nodeId: string, herdr: DevevHerdr): Promise<void> {
  const { host, session = null } = herdr
  const ensure = getOrlendApi()?.herdrEnsureServer
  if (!ensure) return setHerdrToast('Recreate unavailable')
  const server = await ensure(host, session)
  if (!server.ok) return setHerdrToast(server.message || 'ensure server failed')

  const answer = await makePane(nodeId, herdr)
  if (!answer.ok) {
    setHerdrToast(answer.message || 'recreate tab failed — open attach wizard')
    return void setConnectionEvent(nodeId, { type: 'manual_fail' })
  }
  const { paneId, terminalId, tabId = herdr.tabId, workspaceId = herdr.workspaceId } = answer.data
  if (!paneId) {
    setConnectionEvent(nodeId, { type: 'manual_fail' })
    return openHerdrWizardFor(nodeId, herdr)
  }
  const { terminalId: _, ...kept } = herdr
  bindHerdrNode(nodeId, {
    ...kept,
    paneId,
    ...(terminalId && { terminalId }),
    ...(tabId && { tabId }),
    ...(workspaceId && { workspaceId }),
  })
}

/** In a tab of its own, or in its workspace made anew: that ends with its last pane. Without ids nobody knows where. */
async function makePane(
  nodeId: string,
  { host, session = null, workspaceId }: DevevHerdr,
): Promise<HerdrOpResult<HerdrCreated>> {
  const { herdrCreateTab, herdrCreateWorkspace } = getOrlendApi() ?? {}
  if (workspaceId && herdrCreateTab) {
    const answer = await herdrCreateTab(host, session, { workspaceId, label: 'recreate' })
    if (answer.ok || answer.code !== 'not_found') return answer
  }
  const { cwd, workspaceLabel: label } = metaEntryOf(nodeId)?.meta ?? {}
  if (!cwd || !herdrCreateWorkspace) return { ok: true, data: {} }
  return herdrCreateWorkspace(host, session, { cwd, ...(label && { label }) })
}

/** The node stands for this pane from now on, and so does its open view. Only a name that somebody gave it stays. */
export function bindHerdrNode(nodeId: string, herdr: DevevHerdr): void {
  const { host, paneId } = herdr
  const agent = metaEntryOf(nodeId)?.meta?.agent
  editNode(nodeId, (node) =>
    node.type === 'text'
      ? {
          ...node,
          ...(isAutoDerivedLabel(node.text, node.devev?.herdr ?? herdr, agent) && {
            text: `${host} · ${paneId}`,
          }),
          devev: {
            ...node.devev,
            entity: { kind: 'herdr' },
            ...(isValidStationHostId(host) && { host }),
            herdr,
          },
        }
      : node,
  )
  setConnectionEvent(nodeId, { type: 'reconnected' })
  rebindHerdrTerminal(nodeId, herdr)
  setHerdrToast('Pane recreated and rebound')
}
