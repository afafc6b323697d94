import { isDeepStrictEqual } from 'node:util'
import type { DoctorResult } from '../../../shared/ipc/records/application.ts'
import type { RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import { declaresBrowser } from '../profiles/host-admission.ts'
import type { StationIdentity } from '../profiles/types.ts'
import type { BrowserViewAdapter } from '../types.ts'
import { PageTrial } from './page-trial.ts'

type ComponentState = 'ready' | 'failed' | 'unsupported'

/** Whether agents could drive a page on this machine, part by part. */
export interface BrowserReadinessReceipt {
  readonly version: 1
  readonly hostId: string
  /** A page loads, runs a script and shows itself. */
  readonly transport: ComponentState
  /** Whether this machine can open pages at all. */
  readonly composition: ComponentState
  readonly display: ComponentState
  readonly sandbox: ComponentState
  /** The machine is known as one that has web pages. */
  readonly capability: ComponentState
}

type Components = Omit<BrowserReadinessReceipt, 'version' | 'hostId'>

export interface ReadinessFacts {
  readonly station: StationIdentity | undefined
  readonly host: RemoteHost | undefined
  /** Agents can ask for their pages. */
  readonly isOpen: boolean
  readonly hasDisplay: boolean
  readonly hasSandbox: boolean
}

interface Options {
  readonly readFacts: () => ReadinessFacts
  readonly adapter: BrowserViewAdapter
  /** For each step of the trial. */
  readonly timeoutMs?: number
}

const LONGEST_STEP_MS = 4000

/** Tries on a Remote what its agents will need: a page of its own, opened in the way in which theirs open. */
export function makeBrowserProductPathProbe({ readFacts, adapter, timeoutMs = LONGEST_STEP_MS }: Options) {
  let running: Promise<BrowserReadinessReceipt> | undefined

  const run = async (signal?: AbortSignal): Promise<BrowserReadinessReceipt> => {
    const facts = readFacts()
    const components = judge(facts) ?? (await tryPage(signal))
    const isSame = isDeepStrictEqual(readFacts(), facts)
    const hostId = facts.station?.hostId ?? ''
    return Object.freeze({ version: 1, hostId, ...(isSame ? components : all('failed')) })
  }

  const tryPage = async (signal?: AbortSignal): Promise<Components> => {
    const trial = new PageTrial(adapter, timeoutMs, signal)
    try {
      if (!(await trial.open())) return { ...all('ready'), composition: 'failed' }
      return { ...all('ready'), transport: (await trial.works()) ? 'ready' : 'failed' }
    } finally {
      await trial.end()
    }
  }

  return {
    /** Calls during a check share its answer. */
    probe: (signal?: AbortSignal): Promise<BrowserReadinessReceipt> =>
      (running ??= run(signal).finally(() => (running = undefined))),
  }
}

/** For the doctor report. */
export function readinessRow(
  { hostId, ...components }: BrowserReadinessReceipt,
  isReviewed: boolean,
): DoctorResult {
  const about = { id: 'browser-readiness', label: 'Web Pages for Agents', metadata: components }
  if (!isReviewed) {
    return {
      ...about,
      status: 'warning',
      detail:
        'agents cannot use web pages: the review that came with this version is not in force; install the newest version, and see whether the date of this machine is right',
    }
  }
  const failed = Object.entries(components).filter(([, state]) => state === 'failed')
  if (failed.length > 0) {
    const parts = failed.map(([name]) => name).join(', ')
    return { ...about, status: 'warning', detail: `agents cannot use pages on ${hostId}: ${parts} failed` }
  }
  const isTried = components.transport === 'ready'
  return { ...about, status: 'ok', detail: isTried ? 'a page of our own works' : 'only Remotes are tried' }
}

const all = (state: ComponentState): Components => ({
  transport: state,
  composition: state,
  display: state,
  sandbox: state,
  capability: state,
})

/** What is known without a trial; nothing when only a trial can tell. */
function judge({ station, host, isOpen, hasDisplay, hasSandbox }: ReadinessFacts): Components | undefined {
  if (station?.role !== 'remote') return all('unsupported')
  if (host?.kind !== 'remote' || !declaresBrowser(host))
    return { ...all('unsupported'), capability: 'failed' }
  if (!isOpen) return { ...all('failed'), capability: 'ready' }
  if (hasDisplay && hasSandbox) return undefined
  return {
    ...all('ready'),
    composition: 'failed',
    display: hasDisplay ? 'ready' : 'failed',
    sandbox: hasSandbox ? 'ready' : 'failed',
  }
}
