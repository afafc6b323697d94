/*
 * Ties together the list of machines, the editor below it and the dialog for an administrator's
 * password. useHosts carries out the calls and keeps the list, the busy flag, the lines and the
 * notice; this section keeps which host is edited and which request is open. A deployment goes
 * from a card through `deploy` to `present`, which may open the dialog, and the dialog's answer
 * comes back through `present` again. The typed draft lives outside the component, in
 * `unsentMachine`.
 */
import { useEffect, useState } from 'react'
import type {
  LinuxAdministratorAuthorizationRequest,
  DeployCapabilities,
  RemoteHost,
} from '../../../../shared/ipc/records/hosts.ts'
import { getOrlendApi } from '../../../app/bridge.ts'
import { patchSettings } from '../../../app/settings.ts'
import { usePageState } from '../../../app/state.ts'
import { unsentMachine } from '../../../app/unsent-text.ts'
import { Note, Notice } from '../notes.tsx'
import { ToggleSetting } from '../setting-rows.tsx'
import { DeployAuthorization } from './deploy-authorization.tsx'
import type { DeployPresentation } from './deploy-answer.ts'
import { HostCard } from './host-card.tsx'
import { draftOf, emptyHostDraft, hostFrom } from './host-draft.ts'
import type { HostDraft } from './host-draft.ts'
import { HostEditor } from './host-editor.tsx'
import css from './hosts-section.module.css'
import { useHosts } from './use-hosts.ts'

/** The machines that this station knows. */
export function HostsSection() {
  const { role, hostId } = usePageState((state) => state.settings.station)
  const isCenter = role === 'command-center'
  const remoteManagedInstalls = usePageState((state) => state.settings.fleet.remoteManagedInstalls)
  const deployments = useDeployCapabilities(remoteManagedInstalls)
  // Falsy until the capabilities have come, and also when they could not be had. The cards then
  // get no `onDeploy` and show no button for it.
  const canDeploy = deployments?.ok && deployments.effective.deployRemote
  const registry = useHosts()
  const { hosts, busy } = registry
  // A Remote stands in its own list twice: as this machine, and as its Ruvoded Center calls it.
  const shown = role === 'remote' ? hosts.filter(({ id }) => id !== hostId) : hosts
  // Stays the host as it was when "edit" was pressed, and undefined means that a new one is being
  // added. hostFrom takes from it the fields that the editor does not show.
  const [edited, setEdited] = useState<RemoteHost>()
  // Kept under the id of the edited host, or under an empty key for a new machine, so the two
  // drafts do not mix.
  const [typed, setTyped] = unsentMachine.useText(edited?.id ?? '')
  // What was typed wins over the stored host, and the stored host over an empty draft. The text is
  // JSON because `onChange` below stores the whole draft as one string.
  const draft: HostDraft = typed ? JSON.parse(typed) : edited ? draftOf(edited) : emptyHostDraft()
  // The dialog is open exactly as long as this is set.
  const [request, setRequest] = useState<LinuxAdministratorAuthorizationRequest>()

  // Lets go of the typed text along with the edited host. Text left behind would win over the
  // stored host the next time that this host is edited.
  const finish = () => {
    setTyped()
    setEdited(undefined)
  }
  const save = async () => {
    const host = hostFrom(draft, hosts, edited)
    // A string is the reason why the draft makes no host; it is shown and nothing is saved. The
    // editor is cleared only after a save that worked, so after a refusal the operator can go on
    // from the same text.
    if (typeof host === 'string') registry.fail(host)
    else if (await registry.save(host, edited !== undefined)) finish()
  }
  const remove = async (id: string) => {
    // Removing some other machine, or failing to remove this one, leaves the open draft alone.
    if ((await registry.remove(id)) && edited?.id === id) finish()
  }
  // Takes the first answer to a deployment as well as the one after a password. A request for an
  // administrator comes without a notice, so the notice before it stays.
  const present = (id: string, { line, notice, request: next }: DeployPresentation) => {
    registry.say(id, line)
    if (notice) registry.setNotice(notice)
    // Set even when there is none: that closes the dialog after a final answer, while another
    // request keeps it open.
    setRequest(next)
  }
  const deploy = async (id: string) => present(id, await registry.deploy(id))

  return (
    <>
      <ToggleSetting
        label="Allow remote managed installs"
        hint="Fleet kill-switch for deploying Orlend to enrolled Remotes. Off by default; main re-gates every invoke."
        value={remoteManagedInstalls}
        store={(value) => patchSettings({ fleet: { remoteManagedInstalls: value } })}
      />
      <HostsNote isCenter={isCenter} missing={deployments?.ok === false && deployments.message} />
      {registry.loading ? (
        <Note>Loading hosts…</Note>
      ) : (
        <ul aria-label="Configured hosts" className={css.hosts}>
          {shown.map((host) => (
            <HostCard
              key={host.id}
              host={host}
              line={registry.lines[host.id]}
              busy={busy}
              isCenter={isCenter}
              onTest={() => registry.test(host.id)}
              onEnroll={() => registry.enroll(host.id)}
              onDeploy={canDeploy ? () => void deploy(host.id) : undefined}
              onEdit={() => setEdited(host)}
              onRemove={() => void remove(host.id)}
            />
          ))}
        </ul>
      )}
      <HostEditor
        draft={draft}
        editingId={edited?.id}
        busy={busy}
        onChange={(next) => setTyped(JSON.stringify(next))}
        onSave={() => void save()}
        onCancel={finish}
      />
      <Notice notice={registry.notice} />
      {request && (
        <DeployAuthorization request={request} onAnswer={present} onCancel={() => setRequest(undefined)} />
      )}
    </>
  )
}

interface HostsNoteProps {
  isCenter: boolean
  /** Why this station can do nothing with other machines, where that is so. */
  missing: string | false
}

/**
 * The advice on SSH is for every station; the sentence on enrolling appears only on a center, and
 * the last one only where `missing` has a text.
 */
function HostsNote({ isCenter, missing }: HostsNoteProps) {
  return (
    <Note>
      Use an SSH config <code>Host</code> alias, <code>user@hostname</code>, or an IPv6 literal. Configure
      custom ports in <code>~/.ssh/config</code>. Agent keys for Hermes use the host id (or optional hermes
      id). Expand <b>Services</b> on a host to list its served URLs and open them as canvas pages.
      {isCenter &&
        ' On Ruvoded Center: Enroll fresh Remote stages station role on a pristine target (manual .deb install first). Managed package deploy remains release-gated.'}
      {missing && <strong className={css.missing}>Other machines: {missing}</strong>}
    </Note>
  )
}

/** What this release, and the switch of this section, let the operator deploy. */
function useDeployCapabilities(remoteManagedInstalls: boolean): DeployCapabilities | undefined {
  const [capabilities, setCapabilities] = useState<DeployCapabilities>()
  // Asks again whenever the switch changes, because what may be deployed depends on it. Until the
  // new answer comes the old one stays in use, and a call that fails leaves it as it was.
  useEffect(() => {
    getOrlendApi()
      ?.hostsDeployCapabilities?.()
      .then(setCapabilities, () => undefined)
  }, [remoteManagedInstalls])
  return capabilities
}
