import { useEffect, useState } from 'react'
import type { AgentIdentity } from '../../../shared/ipc/records/chat.ts'
import { getOrlendApi } from '../../app/bridge.ts'

/** One question for each key and page life; a failure counts as "none". */
function askedOnce<Answer>(ask: (key: string) => Promise<Answer | null> | undefined) {
  const answers = new Map<string, Promise<Answer | null>>()
  return (key: string): Promise<Answer | null> => {
    const known = answers.get(key) ?? (ask(key) ?? Promise.resolve(null)).catch(() => null)
    answers.set(key, known)
    return known
  }
}

/** A data URI. */
export const getAgentAvatar = askedOnce<string>((key) => getOrlendApi()?.agentAvatar?.(key))
export const getAgentIdentity = askedOnce<AgentIdentity>((key) => getOrlendApi()?.agentIdentity?.(key))

/** What the main process says of an agent; nothing until it answers, and when it fails. */
export function useAgentAnswer<Answer>(
  agentKey: string,
  ask: (key: string) => Promise<Answer | null>,
): Answer | undefined {
  const [held, setHeld] = useState<{ readonly key: string; readonly answer: Answer | null }>()
  useEffect(() => {
    if (!agentKey) return
    let current = true
    void ask(agentKey).then((answer) => current && setHeld({ key: agentKey, answer }))
    return () => {
      current = false
    }
  }, [agentKey, ask])
  return (held?.key === agentKey && held.answer) || undefined
}
