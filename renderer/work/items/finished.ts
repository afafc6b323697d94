import { useEffect, useState } from 'react'
import { isTerminalTaskState } from '../../../shared/work/task-states.ts'
import type { Task } from '../../../shared/work/types.ts'
import { isInShort } from '../../../shared/work/without-thread.ts'
import { getOrlendApi } from '../../app/bridge.ts'
import { canvasExternalReload } from '../../app/document/external-reload.ts'
import { canvasName } from './work-calls.ts'

/** For an open list: until then the canvas has of finished items only what their card shows. */
export function useWholeList(nodeId: string, items: readonly Task[]): void {
  const isShort = items.some(isInShort)
  useEffect(() => {
    if (isShort) void canvasExternalReload.openList(nodeId)
  }, [isShort, nodeId])
}

/** What was said about an item. Of a finished one it is read now; until then, what was known of it stays. */
export function useHistory(nodeId: string, item: Task): Task['history'] | 'asked' | 'missing' {
  const isFinished = isTerminalTaskState(item.state)
  const [history, setHistory] = useState<ReturnType<typeof useHistory>>(isFinished ? 'asked' : item.history)
  if (!isFinished && history !== item.history) setHistory(item.history)
  useEffect(() => {
    if (!isFinished) return
    const asking = getOrlendApi()?.workTask?.(canvasName(), nodeId, item.id)
    Promise.resolve(asking).then(
      (found) => setHistory(found?.history ?? 'missing'),
      () => setHistory('missing'),
    )
  }, [isFinished, nodeId, item])
  return history
}
