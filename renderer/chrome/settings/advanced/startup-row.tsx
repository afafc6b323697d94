import { useEffect, useState } from 'react'
import type { LoginItemResult } from '../../../../shared/ipc/records/application.ts'
import { messageOf } from '../../../../shared/message-of.ts'
import { getOrlendApi } from '../../../app/bridge.ts'
import { Toggle } from '../../../ui/toggle.tsx'
import { FieldRow } from '../field-row.tsx'
import { Notice } from '../notes.tsx'

/** Whether the application starts with the user's session. Only macOS lets it decide that. */
export function StartupRow() {
  const [provider, setProvider] = useState(likelyProvider)
  const [openAtLogin, setOpenAtLogin] = useState(false)
  const [busy, setBusy] = useState(true)
  const [error, setError] = useState('')

  const show = (answer: LoginItemResult | string) => {
    setBusy(false)
    if (typeof answer === 'string') return setError(answer)
    setProvider(answer.provider)
    setError(answer.ok ? '' : answer.message)
    if (answer.ok) setOpenAtLogin(answer.state.openAtLogin)
  }
  useEffect(() => void answerOf(getOrlendApi()?.loginItemGet?.()).then(show), [])
  const change = (wanted: boolean) => {
    setBusy(true)
    void answerOf(getOrlendApi()?.loginItemSet?.(wanted)).then(show)
  }

  return (
    <>
      {provider === undefined || provider === 'apple-login-items' ? (
        <FieldRow label="Start Orlend Ruvoded at login" hint="macOS Login Items">
          <Toggle
            aria-label="Start Orlend Ruvoded at login"
            checked={openAtLogin}
            disabled={busy}
            onChange={({ target }) => change(target.checked)}
          />
        </FieldRow>
      ) : provider === 'systemd-supervision' ? (
        <FieldRow label="Startup" hint="Remotes on Linux run as a systemd user service.">
          <span aria-label="Systemd user supervision">systemd user</span>
        </FieldRow>
      ) : (
        <FieldRow label="Startup" hint="Not available on this platform.">
          unavailable
        </FieldRow>
      )}
      {/* Elsewhere than on a Mac it is no failure that there are no login items. */}
      <Notice notice={{ kind: provider === 'apple-login-items' ? 'error' : 'status', message: error }} />
    </>
  )
}

/** The answer takes a moment, and the row should not change its face when it comes. */
const likelyProvider = (): LoginItemResult['provider'] | undefined =>
  getOrlendApi()?.platform === 'linux' ? 'systemd-supervision' : undefined

/** What was answered, or why nothing was. */
async function answerOf(call: Promise<LoginItemResult> | undefined): Promise<LoginItemResult | string> {
  return call ? call.catch(messageOf) : 'Login item API unavailable.'
}
