/*
 * Judges the parts of this installation and sums them up in one state. The caller supplies the
 * facts it already knows, while the terminal and the browser are tried out here, side by side and
 * under a time limit. A trial that fails or takes too long does not reject the assessment but
 * marks its parts as failed. The result can then be flattened into metadata texts.
 */
import { inTime } from '../../base/deadlines.ts'
import { installedBrowserProbe } from '../../browser/index.ts'
import { probeNativeTerminalReadiness } from '../../process/index.ts'
import type { StationConfiguration } from '../../state/index.ts'

const READINESS_TIMEOUT_MS = 5000

type ComponentState = 'ready' | 'degraded' | 'failed' | 'unsupported'

interface Facts {
  readonly configuration?: StationConfiguration | undefined
  readonly isSupervisorAligned: boolean
  readonly hasProjection: boolean
  readonly isWorkControlReady: boolean
  readonly isSimulationReady: boolean
}

/**
 * The default for the second parameter of assessReadiness; a caller can pass other trials there.
 */
const trials = { terminal: probeNativeTerminalReadiness, browser: installedBrowserProbe }

/** Whether this installation is fit to act as a station, part by part, and as a whole. */
export async function assessReadiness(
  facts: Facts,
  { terminal, browser } = trials,
  limitMs = READINESS_TIMEOUT_MS,
) {
  // Shared by both trials: when either fails or runs out of time, the browser probe gets the abort
  // signal.
  const tooLate = new AbortController()
  // Turns a rejection of any kind into a value, so that Promise.all below waits for both trials
  // and does not reject on the first failure.
  const tried = <T>(trial: Promise<T>): Promise<T | 'no answer'> =>
    inTime(trial, limitMs, () => new Error('station readiness deadline')).catch((error: unknown) => {
      tooLate.abort(error)
      return 'no answer' as const
    })
  // Started together, so two silent trials cost one limit and not two. Where there is no browser
  // probe, pages is undefined.
  const [terminalFault, pages] = await Promise.all([
    tried(terminal()),
    browser.probe && tried(browser.probe(tooLate.signal)),
  ])

  const { configuration } = facts
  const isConfigured = configuration !== undefined
  const readyIf = (holds: boolean): ComponentState => (holds ? 'ready' : 'degraded')
  // Without a probe the browser parts are unsupported, without an answer they are failed, and
  // otherwise the probe's own verdict for the part counts.
  const ofPages = (
    name: 'transport' | 'composition' | 'display' | 'sandbox' | 'capability',
  ): ComponentState => (pages === undefined ? 'unsupported' : pages === 'no answer' ? 'failed' : pages[name])
  // A Ruvoded Center needs no projection to be ready. Without a configuration the projection is
  // degraded, even if one is there.
  const components = {
    // An application that got as far as to ask has these three.
    version: 'ready',
    package: 'ready',
    database: 'ready',
    configuration: readyIf(isConfigured),
    role: readyIf(isConfigured),
    host: readyIf(isConfigured),
    supervisor: readyIf(facts.isSupervisorAligned),
    projection: readyIf(configuration?.role === 'command-center' || (isConfigured && facts.hasProjection)),
    work: readyIf(facts.isWorkControlReady),
    simulation: readyIf(facts.isSimulationReady),
    terminal: terminalFault === undefined ? 'ready' : 'failed',
    browserTransport: ofPages('transport'),
    browserComposition: ofPages('composition'),
    display: ofPages('display'),
    sandbox: ofPages('sandbox'),
    browserCapability: ofPages('capability'),
  } satisfies Record<string, ComponentState>

  const states: readonly ComponentState[] = Object.values(components)
  // The order of the list is the ranking. A configured Remote without projection or browser probe
  // has degraded and unsupported parts, and is degraded as a whole.
  const worst = (['failed', 'degraded', 'unsupported'] as const).find((state) => states.includes(state))
  return { state: worst ?? 'ready', components }
}

export type StationReadinessReport = Awaited<ReturnType<typeof assessReadiness>>

export const stationReadinessMetadata = ({ state, components }: StationReadinessReport) => ({
  readinessVersion: '1',
  readinessState: state,
  ...Object.fromEntries(Object.entries(components).map(([name, of]) => [`readiness.${name}`, of])),
})
