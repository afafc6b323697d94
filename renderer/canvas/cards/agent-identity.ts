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
