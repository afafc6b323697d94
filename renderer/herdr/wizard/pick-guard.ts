/** Rows answer the press of a pointer and the click of a key. One press gives both, and a double-click gives four. */
export interface PickGuard {
  readonly lastPointerAt: number
  /** The last row that was picked. */
  readonly last: { readonly key: string; readonly at: number } | null
}

export const NO_PICK: PickGuard = { lastPointerAt: -Infinity, last: null }

const HERDR_PICK_WINDOW_MS = 700

interface Pick {
  readonly run: boolean
  readonly state: PickGuard
}

export function pickFromPointer(guard: PickGuard, key: string, now: number): Pick {
  const run = !hasJustRun(guard, key, now)
  return { run, state: { lastPointerAt: now, last: run ? { key, at: now } : guard.last } }
}

export function pickFromClick(guard: PickGuard, key: string, now: number): Pick {
  const run = now - guard.lastPointerAt >= HERDR_PICK_WINDOW_MS && !hasJustRun(guard, key, now)
  return { run, state: run ? { ...guard, last: { key, at: now } } : guard }
}

const hasJustRun = ({ last }: PickGuard, key: string, now: number): boolean =>
  last?.key === key && now - last.at < HERDR_PICK_WINDOW_MS
