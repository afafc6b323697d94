/*
 * Holds the password while it is typed, checks it, and sends it along with the very request that
 * was shown. The answer, or a failure of the call, becomes a presentation that goes to `onAnswer`,
 * and the parent decides by it whether the dialog stays.
 */
import { useState } from 'react'
import type { FormEvent } from 'react'
import type { LinuxAdministratorAuthorizationRequest } from '../../../../shared/ipc/records/hosts.ts'
import { getOrlendApi } from '../../../app/bridge.ts'
import { LinuxAdministratorAuthorizationDialog } from './authorization-dialog.tsx'
import { isValidLinuxAdministratorPassword, presentDeployResult } from './deploy-answer.ts'
import type { DeployPresentation } from './deploy-answer.ts'

interface DeployAuthorizationProps {
  request: LinuxAdministratorAuthorizationRequest
  /** Gets what came of it, perhaps another request. */
  onAnswer: (hostId: string, presentation: DeployPresentation) => void
  onCancel: () => void
}

/** Asks for an administrator's password and sends it once, with what it was asked for. */
export function DeployAuthorization({ request, onAnswer, onCancel }: DeployAuthorizationProps) {
  const [password, setPassword] = useState('')
  const [error, setError] = useState('')
  const [busy, setBusy] = useState(false)

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    // Empties the field before anything can fail, so every further attempt needs the password
    // typed again. `password` still holds the typed text for the rest of this call.
    setPassword('')
    if (!isValidLinuxAdministratorPassword(password)) {
      return setError('Enter an administrator password without line breaks.')
    }
    const deploy = getOrlendApi()?.hostsDeployRemote
    if (!deploy) return setError('Deploy Remote API unavailable.')
    setError('')
    setBusy(true)
    const id = request.hostId
    // A rejected call gets fixed words in place of its error, and the two lines below run either
    // way.
    const presentation = await deploy({ id, authorization: { request, password } }).then(
      (answer) => presentDeployResult(id, answer, true),
      (): DeployPresentation => ({
        line: 'Administrator authorization failed.',
        notice: { kind: 'error', message: `${id}: administrator authorization failed` },
      }),
    )
    // Another request keeps this component in place, and without this its field and buttons would
    // stay locked.
    setBusy(false)
    onAnswer(id, presentation)
  }
  return (
    <LinuxAdministratorAuthorizationDialog
      request={request}
      password={password}
      error={error}
      busy={busy}
      onPasswordChange={setPassword}
      onCancel={onCancel}
      onSubmit={(event) => void submit(event)}
    />
  )
}
