import type { Dialogs } from '../../../platform/index.ts'
import { messageOf } from '../../../shared/message-of.ts'
import { BUNDLE_LABEL } from '../../base/product.ts'

interface FailedStart {
  readonly dialogs: Pick<Dialogs, 'messageBox'>
  readonly headless: boolean
  readonly status?: number
  readonly error: unknown
  readonly advice?: string
}

/** Nobody reads the log of an application that was opened from a desktop. Answers the status to end with. */
export async function tellFailedStart({
  dialogs,
  headless,
  status = 1,
  error,
  advice,
}: FailedStart): Promise<number> {
  const { ORLEND_E2E, ORLEND_E2E_SHOW, ORLEND_DIALOGS, XPC_SERVICE_NAME } = process.env
  const isUnseen = ORLEND_E2E === '1' && ORLEND_E2E_SHOW !== '1' && ORLEND_DIALOGS === undefined
  if (headless || isUnseen) return status
  const message = {
    type: 'warning',
    title: 'Orlend Ruvoded',
    message: 'Orlend Ruvoded could not start.',
    detail: [messageOf(error), advice].filter(Boolean).join('\n\n'),
    buttons: ['Quit'],
    defaultId: 0,
    cancelId: 0,
  } as const
  const isRead = await dialogs.messageBox(undefined, message).then(
    () => true,
    () => false,
  )
  // What macOS starts at login comes back after every failure, and would say the same again.
  return isRead && XPC_SERVICE_NAME === BUNDLE_LABEL ? 0 : status
}
