import { useEffect } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { messageOf } from '../../../../shared/message-of.ts'
import { getOrlendApi } from '../../../app/bridge.ts'
import { plainReason } from '../../../app/document/values.ts'
import { enrolHost, probeNewRemote, refreshFleet } from '../../../app/fleet.ts'

export type HostOperation = 'configure' | 'deploy' | 'remove'

export interface HostWork {
  /** Empty when nothing runs. */
  readonly busy: HostOperation | ''
  /** What the line is about. */
  readonly about: HostOperation | 'appearance'
  /** The last that was said to the operator, and whether it is bad news. */
  readonly line: string
  readonly failed: boolean
}

const AT_REST: HostWork = { busy: '', about: 'appearance', line: '', failed: false }

/** By host id. An operation takes minutes and outlives the panel that started it. */
const hostWork$ = createStore<{ readonly [hostId: string]: HostWork }>()(() => ({}))

const change = (id: string, work: Partial<HostWork>) =>
  hostWork$.setState((all) => ({ [id]: { ...(all[id] ?? AT_REST), ...work } }))

export const tellFailure = (id: string, line: string, about: HostWork['about']): void =>
  change(id, { about, line, failed: line !== '' })

/** For the panel that shows the machine. What has ended is forgotten with it. */
export function useHostWork(id: string): HostWork {
  useEffect(
    () => () => {
      if (!hostWork$.getState()[id]?.busy) change(id, AT_REST)
    },
    [id],
  )
  return useStore(hostWork$, (all) => all[id] ?? AT_REST)
}

export async function runHostOperation(id: string, operation: HostOperation): Promise<void> {
  const line = operation === 'deploy' ? 'deploying Orlend Remote — this can take a while…' : ''
  change(id, { busy: operation, about: operation, line, failed: false })
  try {
    change(id, { line: await OPERATIONS[operation](id) })
  } catch (cause) {
    tellFailure(id, plainReason(messageOf(cause)), operation)
  } finally {
    change(id, { busy: '' })
  }
}

/** Each answers what the operator is told when it went well. */
const OPERATIONS: { readonly [Name in HostOperation]: (id: string) => Promise<string> } = {
  async configure(id) {
    const answer = await enrolHost(id)
    if (!answer.ok) throw new Error(answer.detail || answer.message || 'configure failed')
    void probeNewRemote(answer.hostId ?? id)
    return answer.detail || 'configured as a Remote'
  },

  async deploy(id) {
    const answer = await getOrlendApi()?.hostsDeployRemote?.({ id })
    if (!answer) return ''
    if (answer.authorizationRequest) {
      return 'Administrator authorization required — finish the deploy from Settings → Hosts.'
    }
    if (!answer.ok) throw new Error(answer.detail || answer.message || 'deploy failed')
    return answer.detail || 'Remote deployed and ready'
  },

  async remove(id) {
    const answer = await getOrlendApi()?.hostsRemove?.(id)
    if (!answer) return ''
    if (!answer.ok) throw new Error(answer.message || 'remove failed')
    await refreshFleet()
    return ''
  },
}
