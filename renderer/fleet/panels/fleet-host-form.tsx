/*
 * Renders the dialog that enrols a remote machine and keeps its fields in local state. A submit
 * trims the two texts, has them checked and sent to addHost, reads the fleet anew and only then
 * closes the dialog. Whatever throws on the way ends as one alert line in the form, which stays
 * open with what was typed.
 */
import { useState } from 'react'
import type { FormEvent } from 'react'
import { HOST_CAPABILITIES } from '../../../shared/ipc/records/hosts.ts'
import type { HostCapability } from '../../../shared/ipc/records/hosts.ts'
import { messageOf } from '../../../shared/message-of.ts'
import { plainReason } from '../../app/document/values.ts'
import { addHost, refreshFleet } from '../../app/fleet.ts'
import { Button } from '../../ui/button.tsx'
import { Eyebrow } from '../../ui/captions.tsx'
import dialog from '../../ui/dialog.module.css'
import { FieldLabel, Input } from '../../ui/fields.tsx'
import { FocusSurface } from '../../ui/focus-surface.tsx'
import { activateOnPointerUp } from '../activate.ts'
import { slugifyHostId } from '../catalog.ts'
import css from './fleet-host-form.module.css'

interface FleetHostFormProps {
  initialLabel?: string
  initialEndpoint?: string
  onClose: () => void
}

/** Adds a machine that is reached over SSH. */
export function FleetHostForm({ initialLabel = '', initialEndpoint = '', onClose }: FleetHostFormProps) {
  const [label, setLabel] = useState(initialLabel)
  const [endpoint, setEndpoint] = useState(initialEndpoint)
  const [chosen, setChosen] = useState<readonly HostCapability[]>(['terminal', 'browser'])
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')

  // Builds a new array, since state must not be changed in place. A capability chosen again goes
  // to the end: from terminal, browser, two presses on terminal give browser, terminal. That order
  // is sent as it is.
  const toggle = (capability: HostCapability) =>
    setChosen(
      chosen.includes(capability) ? chosen.filter((one) => one !== capability) : [...chosen, capability],
    )
  const submit = async (event: FormEvent) => {
    event.preventDefault()
    // Drops a submit that comes while an earlier save is still waiting, so a host is not sent
    // twice.
    if (busy) return
    setBusy(true)
    setError('')
    try {
      await save(label.trim(), endpoint.trim(), chosen)
      await refreshFleet()
      onClose()
    } catch (cause) {
      setError(plainReason(messageOf(cause)))
    } finally {
      // Also runs after a failure, otherwise the save button would stay disabled and nobody could
      // try again.
      setBusy(false)
    }
  }

  return (
    <FocusSurface label="Add remote host" measure="form" height="fit" layer="detail" onClose={onClose}>
      <form className={dialog.dialog} onSubmit={(event) => void submit(event)}>
        <h2>{initialLabel ? 'Enroll this machine' : 'Add remote host'}</h2>
        <FieldLabel>
          label
          <Input
            autoFocus
            aria-label="Host label"
            placeholder="mac-mini"
            value={label}
            onChange={({ target }) => setLabel(target.value)}
          />
        </FieldLabel>
        <FieldLabel>
          ssh endpoint
          <Input
            aria-label="Host endpoint"
            placeholder="user@host or ssh config alias"
            spellCheck={false}
            value={endpoint}
            onChange={({ target }) => setEndpoint(target.value)}
          />
        </FieldLabel>
        <div className={css.capabilities}>
          <Eyebrow>capabilities</Eyebrow>
          <div role="group" aria-label="Host capabilities">
            {HOST_CAPABILITIES.map((capability) => {
              const isChosen = chosen.includes(capability)
              return (
                <Button
                  key={capability}
                  variant={isChosen ? 'primary' : 'chrome'}
                  aria-pressed={isChosen}
                  {...activateOnPointerUp(() => toggle(capability))}
                >
                  {capability}
                </Button>
              )
            })}
          </div>
        </div>
        {error && <p role="alert">{error}</p>}
        <footer>
          <Button {...activateOnPointerUp(onClose)}>cancel</Button>
          <Button type="submit" variant="primary" disabled={busy}>
            {busy ? 'saving…' : 'save host'}
          </Button>
        </footer>
      </form>
    </FocusSurface>
  )
}

/**
 * Every refusal is thrown, so the submit handler has a single way of failing. The id comes from
 * the label if that has a Latin letter or a digit, else from the endpoint: "Подвал" with the
 * endpoint "elsewhere" gets the id "elsewhere".
 */
async function save(label: string, sshEndpoint: string, capabilities: readonly HostCapability[]) {
  // The texts arrive trimmed, so a label of blanks counts as empty here.
  if (!label || !sshEndpoint) throw new Error('Label and SSH endpoint are required.')
  if (capabilities.length === 0) throw new Error('Enable at least one host capability.')
  // Of a name without Latin letters nothing would be left.
  const id = slugifyHostId(/[a-z\d]/i.test(label) ? label : sshEndpoint)
  const answer = await addHost({ id, label, kind: 'remote', sshEndpoint, capabilities })
  // A refusal by addHost, such as a duplicate id, comes back as an answer and does not throw by
  // itself. Without this line the dialog would close as if the host had been saved.
  if (!answer.ok) throw new Error(answer.message || 'Save failed.')
}
