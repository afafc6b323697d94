/*
 * Shows what a deployment is about to do and takes the administrator's password for it. It keeps
 * no state of its own: password, error and busy come from the parent, and typing, cancelling and
 * submitting go back to it through callbacks. The identifiers and checksums are shown exactly as
 * they stand in the request, so that the operator can compare them before agreeing.
 */
import { useEffect, useRef } from 'react'
import type { FormEvent } from 'react'
import type { LinuxAdministratorAuthorizationRequest } from '../../../../shared/ipc/records/hosts.ts'
import { Button } from '../../../ui/button.tsx'
import { Eyebrow } from '../../../ui/captions.tsx'
import { FieldLabel, Input } from '../../../ui/fields.tsx'
import { FocusSurface } from '../../../ui/focus-surface.tsx'
import css from './authorization-dialog.module.css'
import { PASSWORD_MAX_LENGTH } from './deploy-answer.ts'

interface AuthorizationDialogProps {
  request: LinuxAdministratorAuthorizationRequest
  /**
   * The parent owns the text and can empty the field by setting this to an empty string.
   */
  password: string
  /**
   * Empty when there is nothing to say. The alert paragraph stays in the page even then, so that a
   * text put into it later is announced.
   */
  error: string
  /**
   * Locks the field and both buttons, and makes closing the surface do nothing.
   */
  busy: boolean
  onPasswordChange: (password: string) => void
  onCancel: () => void
  onSubmit: (event: FormEvent) => void
}

/** One password for one deployment, with everything that it will allow. */
export function LinuxAdministratorAuthorizationDialog({
  request,
  password,
  error,
  busy,
  onPasswordChange,
  onCancel,
  onSubmit,
}: AuthorizationDialogProps) {
  const field = useRef<HTMLInputElement>(null)
  // Runs on opening and again for each new request, because one answer can bring another request
  // while the dialog stays open. A disabled input cannot take the focus, so the parent has to lift
  // `busy` no later than it passes on the new request.
  useEffect(() => field.current?.focus(), [request])
  return (
    <FocusSurface
      label="Fresh administrator authorization"
      measure="form"
      height="fit"
      layer="detail"
      // While it waits for an answer it still takes the key, and keeps it from what is below.
      onClose={() => busy || onCancel()}
    >
      <form className={css.form} onSubmit={onSubmit}>
        <Eyebrow tone="amber">Deployment authorization</Eyebrow>
        <h2>Fresh administrator authorization</h2>
        <p>This fresh administrator authorization authorizes exactly one deployment: no retry/reuse.</p>
        <dl>
          <dt>Target id</dt>
          <dd>{request.hostId}</dd>
          <dt>SSH endpoint</dt>
          <dd>{request.endpoint}</dd>
          <dt>Version</dt>
          <dd>{request.version}</dd>
          <dt>Manifest SHA-256</dt>
          <dd>
            <code>{request.manifestSha256}</code>
          </dd>
          <dt>Deb SHA-256</dt>
          <dd>
            <code>{request.debSha256}</code>
          </dd>
          <dt>Inventory SHA-256</dt>
          <dd>
            <code>{request.inventorySha256}</code>
          </dd>
        </dl>
        <FieldLabel>
          Administrator password
          <Input
            ref={field}
            type="password"
            autoComplete="off"
            maxLength={PASSWORD_MAX_LENGTH}
            disabled={busy}
            value={password}
            onChange={({ target }) => onPasswordChange(target.value)}
          />
        </FieldLabel>
        <p role="alert" className={css.error}>
          {error}
        </p>
        <footer>
          <Button disabled={busy} onClick={onCancel}>
            cancel
          </Button>
          <Button type="submit" variant="primary" disabled={busy}>
            {busy ? 'authorizing…' : 'authorize deployment'}
          </Button>
        </footer>
      </form>
    </FocusSurface>
  )
}
