import { useState } from 'react'
import type { RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import { distinctHosts, useHostList } from '../../cards/host-options.ts'
import { FieldLabel } from '../../ui/fields.tsx'
import { Select } from '../../ui/select.tsx'

interface HostSelectProps {
  caption: string
  'aria-label': string
  host: string
  /** Which of the registered machines can be picked. */
  offers?: (host: RemoteHost) => boolean
  onPick: (host: string) => void
}

/** The machine that a node belongs to. One that is no longer registered stays in the list. */
export function HostSelect({ caption, host, offers = () => true, onPick, ...rest }: HostSelectProps) {
  const [hosts, setHosts] = useState<readonly RemoteHost[]>()
  useHostList(setHosts, host)
  const known = distinctHosts(hosts ?? [])
    .filter(offers)
    .map(({ id, label }) => ({ value: id, label: !label || label === id ? id : `${label} (${id})` }))
  const isKnown = known.some(({ value }) => value === host)
  const own = { value: host, label: hosts ? `${host} (unavailable)` : host }
  return (
    <FieldLabel>
      {caption}
      <Select value={host} options={isKnown ? known : [own, ...known]} onChange={onPick} {...rest} />
    </FieldLabel>
  )
}
