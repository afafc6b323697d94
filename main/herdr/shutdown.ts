/*
 * Ends the parts of herdr when the application quits and reports what stayed open. The controller
 * first tells its parts to take nothing new, then drains them side by side and joins their
 * receipts into one. The tracker keeps a set of open remote scopes; a scope leaves it when its
 * close succeeds, so what is left in the set is what the receipt complains of. In both, draining
 * begins the shutdown itself, so no earlier call is needed.
 */
import { drainOnce } from './drain-once.ts'
import { Operations } from './operations.ts'
import { herdrComponentReceipt, herdrShutdownMessage } from './receipts.ts'
import type { HerdrCloseReceipt, HerdrComponent, HerdrComponentReceipt, HerdrShutdownCause } from './types.ts'

const DEFAULT_TIMEOUT_MS = 2000

/** herdr's server runs on when the application has ended. */
const SERVER = Object.freeze({
  clean: true,
  retained: 0,
  excluded: true,
  lifetime: 'daemon-outlives-app',
  reason: 'independent-daemon-never-app-owned',
})

interface HerdrShutdownReceipt {
  readonly clean: boolean
  readonly retained: number
  readonly causes: readonly (HerdrShutdownCause & { readonly component: string })[]
  readonly components: Readonly<Record<string, HerdrComponentReceipt>>
  readonly server: typeof SERVER
}

/** Ends all parts together. Each sees to it that its own drain comes to an end. */
export function createHerdrShutdownController(parts: Readonly<Record<string, HerdrComponent>>) {
  // A cut is not tried twice, so its failure is kept and goes into later receipts too.
  const uncut = new Map<string, HerdrShutdownCause>()
  let quiescing = false

  const beginShutdown = () => {
    if (quiescing) return
    quiescing = true
    for (const [name, part] of Object.entries(parts)) {
      // A part that throws must not keep those after it from being told.
      try {
        part.beginShutdown()
      } catch (error) {
        uncut.set(name, { code: 'admission-cut-failed', message: herdrShutdownMessage(error) })
      }
    }
  }

  const drainPart = async (name: string, part: HerdrComponent) => {
    const receipt = await drained(part)
    const cause = uncut.get(name)
    return cause ? herdrComponentReceipt(receipt.retained, [cause, ...receipt.causes]) : receipt
  }

  const drainOnQuit = drainOnce(async (): Promise<HerdrShutdownReceipt> => {
    beginShutdown()
    // The entries keep the order of the parts, whichever ends first. A drain that rejects does not
    // break off the others, because drained turns it into a receipt.
    const entries = await Promise.all(
      Object.entries(parts).map(async ([name, part]) => [name, await drainPart(name, part)] as const),
    )
    const retained = entries.reduce((sum, [, receipt]) => sum + receipt.retained, 0)
    const causes = entries.flatMap(([component, receipt]) =>
      receipt.causes.map((cause) => ({ component, ...cause })),
    )
    // A failed cut leaves a cause but retains nothing, so both have to be looked at.
    const clean = retained === 0 && causes.length === 0
    return { clean, retained, causes, components: Object.fromEntries(entries), server: SERVER }
  })

  // isQuiescing is a function because a plain value would stay at what it was when the controller
  // was made.
  return { beginShutdown, drainOnQuit, isQuiescing: () => quiescing }
}

async function drained(part: HerdrComponent): Promise<HerdrComponentReceipt> {
  try {
    return await part.drainOnQuit()
  } catch (error) {
    // What the part still holds is not known, so it counts as 1.
    return herdrComponentReceipt(1, [
      { code: 'component-drain-failed', message: herdrShutdownMessage(error) },
    ])
  }
}

interface Scope {
  readonly close: () => Promise<HerdrCloseReceipt>
  /**
   * Set while a close is running.
   */
  closing?: Promise<void>
  /**
   * The answer of the last close that ended, also while a new one is running.
   */
  receipt?: HerdrCloseReceipt
}

/** What is held open on other machines. A close that failed is tried again when the application ends. */
export function createHerdrRemoteScopeShutdownTracker(timeoutMs = DEFAULT_TIMEOUT_MS) {
  const operations = new Operations()
  const scopes = new Set<Scope>()
  let quiescing = false

  const closeScope = async (scope: Scope) => {
    scope.receipt = await scope.close()
    if (scope.receipt.status === 'closed') scopes.delete(scope)
    // The await above puts this after requestClose has stored the promise, even if close answers
    // at once. Clearing it allows another try after a failure.
    scope.closing = undefined
  }
  // Callers that come during a running close share its promise, so the scope is not closed twice
  // at the same time.
  const requestClose = (scope: Scope) => (scope.closing ??= operations.track(closeScope(scope)))

  /** Answers how to close it. */
  const registerScope = (close: Scope['close']): (() => Promise<void>) => {
    const scope: Scope = { close }
    scopes.add(scope)
    // The loop in beginShutdown has already run and would miss this scope.
    if (quiescing) void requestClose(scope)
    return () => requestClose(scope)
  }

  const beginShutdown = () => {
    quiescing = true
    // Unlike the controller, this may run again: a later drain asks the scopes that are left to
    // close once more.
    for (const scope of scopes) void requestClose(scope)
  }

  const drainOnQuit = drainOnce(async () => {
    beginShutdown()
    const running = await operations.settle(timeoutMs)
    // Closed scopes have left the set, so there is one cause for each scope still open. Running
    // operations share a single cause below.
    const causes = Array.from(scopes, ({ receipt }) => forwardComplaint(receipt))
    const message = `${running} mirror forward operation(s) did not settle before shutdown timeout`
    if (running > 0) causes.push({ code: 'mirror-forward-operation-retained', message })
    return herdrComponentReceipt(scopes.size + running, causes)
  })

  return {
    trackOperation: <Answer>(operation: Promise<Answer>) => operations.track(operation),
    registerScope,
    beginShutdown,
    drainOnQuit,
    isQuiescing: () => quiescing,
  }
}

function forwardComplaint(receipt: HerdrCloseReceipt | undefined): HerdrShutdownCause {
  switch (receipt?.status) {
    case 'failed':
      return { code: 'mirror-forward-close-failed', message: receipt.message }
    case 'timed-out': {
      const message = `mirror forward scope did not close within ${receipt.timeoutMs}ms`
      return { code: 'mirror-forward-close-timed-out', message }
    }
    // No close has ended for this scope yet, as when the first one is still running at the time
    // limit.
    default: {
      const message = 'mirror forward scope has no terminal close receipt'
      return { code: 'mirror-forward-close-retained', message }
    }
  }
}
