import { flushBeforeEnd } from './document/saving.ts'
import { state$ } from './state.ts'

const RETRY_MS = 5000
const WAITS =
  'Your latest changes are not saved yet. Orlend ends as soon as they are, unless you go on working in this window.'

let waiting: Promise<void> | undefined

/**
 * The operator wants the application to end, and perhaps there is no room on the disk: then this settles once there is,
 * and nobody has to ask for the end again. It fails when the operator goes on working.
 */
export function saveForTheEnd(): Promise<void> {
  return (waiting ??= save().finally(() => (waiting = undefined)))
}

async function save(): Promise<void> {
  const goesOn = new AbortController()
  const { signal } = goesOn
  const onInput = ({ target }: Event) => {
    // A press on “Retry” in the message is no sign that the operator goes on working.
    if (!(target as Element).closest('[role=alert]')) goesOn.abort()
  }
  for (const type of ['pointerdown', 'keydown'])
    window.addEventListener(type, onInput, { capture: true, signal })
  try {
    while (!(await isSaved())) {
      const { saveHelp } = state$.getState()
      state$.setState({ saveHelp: WAITS })
      await pause(signal)
      if (signal.aborted && state$.getState().saveHelp === WAITS) state$.setState({ saveHelp })
      signal.throwIfAborted()
    }
    signal.throwIfAborted()
  } finally {
    goesOn.abort()
  }
}

const isSaved = () =>
  flushBeforeEnd().then(
    () => true,
    () => false,
  )

const pause = (signal: AbortSignal): Promise<void> =>
  new Promise((resolve) => {
    setTimeout(resolve, RETRY_MS)
    signal.addEventListener('abort', () => resolve())
  })
