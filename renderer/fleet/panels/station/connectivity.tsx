/*
 * Renders the connectivity section of an enrolled machine from its last probe: a status line,
 * advice for the next step, the probe's detail and the protocol facts. The probe is only read
 * here; the test button starts a new one through probeHost, and its outcome comes back as a
 * changed prop. When configuring is the next step, a configure button joins the test button, and
 * the line below reports on that operation alone.
 */
import type {
  StationProtocolDiagnostics,
  StationProtocolObservation,
} from '../../../../shared/ipc/records/hosts.ts'
import { probeHost } from '../../../app/fleet.ts'
import type { FleetProbe } from '../../../app/state.ts'
import { Button } from '../../../ui/button.tsx'
import { StatusDot } from '../../../ui/captions.tsx'
import { activateOnPointerUp } from '../../activate.ts'
import { isDoneThere, reachabilityLine } from '../../probe-text.ts'
import { DetailSection, Facts } from '../detail-parts.tsx'
import type { Fact } from '../detail-parts.tsx'
import { ConfigureButton, OperationLine } from './operation-parts.tsx'
import css from './connectivity.module.css'

/** What the last test of the line to a Remote has told, and a new one. */
export function Connectivity({ hostId, probe }: { hostId: string; probe: FleetProbe | undefined }) {
  const { text, detail, tone } = reachabilityLine(probe)
  const isProbing = probe?.status === 'probing'
  // Not every kind of probe has these fields, so the "in" checks are needed before TypeScript lets
  // them be read. Without a probe both stay undefined and their parts are left out.
  const step = probe && 'next' in probe ? probe.next : undefined
  const protocol = probe && 'protocol' in probe ? probe.protocol : undefined
  return (
    <DetailSection title="Connectivity">
      <p role="status" className={css.line} data-tone={tone}>
        <StatusDot tone={tone} pulse={isProbing} />
        {text}
      </p>
      {step === 'configure' && (
        <p>This machine answers. One step makes it a Remote of this Ruvoded Center.</p>
      )}
      {step === 'install' && <p>Install Orlend there first, then test the link again.</p>}
      {step === 'start' && <p>Start Orlend there, then test the link again.</p>}
      {detail && (
        <details className={css.detail} open={probe?.status === 'unreachable' || isDoneThere({ next: step })}>
          <summary>Probe detail</summary>
          <p>{detail}</p>
        </details>
      )}
      {protocol && <Facts facts={protocolFacts(protocol)} />}
      <div className={css.buttons}>
        {step === 'configure' && <ConfigureButton hostId={hostId} isFirstTime />}
        <Button disabled={isProbing} {...activateOnPointerUp(() => void probeHost(hostId))}>
          {isProbing ? 'probing…' : 'Test link'}
        </Button>
      </div>
      <OperationLine hostId={hostId} of={['configure']} />
    </DetailSection>
  )
}

function protocolFacts(protocol: StationProtocolObservation): readonly Fact[] {
  const { compatibility, negotiatedProtocol, legacy, local, peer } = protocol
  // Version 3 of a compatible legacy peer reads "3 · compatible · legacy".
  const agreed = `${negotiatedProtocol} · ${compatibility}${legacy ? ' · legacy' : ''}`
  // If an update is required, no agreed version is shown. Without local diagnostics the two local
  // rows are left out, while the two Remote rows stay and say that the peer sent none.
  return [
    ['protocol', compatibility === 'update-required' ? 'update required' : agreed],
    ...(local
      ? ([
          ['local app / schema', versionsOf(local)],
          ['local support', supportOf(local)],
        ] as const)
      : []),
    ['Remote app / schema', peer ? versionsOf(peer) : 'legacy peer · diagnostics unavailable'],
    ['Remote support', peer ? supportOf(peer) : 'protocol 2 inferred'],
  ]
}

const versionsOf = ({ appVersion, stateSchemaVersion }: StationProtocolDiagnostics) =>
  `${appVersion} / ${stateSchemaVersion}`

/**
 * A station compatible from 2 that prefers 4 and warns below 3 reads "2–4 · warn below 3".
 */
const supportOf = ({ support: { compatibleFrom, preferred, warnBelow } }: StationProtocolDiagnostics) =>
  `${compatibleFrom}–${preferred} · warn below ${warnBelow}`
