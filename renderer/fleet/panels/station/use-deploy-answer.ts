/*
 * Asks the bridge whether deploying to Remotes is allowed and keeps the reply as component state.
 * Until a reply arrives, or when the call fails, the hook answers that it is not.
 */
import { useEffect, useState } from 'react'
import { getOrlendApi } from '../../../app/bridge.ts'
import { usePageState } from '../../../app/state.ts'

/** Whether the application may be installed on Remotes from here, and if not, why. */
export interface DeployAnswer {
  readonly isEnabled: boolean
  readonly refusal?: string
}

const NO_ANSWER: DeployAnswer = { isEnabled: false }

export function useDeployAnswer(hostId: string): DeployAnswer {
  const remoteManagedInstalls = usePageState((state) => state.settings.fleet.remoteManagedInstalls)
  const role = usePageState((state) => state.settings.station.role)
  const [answer, setAnswer] = useState(NO_ANSWER)
  useEffect(() => {
    let isCurrent = true
    // A reply may arrive after the host, setting or role has changed, or after unmounting. The
    // cleanup clears `isCurrent`, so such a late reply is dropped.
    const take = (next: DeployAnswer) => void (isCurrent && setAnswer(next))
    getOrlendApi()
      ?.hostsDeployCapabilities?.()
      .then(
        (told) => {
          if (!told.ok) return take(NO_ANSWER)
          const refusal = told.detail.deployRemote
          take({ isEnabled: told.effective.deployRemote, ...(refusal && { refusal }) })
        },
        () => take(NO_ANSWER),
      )
    return () => void (isCurrent = false)
  }, [hostId, remoteManagedInstalls, role])
  return answer
}
