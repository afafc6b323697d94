import { addressNotAllowed } from '../../../shared/browser/refused-address.ts'
import { matchesProcessPrincipal } from '../../../shared/canvas/caller.ts'
import { resolveNodeHostId } from '../../../shared/canvas/station-hosts.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import type { LiveDocument } from '../../canvas/index.ts'
import type { ProcessPrincipal } from '../../process/index.ts'
import type { BrowserProfileGate, StationIdentity } from '../profiles/types.ts'
import { exactBrowserOrigin } from '../rules.ts'
import type { BrowserPageTarget, BrowserResult } from '../types.ts'
import { type ConnectedPage, connectedPages } from './connected-pages.ts'
import type { CapabilityTarget, EdgeGrantDenial } from './types.ts'

export interface EdgeScopeSources {
  /** In the order of their names. */
  readonly liveDocuments: () => Promise<readonly LiveDocument[]>
  readonly resolvePageTarget: (ref: string) => Promise<BrowserResult<BrowserPageTarget>>
  readonly station: () => StationIdentity | undefined
  /** Whether pages of this host run on this machine. */
  readonly admitBrowserHost: (hostId: string) => { readonly ok: boolean }
  readonly profileGate: Pick<BrowserProfileGate, 'snapshot'>
}

/** What the canvas gives to an agent. */
export interface EdgeScope {
  readonly canvasName: string
  readonly agentId: string
  readonly targets: readonly CapabilityTarget[]
  /** Pages that are joined to it as well, with an address that is none on the web. */
  readonly unusable: readonly BrowserPageTarget[]
}

/** Why an agent gets no pages. */
export class NotAdmitted extends Error {
  readonly denial: EdgeGrantDenial

  constructor(denial: EdgeGrantDenial, message: string) {
    super(message)
    this.denial = denial
  }
}

/** Finds the node of a process and the pages that are joined to it, or throws a `NotAdmitted`. */
export async function findEdgeScope(
  principal: ProcessPrincipal,
  sources: EdgeScopeSources,
): Promise<EdgeScope> {
  const { canvasName, agent, pages } = findAgent(await sources.liveDocuments().catch(() => []), principal)
  const hostId = sources.station()?.hostId
  if (hostId === undefined || resolveNodeHostId(agent) !== hostId) {
    throw misplaced('caller node is not assigned to this physical station')
  }
  if (!sources.admitBrowserHost(hostId).ok) {
    throw misplaced('this physical station cannot host browser automation')
  }
  if (pages.some(({ node }) => resolveNodeHostId(node) !== hostId)) {
    throw misplaced('connected page is not assigned to this physical station')
  }

  const found = (await Promise.all(pages.map(({ ref }) => findPage(ref, sources)))).filter(
    (page) => page !== undefined,
  )
  const targets = found.flatMap((page) => targetOf(page) ?? [])
  const unusable = found.filter((page) => !targetOf(page))
  if (targets.length === 0) {
    throw unusable[0] ? new NotAdmitted('not_connected', addressNotAllowed(unusable[0].url)) : withoutEdge()
  }
  if (targets.some((target) => target.hostId !== hostId)) {
    throw misplaced('resolved page target is not hosted by this physical station')
  }
  // The wipe of one profile costs an agent only the pages that use it.
  const usable = targets.filter(({ profile }) => sources.profileGate.snapshot(profile))
  if (usable.length === 0) throw new NotAdmitted('not_connected', NOT_MINTED)
  return { canvasName, agentId: agent.id, targets: usable, unusable }
}

export const NOT_MINTED = 'could not mint edge-scoped browser authority'

interface ConnectedAgent {
  readonly canvasName: string
  readonly agent: CanvasNode
  readonly pages: readonly ConnectedPage[]
}

function findAgent(documents: readonly LiveDocument[], principal: ProcessPrincipal): ConnectedAgent {
  const answers = documents.map((document) => findAgentOn(document, principal))
  const refusals = answers.filter((answer) => answer instanceof NotAdmitted)
  const agents = answers.flatMap((answer) => (answer instanceof NotAdmitted ? [] : [answer]))
  if (agents.length > 1) {
    throw new NotAdmitted(
      'ambiguous',
      'connecting process matches multiple canvas nodes — keep one actor card per process',
    )
  }
  if (agents[0]) return agents[0]
  // The other canvases only say that the agent is not theirs.
  throw refusals.find(({ denial }) => denial !== 'not_found') ?? refusals.at(-1) ?? unreadable()
}

function findAgentOn(document: LiveDocument, principal: ProcessPrincipal): ConnectedAgent | NotAdmitted {
  const { canvasName, doc } = document
  if (principal.canvasName !== undefined && principal.canvasName !== canvasName) {
    return new NotAdmitted(
      'not_found',
      `process bound to canvas "${principal.canvasName}", not "${canvasName}"`,
    )
  }
  const [agent, other] = doc.nodes.filter((node) => matchesProcessPrincipal(node, principal))
  if (!agent) {
    const name = principal.agentKey ?? principal.bindingId ?? 'unknown'
    return new NotAdmitted('not_found', `no agent node for ${name} on canvas "${canvasName}"`)
  }
  if (other) {
    return new NotAdmitted('ambiguous', `multiple nodes match the connecting process on "${canvasName}"`)
  }
  const pages = connectedPages(document, agent.id)
  return pages.length > 0 ? { canvasName, agent, pages } : withoutEdge()
}

async function findPage(
  ref: string,
  { resolvePageTarget }: EdgeScopeSources,
): Promise<BrowserPageTarget | undefined> {
  const page = await resolvePageTarget(ref)
  // Left out, it would be taken from the agent.
  if (!page.ok && page.code === 'failed') throw unreadable()
  return page.ok && page.data.ref === ref ? page.data : undefined
}

/** The one origin that the page node names is all that the agent gets of the web. */
function targetOf({ ref, hostId, profile, url }: BrowserPageTarget): CapabilityTarget | undefined {
  const origin = exactBrowserOrigin(url)
  return origin === undefined ? undefined : { ref, hostId, profile, exactOrigins: [origin] }
}

const unreadable = () =>
  new NotAdmitted('canvas_unreadable', 'no canvases available for process-bind resolution')

const withoutEdge = () =>
  new NotAdmitted(
    'not_connected',
    'missing edge between caller and a page node — draw an edge in Orlend Ruvoded',
  )

const misplaced = (message: string) => new NotAdmitted('physical_host_mismatch', message)
