import { useViewportStore } from '@xyflow/react'
import { useMemo } from 'react'
import { nodeKind } from '../../../shared/canvas/kinds.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import type { Task } from '../../../shared/work/types.ts'
import { isAttentionState } from '../../../shared/work/task-states.ts'
import { useUnanswered } from '../../app/sent-work.ts'
import { nodeTitle } from '../../app/document/node-text.ts'
import { useHeldUp } from '../../cards/held-up.tsx'
import css from './far-title.module.css'
import { parseInline, plainText } from '../../cards/markdown.ts'

/** Below each of these zooms, names are written larger. */
const STEPS = [0.6, 0.4, 0.25]
const FONT_SIZES = [22, 32, 44]

/** 0 where the cards can be read as they are. */
export function useDistance(): number {
  return useViewportStore(({ transform: [, , zoom] }) => STEPS.filter((step) => zoom < step).length)
}

interface FarTitleProps {
  readonly node: CanvasNode
  /** If its card is not called like the node. */
  readonly title: string | undefined
  readonly distance: number
  /** An agent there waits for the operator. */
  readonly seatWaits: boolean
}

/** From far away a card shows its name, and whether it needs the operator. */
export function FarTitle({ node, title, distance, seatWaits }: FarTitleProps) {
  const name = useMemo(() => title ?? farName(node), [node, title])
  const heldUp = useHeldUp(node.id)
  const asked = useUnanswered(itemsThatAsk(node)).length
  const waits = seatWaits || (heldUp !== undefined && ['asks', 'stands'].includes(heldUp.kind))
  const text = asked > 0 ? `${name} · ${asked}` : waits ? `${name} · waits` : name
  return (
    <strong
      dir="auto"
      className={css.far}
      data-needs-you={asked > 0 || waits || undefined}
      style={farFont(text, node, distance)}
    >
      {text}
    </strong>
  )
}

/** Questions without an answer, or tasks that need input. */
function itemsThatAsk({ devev }: CanvasNode): readonly Task[] {
  const items = devev?.requests?.items ?? devev?.tasks?.items ?? []
  return items.filter(({ state }) => isAttentionState(state))
}

function farName(node: CanvasNode): string {
  const text = nodeTitle(node)
  return node.type === 'text' && !nodeKind(node) ? plainText(parseInline(text)) : text
}

const MARGIN = { across: 20, down: 10 }
const LINE_HEIGHT = 1.15
const LETTER_WIDTH = 0.58

/** As large as the distance asks, as long as two lines and the longest word still fit. */
export function farFont(
  title: string,
  { width, height }: Pick<CanvasNode, 'width' | 'height'>,
  distance: number,
) {
  const wanted = FONT_SIZES[distance - 1]!
  const room = height - MARGIN.down
  const longest = Math.max(1, ...title.split(/[\s-]+/).map((word) => word.length))
  const forWord = (width - MARGIN.across) / (longest * LETTER_WIDTH)
  // A word that is far too long breaks at any size.
  const readable = forWord < wanted * 0.7 ? wanted : Math.min(wanted, forWord)
  const fontSize = Math.max(1, Math.floor(Math.min(readable, room / 2 / LINE_HEIGHT)))
  return { fontSize, WebkitLineClamp: Math.min(3, Math.floor(room / (fontSize * LINE_HEIGHT))) }
}
