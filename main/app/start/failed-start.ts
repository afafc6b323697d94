import type { DesktopWindow, Dialogs } from '../../../platform/index.ts'
import { messageOf } from '../../../shared/message-of.ts'
import { BUNDLE_LABEL } from '../../base/product.ts'

interface FailedStart {
  readonly dialogs: Pick<Dialogs, 'messageBox'>
  readonly headless: boolean
  /** Its operator may be at work already, and a click there must not cover what he is told. */
  readonly window?: DesktopWindow
  readonly status?: number
  readonly error: unknown
  readonly advice?: string
}

const LONG_MS = 2_000
const LOOKING =
  'What can be saved is being looked for. That may take a minute, and what you change meanwhile may be lost.'

/** Nobody reads the log of an application that was opened from a desktop. Answers the status to end with. */
export async function tellFailedStart(failed: FailedStart): Promise<number> {
  const { status = 1, advice } = failed
  if (isUnseen(failed)) return status
  const isRead = await tell(failed, advice, 'Quit').then(
    () => true,
    () => false,
  )
  // What macOS starts at login comes back after every failure, and would say the same again.
  return isRead && process.env.XPC_SERVICE_NAME === BUNDLE_LABEL ? 0 : status
}

/** The operator may be at work on a canvas already. Beside a year of data the advice takes half a minute. */
export async function adviceInTime(failed: FailedStart, advice: Promise<string>): Promise<string> {
  const given = new AbortController()
  const tellEarly = () => void tell(failed, LOOKING, 'OK', given.signal).catch(() => {})
  const late = setTimeout(() => isUnseen(failed) || tellEarly(), LONG_MS)
  try {
    return await advice
  } finally {
    clearTimeout(late)
    given.abort()
  }
}

function isUnseen({ headless }: FailedStart): boolean {
  const { ORLEND_E2E, ORLEND_E2E_SHOW, ORLEND_DIALOGS } = process.env
  return headless || (ORLEND_E2E === '1' && ORLEND_E2E_SHOW !== '1' && ORLEND_DIALOGS === undefined)
}

function tell(
  { dialogs, window, error }: FailedStart,
  advice: string | undefined,
  button: string,
  signal?: AbortSignal,
): Promise<unknown> {
  const message = {
    type: 'warning',
    title: 'Orlend Ruvoded',
    message: 'Orlend Ruvoded could not start.',
    detail: [messageOf(error), advice].filter(Boolean).join('\n\n'),
    buttons: [button],
    defaultId: 0,
    cancelId: 0,
    // He may be typing. On a Mac it would not come to the front then.
    isUnexpected: window !== undefined && process.platform !== 'darwin',
  } as const
  return dialogs.messageBox(window, message, signal)
}
