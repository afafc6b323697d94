import { useMemo, useState } from 'react'
import { useShallow } from 'zustand/shallow'
import type { Task } from '../../../shared/work/types.ts'
import { state$ as page$ } from '../../app/state.ts'
import type { LaneId } from '../items/lanes.ts'
import { seatName } from '../items/seats.ts'
import { arrange } from './arrange.ts'
import type { Lanes } from './arrange.ts'
import { useBoardState } from './board.ts'
import type { BoardState } from './board.ts'
import { searchTasks } from './search.ts'

type Hands = Pick<BoardState, 'activeTaskId' | 'handLane' | 'editingTaskId' | 'menuTaskId'>

interface ShownLanes {
  readonly query: string
  readonly hands: Hands
  /** The tasks that match the search, in their order. */
  readonly matching: readonly Task[]
  readonly lanes: Lanes
}

/** Changes by agents show at once, except in the lane in which the operator is busy. */
export function useLanes(tasks: readonly Task[]): ShownLanes {
  const query = useBoardState((board) => board.query)
  const hands: Hands = useBoardState(
    useShallow(({ activeTaskId, handLane, pendingTaskId, editingTaskId, menuTaskId }) => ({
      activeTaskId,
      // What the operator does himself shows at once.
      handLane: pendingTaskId ? undefined : handLane,
      editingTaskId,
      menuTaskId,
    })),
  )
  const matching = useMemo(
    () => searchTasks(tasks, query, ({ claimedBy }) => seatName(page$.getState(), claimedBy)),
    [tasks, query],
  )
  const [shown, setShown] = useState<ShownLanes>(() => ({ query, hands, matching, lanes: arrange(matching) }))
  if (shown.matching === matching && shown.hands === hands) return shown

  const before = shown.lanes
  const isHeld = (lane: LaneId) => shown.query === query && isInHand(hands, lane, before[lane])
  const next = { query, hands, matching, lanes: arrange(matching, before, isHeld) }
  setShown(next)
  return next
}

/** A card can be dropped on any lane. Typing, or choosing from a menu, goes on in one. */
function isInHand({ activeTaskId, handLane, ...open }: Hands, lane: LaneId, cards: readonly Task[]): boolean {
  if (activeTaskId !== undefined || lane === handLane) return true
  return cards.some(({ id }) => id === open.editingTaskId || id === open.menuTaskId)
}
