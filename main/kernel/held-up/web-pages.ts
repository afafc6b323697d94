/*
 * Reports that web pages are refused to agents, as one entry at most for the whole factory. It
 * stops at the first canvas on which an edge joins a page to an agent, and names that page.
 */
import { nodeKind } from '../../../shared/canvas/kinds.ts'
import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import type { HeldUp } from '../../../shared/ipc/records/factory.ts'
import { installedBrowserProbe } from '../../browser/index.ts'
import { agentsOn } from './canvas-work.ts'
import type { Known } from './known.ts'

/** Agents that should have a web page, and are refused each of them. */
export function pagesRefused({ factory }: Known): readonly HeldUp[] {
  // Only an outright false goes on: a probe without isReviewed gives undefined here and leads to
  // no entry.
  if (installedBrowserProbe.isReviewed?.() !== false) return []
  for (const [canvasName, doc] of factory.docs) {
    const page = pageOfAnAgent(doc)
    if (page) {
      return [
        {
          id: 'web-pages',
          kind: 'stands',
          canvasName,
          nodeId: page.id,
          who: 'Web pages',
          what: 'are refused to all agents: the review that came with this version is not in force',
          todo: 'Install the newest version, and see whether the date of this machine is right.',
        },
      ]
    }
  }
  return []
}

function pageOfAnAgent(doc: CanvasDoc) {
  const agents = new Set(agentsOn(doc).map(({ node }) => node.id))
  // An edge counts in both directions, and its other end may be of any kind, so nodeKind decides
  // last.
  const joined = new Set(
    doc.edges.flatMap(({ fromNode, toNode }) =>
      agents.has(fromNode) ? [toNode] : agents.has(toNode) ? [fromNode] : [],
    ),
  )
  return doc.nodes.find((node) => joined.has(node.id) && nodeKind(node) === 'page')
}
