import { DEFAULT_STATION_HOST_ID } from '../../../../shared/canvas/station-hosts.ts'
import { HOST_CAPABILITIES } from '../../../../shared/ipc/records/hosts.ts'
import type { HostCapability, RemoteHost } from '../../../../shared/ipc/records/hosts.ts'

/** What stands in the fields of the host editor. */
export interface HostDraft extends Readonly<Record<HostCapability, boolean>> {
  readonly id: string
  readonly label: string
  readonly endpoint: string
  readonly hermesId: string
}

export const emptyHostDraft = (): HostDraft => ({
  id: '',
  label: '',
  endpoint: '',
  terminal: true,
  browser: false,
  herdr: false,
  hermes: true,
  hermesId: '',
})

export function draftOf({ id, label, sshEndpoint = '', capabilities, hermesId = '' }: RemoteHost): HostDraft {
  const has = (capability: HostCapability) => capabilities.includes(capability)
  return {
    id,
    label,
    endpoint: sshEndpoint,
    terminal: has('terminal'),
    browser: has('browser'),
    herdr: has('herdr'),
    hermes: has('hermes'),
    hermesId,
  }
}

/** The host that the draft describes, or why there is none. */
export function hostFrom(
  draft: HostDraft,
  hosts: readonly RemoteHost[],
  edited: RemoteHost | undefined,
): RemoteHost | string {
  const id = draft.id.trim()
  const sshEndpoint = draft.endpoint.trim()
  const hermesId = draft.hermesId.trim()
  const capabilities = HOST_CAPABILITIES.filter((capability) => draft[capability])
  if (!id || !sshEndpoint) return 'Host id and SSH endpoint are required.'
  if (capabilities.length === 0) return 'Enable at least one host capability.'
  if (id === DEFAULT_STATION_HOST_ID) return `Id "${id}" is reserved.`
  // The registry would put the new machine in the place of the old one.
  if (!edited && hosts.some((host) => host.id === id)) return `duplicate host id: ${id}`
  return {
    ...keptOf(edited),
    id,
    label: draft.label.trim() || id,
    kind: 'remote',
    sshEndpoint,
    capabilities,
    ...(hermesId && { hermesId }),
  }
}

/** The registry replaces a host as a whole: what this editor does not show has to go along. */
function keptOf(host: RemoteHost | undefined) {
  const { sshIdentityFile, sshHostKeyPolicy, appearance } = host ?? {}
  return {
    ...(sshIdentityFile && { sshIdentityFile }),
    ...(sshHostKeyPolicy && { sshHostKeyPolicy }),
    ...(appearance && { appearance }),
  }
}
