/*
 * Lays out the detail of one Remote as a column of sections: identity, connectivity, software
 * update, signature and operations. The host record supplies what is stored about the machine,
 * while the probe supplies what its last test found and may be undefined. The deploy answer is
 * fetched here and handed down, so the update section and the operations work from the same one.
 */
import type { RemoteHost } from '../../../../shared/ipc/records/hosts.ts'
import type { FleetProbe } from '../../../app/state.ts'
import { Chip } from '../../../ui/captions.tsx'
import { CAPABILITY_TONE } from '../../catalog.ts'
import { DetailSection, Facts } from '../detail-parts.tsx'
import { Connectivity } from './connectivity.tsx'
import { tellFailure } from './host-operations.ts'
import { Operations } from './operations.tsx'
import { Signature } from './signature.tsx'
import { SoftwareUpdate } from './software-update.tsx'
import css from './station-detail.module.css'
import { useDeployAnswer } from './use-deploy-answer.ts'

/** Everything about one Remote, and what can be done with it. */
export function StationDetail({ host, probe }: { host: RemoteHost; probe: FleetProbe | undefined }) {
  const deploy = useDeployAnswer(host.id)
  const { id, kind, sshEndpoint, hermesId, capabilities } = host
  // The hermes row is left out when there is no id, and a capability without a tone of its own
  // gets "steel". `isNew` holds only when the probe names "configure" as its next step; an
  // undefined probe gives false.
  return (
    <>
      <DetailSection title="Identity">
        <Facts
          facts={[
            ['endpoint', sshEndpoint || '—'],
            ['kind', kind],
            ...(hermesId ? ([['hermes id', hermesId]] as const) : []),
          ]}
        />
        <div className={css.chips}>
          {capabilities.map((capability) => (
            <Chip key={capability} tone={CAPABILITY_TONE[capability] ?? 'steel'}>
              {capability}
            </Chip>
          ))}
        </div>
      </DetailSection>
      <Connectivity hostId={id} probe={probe} />
      <SoftwareUpdate probe={probe} deploy={deploy} />
      <Signature host={host} onError={(message) => tellFailure(id, message, 'appearance')} />
      <Operations
        hostId={id}
        deploy={deploy}
        isNew={probe !== undefined && 'next' in probe && probe.next === 'configure'}
      />
    </>
  )
}
