import { isWorkStoreKind, nodeKind } from '../../../shared/canvas/kinds.ts'
import { cardTitle } from '../../../shared/canvas/node-title.ts'
import { regionLabel } from '../../../shared/canvas/region-rollups.ts'
import { isFullyContained, isGroup } from '../../../shared/canvas/regions.ts'
import type { CanvasDoc, CanvasNode, DevevFlag } from '../../../shared/canvas/types.ts'
import { writtenOut } from '../../../shared/written-out.ts'
import { apart } from '../../ui/apart.ts'

export const nodeTitle = cardTitle

/** Where one of several nodes is picked: those of the same name are told apart by their regions. */
export function titlesToPick(nodes: readonly CanvasNode[], doc: CanvasDoc): readonly string[] {
  const titles = nodes.map((node) => (isGroup(node) ? regionLabel(node) : nodeTitle(node)))
  const regions = doc.nodes.filter(isGroup)
  return nodes.map((node, index) => {
    const title = titles[index]!
    const isAlone = titles.indexOf(title) === titles.lastIndexOf(title)
    const region = isAlone
      ? undefined
      : regions.findLast((one) => one !== node && isFullyContained(one, node))
    return region ? `${title} · ${regionLabel(region)}` : title
  })
}

/** The end stays, too: it may name the region. */
function shortened(name: string): string {
  // Some signs, as emojis, would be cut in two.
  const signs = [...name]
  return signs.length > 50 ? `${signs.slice(0, 28).join('')}…${signs.slice(-20).join('')}` : name
}

/** Names in a sentence, each in quotes. Equal ones stand there once, with their number. */
export function listed(names: readonly string[], most: number): string {
  const counts = new Map<string, number>()
  for (const name of names) counts.set(name, (counts.get(name) ?? 0) + 1)
  const shown = [...counts].slice(0, most)
  const left = names.length - shown.reduce((sum, [, count]) => sum + count, 0)
  const quoted = shown.map(
    ([name, count]) => `“${apart(shortened(writtenOut(name)))}”${count > 1 ? ` (${count})` : ''}`,
  )
  return quoted.join(', ') + (left > 0 ? ` and ${left} more` : '')
}

/** The second line of a node where only a little room is; may be empty. */
export function nodeDetail(node: CanvasNode): string {
  switch (node.type) {
    case 'text': {
      // The first line is the title, but not of what keeps work.
      const lines = node.text.split('\n').slice(isWorkStoreKind(nodeKind(node)) ? 0 : 1)
      return lines.join(' ').trim() || entityLine(node)
    }
    case 'file':
      return node.subpath ? `${node.file} ${node.subpath}` : node.file
    case 'link':
      return node.url
    case 'group':
      return 'Spatial region'
  }
}

function entityLine({ devev }: CanvasNode): string {
  return devev?.entity?.name ? `${devev.entity.kind} · ${devev.entity.name}` : ''
}

const TYPE_LABELS = { text: 'note', group: 'region', file: 'file', link: 'link' } as const

export function nodeTypeLabel(node: CanvasNode): string {
  return nodeKind(node) || TYPE_LABELS[node.type]
}

/** A node matches a query, trimmed and in lower case, that is part of this text. */
export function searchText(node: CanvasNode): string {
  return [
    node.type,
    nodeTitle(node),
    node.type === 'text' ? node.text : '',
    node.type === 'file' ? node.file : '',
    (node.type === 'file' && node.subpath) || '',
    node.type === 'link' ? node.url : '',
    (node.type === 'group' && node.label) || '',
    node.devev?.entity?.kind ?? '',
    node.devev?.entity?.name ?? '',
    ...(node.devev?.flags ?? []),
  ]
    .join(' ')
    .toLowerCase()
}

export const hasFlag = ({ devev }: CanvasNode, flag: DevevFlag | ''): boolean =>
  flag !== '' && devev?.flags?.includes(flag) === true

/** Regions stay in sight whatever flag is asked for. */
export const passesFlag = (node: CanvasNode, flag: DevevFlag | ''): boolean =>
  flag === '' || node.type === 'group' || hasFlag(node, flag)

/** What is typed like an address of the web, but without its beginning, gets one. Anything else stays as it is. */
export function completeAddress(typed: string): string {
  // A port follows a colon as well.
  if (/^[a-z][a-z\d+.-]*:(?!\d)/i.test(typed) || !/^[\p{L}\d][^\s@]*$/u.test(typed)) return typed
  const hostname = URL.parse(`https://${typed}`)?.hostname
  if (hostname === 'localhost' || /^[\d.]+$/.test(hostname ?? '')) return `http://${typed}`
  return hostname?.includes('.') ? `https://${typed}` : typed
}

export function hostOf(url: string): string {
  return URL.parse(url)?.host || url.replace(/^https?:\/\//, '').split('/', 1)[0]!
}

/** Where a search leads: to a card of that name before one that only holds the words. */
export function firstFound(doc: CanvasDoc, query: string, flag: DevevFlag | ''): CanvasNode | undefined {
  const wanted = query.trim().toLowerCase()
  if (!wanted) return undefined
  const found = doc.nodes.filter((node) => passesFlag(node, flag) && searchText(node).includes(wanted))
  return found.find((node) => nodeTitle(node).toLowerCase().includes(wanted)) ?? found[0]
}
