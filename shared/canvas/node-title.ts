import { oneLine } from '../one-line.ts'
import { firstLine } from '../work/item-text.ts'
import { isWorkStoreKind, nodeKind } from './kinds.ts'
import type { CanvasNode } from './types.ts'
import { workRoleOf } from './work-roles.ts'

// Each place that names nodes has its own rule: they part ways over blank first lines, paths that end in a
// slash and regions without a label.

/** For the operator, wherever he reads of a card. */
export const cardTitle = (node: CanvasNode): string => oneLine(wholeTitle(node))

function wholeTitle(node: CanvasNode): string {
  const kind = nodeKind(node)
  // Its text lists what it keeps: the first line would name a task, not the queue.
  if (isWorkStoreKind(kind)) {
    return [kind === 'task' ? 'tasks' : kind, workRoleOf(node)].filter(Boolean).join(' · ')
  }
  switch (node.type) {
    case 'text':
      return node.text.split('\n', 1)[0]!.replace(/^#+\s*/, '') || 'untitled'
    case 'file':
      return node.file.split('/').findLast((segment) => segment !== '') ?? node.file
    case 'link':
      return (URL.canParse(node.url) && new URL(node.url).host) || node.url
    case 'group':
      return node.label ?? 'region'
  }
}

/** In the summaries of nodes that agents are given. */
export function summaryTitle(node: CanvasNode): string {
  return ownTitle(node) || (node.devev?.entity?.name ?? node.id)
}

function ownTitle(node: CanvasNode): string | undefined {
  switch (node.type) {
    case 'text':
      return firstLine(node.text)
    case 'file':
      return node.file
    case 'link':
      return node.url
    case 'group':
      return node.label?.trim()
  }
}

/** In the messages of the execution graph. */
export function titleOf(node: CanvasNode | undefined, fallback: string): string {
  switch (node?.type) {
    case undefined:
      return fallback
    case 'text':
      return oneLine(firstLine(node.text)) || fallback
    case 'file':
      return lastSegment(node.file)
    case 'link':
      return node.url
    case 'group':
      return node.label ?? node.id
  }
}

/** In region rollups and the digest. Blank when the first line of a text is. */
export function displayTitle(node: CanvasNode): string {
  return titleOf(node, '') || (node.type === 'file' ? node.file : '')
}

const lastSegment = (path: string): string => path.split(/[/\\]/).at(-1)!
