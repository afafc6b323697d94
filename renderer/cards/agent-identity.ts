import { useEffect, useState } from 'react'
import { findFreshEntity } from '../../shared/canvas/snapshots.ts'
import type { AgentIdentity } from '../../shared/ipc/records/chat.ts'
import { getOrlendApi } from '../app/bridge.ts'
import { usePageState } from '../app/state.ts'

/** What was found holds for the life of the page. A machine that was away may know more the next time. */
function askedOnce<Answer>(ask: (key: string) => Promise<Answer | null> | undefined) {
  const answers = new Map<string, Promise<Answer | null>>()
  return (key: string): Promise<Answer | null> => {
    const known = answers.get(key)
    if (known) return known
    const answer = (ask(key) ?? Promise.resolve(null)).catch(() => null)
    answers.set(key, answer)
    void answer.then((found) => found === null && answers.delete(key))
    return answer
  }
}

/** A data URI. */
export const getAgentAvatar = askedOnce<string>((key) => getOrlendApi()?.agentAvatar?.(key))
export const getAgentIdentity = askedOnce<AgentIdentity>((key) => getOrlendApi()?.agentIdentity?.(key))

/** What the main process says of an agent; nothing until it answers, and when it fails. Asks again once it is back. */
export function useAgentAnswer<Answer>(
  agentKey: string,
  ask: (key: string) => Promise<Answer | null>,
): Answer | undefined {
  const [held, setHeld] = useState<{ readonly key: string; readonly answer: Answer | null }>()
  const isThere = usePageState(
    ({ snapshots }) => findFreshEntity(snapshots, 'hermes', agentKey) !== undefined,
  )
  useEffect(() => {
    if (!agentKey) return
    let current = true
    void ask(agentKey).then((answer) => current && setHeld({ key: agentKey, answer }))
    return () => {
      current = false
    }
  }, [agentKey, ask, isThere])
  return (held?.key === agentKey && held.answer) || undefined
}
