import { EventEmitter } from 'node:events'

const TICK_MS = 5_000
const ASLEEP_MS = 30_000

/** Timers stand still while the machine sleeps: a tick that comes far too late means that it has woken up. */
export function watchPower(now = Date.now): EventEmitter<{ resume: [] }> {
  const power = new EventEmitter<{ resume: [] }>()
  let last = now()
  setInterval(() => {
    const late = now() - last - TICK_MS
    last = now()
    if (late > ASLEEP_MS) power.emit('resume')
  }, TICK_MS).unref()
  return power
}
