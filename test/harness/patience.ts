import { vi } from 'vitest'

/** As long as `expect.poll` waits. Its own second is too short for a machine that has other things to do. */
const PATIENCE_MS = 60_000

const { waitFor } = vi
vi.waitFor = (callback, options = PATIENCE_MS) => waitFor(callback, options)
