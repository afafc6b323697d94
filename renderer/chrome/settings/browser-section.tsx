/*
 * Sets the limit of warm browser sessions and lets the user wipe a browser profile. Profiles reads
 * the list on mount; the button on a row selects that profile and opens ConfirmWipe, which lets
 * the wipe through only once the id has been typed. A wipe that succeeds closes the confirmation
 * and, if the removal is complete, reads the list again. Results and failures share one notice.
 */
import { useEffect, useState } from 'react'
import type { BrowserProfileRow } from '../../../shared/ipc/records/browser.ts'
import { BROWSER_MAX_WARM_SESSIONS_HARD } from '../../../shared/settings/bounds.ts'
import { getOrlendApi } from '../../app/bridge.ts'
import { patchSettings } from '../../app/settings.ts'
import { usePageState } from '../../app/state.ts'
import { Button } from '../../ui/button.tsx'
import { Input } from '../../ui/fields.tsx'
import css from './browser-section.module.css'
import { Notice } from './notes.tsx'
import type { SectionNotice } from './notes.tsx'
import { NumberSetting } from './setting-rows.tsx'

export function BrowserSection() {
  const { maxWarmSessions } = usePageState((state) => state.settings.browser)
  return (
    <>
      <NumberSetting
        label="Max warm sessions"
        hint={`concurrent warm browser pages (hard ceiling ${BROWSER_MAX_WARM_SESSIONS_HARD})`}
        min={1}
        max={BROWSER_MAX_WARM_SESSIONS_HARD}
        value={maxWarmSessions}
        store={(value) => patchSettings({ browser: { maxWarmSessions: value } })}
      />
      <Profiles />
    </>
  )
}

function Profiles() {
  const [profiles, setProfiles] = useState<readonly BrowserProfileRow[]>([])
  const [loading, setLoading] = useState(true)
  // The id of the profile that awaits confirmation; undefined means that no confirmation is open.
  const [selected, setSelected] = useState<string>()
  const [busy, setBusy] = useState(false)
  const [notice, setNotice] = useState<SectionNotice>()
  const fail = (message: string) => setNotice({ kind: 'error', message })

  // A string is a reason and leaves the profiles already shown in place; a list replaces them.
  const show = (answer: readonly BrowserProfileRow[] | string) => {
    if (typeof answer === 'string') fail(answer)
    else setProfiles(answer)
    setLoading(false)
  }
  useEffect(() => void readProfiles().then(show), [])

  const wipe = async (profileId: string) => {
    const call = getOrlendApi()?.browserWipeProfile
    if (!call) return fail('Browser profile wipe API unavailable.')
    setBusy(true)
    setNotice(undefined)
    try {
      // The id goes along twice, as the target and as its confirmation. The comparison with the
      // typed text has happened before, in ConfirmWipe.
      const answer = await call({ profileId, confirmation: profileId })
      // The selection is kept after a refusal, so the confirmation stays open for another try;
      // finally still resets busy.
      if (!answer.ok) return fail(answer.message || 'Profile wipe failed.')
      // Only 'complete' counts as done. Any other value asks for a restart, and the list is not
      // read again.
      const isComplete = answer.data.recovery === 'complete'
      setNotice({
        kind: 'success',
        message: isComplete
          ? `Profile ${profileId} wiped. Storage removal is complete.`
          : `Profile ${profileId} is isolated. Restart Orlend to finish disk removal.`,
      })
      setSelected(undefined)
      // Runs after the success notice, so a failed reading replaces it with its own message. Busy
      // lasts until the list is in.
      if (isComplete) show(await readProfiles())
    } catch {
      fail('Profile wipe failed.')
    } finally {
      setBusy(false)
    }
  }

  return (
    <div role="group" aria-label="Browser profiles" className={css.profiles}>
      <h3>Profiles</h3>
      <p>Wiping removes cookies, site storage, and sessions for one profile.</p>
      {loading && profiles.length === 0 && <p>loading profiles…</p>}
      {!loading && profiles.length === 0 && <p>No browser profiles available.</p>}
      {profiles.map((profile) => (
        <div key={profile.id} className={css.profile}>
          <span>
            <strong>{profile.label || profile.id}</strong>
            <small>
              {profile.id}
              {profile.default && ' · default'}
            </small>
          </span>
          <Button
            disabled={busy || profiles.length <= 1}
            onClick={() => {
              setSelected(profile.id)
              setNotice(undefined)
            }}
          >
            wipe…
          </Button>
        </div>
      ))}
      {selected !== undefined && (
        <ConfirmWipe
          key={selected}
          id={selected}
          busy={busy}
          onWipe={() => void wipe(selected)}
          onCancel={() => setSelected(undefined)}
        />
      )}
      <Notice notice={notice} />
    </div>
  )
}

/** The profiles, or why there are none to show. */
async function readProfiles(): Promise<readonly BrowserProfileRow[] | string> {
  // Failures come back as text instead of being thrown, so the callers need no catch; show tells
  // the two results apart by their type.
  const call = getOrlendApi()?.browserProfiles
  if (!call) return 'Browser profile API unavailable.'
  try {
    const answer = await call()
    return answer.ok ? answer.data : answer.message || 'Could not read profiles.'
  } catch {
    return 'Could not read profiles.'
  }
}

interface ConfirmWipeProps {
  id: string
  busy: boolean
  onWipe: () => void
  onCancel: () => void
}

/**
 * The wipe button opens only on an exact match with the id: case and spaces count.
 */
function ConfirmWipe({ id, busy, onWipe, onCancel }: ConfirmWipeProps) {
  // Begins empty for each profile, because the parent sets the id as key; text typed for one id
  // does not carry over to the next.
  const [typed, setTyped] = useState('')
  return (
    <div role="group" aria-label={`Confirm wipe ${id}`} className={css.confirm}>
      <strong>Wipe profile {id}</strong>
      <p>
        Type <code>{id}</code> to confirm. This cannot be undone.
      </p>
      <Input
        autoFocus
        autoComplete="off"
        spellCheck={false}
        aria-label={`Type ${id} to confirm profile wipe`}
        value={typed}
        onChange={({ target }) => setTyped(target.value)}
      />
      <footer>
        <Button disabled={busy} onClick={onCancel}>
          cancel
        </Button>
        <Button variant="danger" disabled={busy || typed !== id} onClick={onWipe}>
          {busy ? 'wiping…' : 'Wipe profile'}
        </Button>
      </footer>
    </div>
  )
}
