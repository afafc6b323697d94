export const RECOVERY_WINDOW_MS = 300_000
export const MAX_RECOVERIES = 3

/** An application that starts anew because of its page goes on counting. */
const COUNTED = 'ORLEND_PAGE_CRASHES'

/**
 * What to do about a page whose process died: bring it back, then start the application anew, then give up. An
 * application in which programs run is never started anew: they would end with it.
 */
export function createCrashRecovery(env = process.env) {
  const counted = env[COUNTED]?.split(' ').map(Number)
  delete env[COUNTED]
  let [windowStart = Date.now(), reloads = 0, relaunches = 0] = counted ?? []

  return {
    afterCrash(programsRun: boolean): 'reload' | 'relaunch' | 'give-up' {
      if (Date.now() - windowStart > RECOVERY_WINDOW_MS) {
        windowStart = Date.now()
        reloads = relaunches = 0
      }
      if (reloads < MAX_RECOVERIES) {
        reloads++
        console.error(`[renderer:gone] in-place reload ${reloads}/${MAX_RECOVERIES}`)
        return 'reload'
      }
      if (programsRun) {
        console.error('[renderer:gone] reloads exhausted — no relaunch while programs run')
        return 'give-up'
      }
      if (relaunches < MAX_RECOVERIES) {
        relaunches++
        console.error(`[renderer:gone] reloads exhausted — full relaunch ${relaunches}/${MAX_RECOVERIES}`)
        return 'relaunch'
      }
      console.error(
        `[renderer:gone] renderer crash loop: >${MAX_RECOVERIES} reloads and >${MAX_RECOVERIES} relaunches within ${RECOVERY_WINDOW_MS}ms. Giving up — manual relaunch required.`,
      )
      return 'give-up'
    },
    /** The operator has asked for the page himself. */
    forget(): void {
      reloads = relaunches = 0
    },
    /** For the environment of the next process. */
    counted: () => ({ [COUNTED]: [windowStart, reloads, relaunches].join(' ') }),
  }
}

/** What to do about a page that did not mount in time: another window, then the failure window. */
export function createRendererSurfaceRecovery(
  maxRetries: number,
  windowMs: number,
  now = () => performance.now(),
) {
  let windowStartedAt = now()
  let retries = 0
  const restart = () => {
    windowStartedAt = now()
    retries = 0
  }

  return {
    failed(shutdownAdmissionClosed: boolean): 'retry' | 'diagnostic' {
      if (shutdownAdmissionClosed) return 'diagnostic'
      if (now() - windowStartedAt > windowMs) restart()
      if (retries >= maxRetries) return 'diagnostic'
      retries++
      return 'retry'
    },
    succeeded: restart,
  }
}
