import { randomUUID } from 'node:crypto'

type Phase = 'loading' | 'committed'

interface Surface {
  readonly phase: Phase
  readonly challenge: string | undefined
  /** Nothing once the page has answered. */
  readonly deadlineAt: number | undefined
}

interface Options {
  /** From the end of the load until the page has mounted. */
  readonly timeoutMs: number
  readonly loadTimeoutMs?: number
  readonly onTimeout: (phase: 'load' | 'mount') => void
}

/** The page proves within a deadline that it has loaded and mounted: it answers a challenge made for its document. */
export function createRendererSurfaceReadiness(options: Options) {
  const { timeoutMs, loadTimeoutMs = timeoutMs, onTimeout } = options
  let surface: Surface | undefined
  /** The committed document, while another one loads that may yet fail. */
  let previous: Surface | undefined
  let timer: NodeJS.Timeout | undefined

  const enter = (next: Surface | undefined) => {
    clearTimeout(timer)
    surface = next
    if (next?.deadlineAt === undefined) return
    const left = Math.max(0, next.deadlineAt - performance.now())
    timer = setTimeout(() => onTimeout(next.phase === 'loading' ? 'load' : 'mount'), left)
  }

  return {
    documentStarted(): void {
      if (surface?.phase === 'loading') return
      previous ??= surface
      enter({ phase: 'loading', challenge: undefined, deadlineAt: performance.now() + loadTimeoutMs })
    },
    /** Answers the new challenge. */
    trustedDocumentCommitted(): string {
      previous = undefined
      const challenge = randomUUID()
      enter({ phase: 'committed', challenge, deadlineAt: performance.now() + timeoutMs })
      return challenge
    },
    /** Answers the challenge that is still open, if any. */
    committedDocumentRestored(): string | undefined {
      if (previous === undefined) return undefined
      const { challenge, deadlineAt } = previous
      enter(previous)
      previous = undefined
      return deadlineAt === undefined ? undefined : challenge
    },
    acknowledge(candidate: unknown): boolean {
      if (surface?.phase !== 'committed' || candidate !== surface.challenge) return false
      enter({ ...surface, deadlineAt: undefined })
      return true
    },
    ready: () => surface?.phase === 'committed' && surface.deadlineAt === undefined,
    dispose(): void {
      enter(undefined)
      previous = undefined
    },
  }
}

/** Only a test run of an unpackaged build may shorten the deadline. */
export function resolveRendererSurfaceTimeoutMs(
  isPackaged: boolean,
  testHarness: boolean,
  override: string | undefined,
  fallbackMs: number,
): number {
  if (isPackaged || !testHarness || override === undefined || !/^\d+$/.test(override)) return fallbackMs
  const timeoutMs = Number(override)
  return timeoutMs >= 1000 && timeoutMs <= fallbackMs ? timeoutMs : fallbackMs
}
