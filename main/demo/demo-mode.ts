let decided: boolean | undefined

/** Whether this run plays films on a state of its own. */
export const isDemoMode = (): boolean =>
  (decided ??= process.argv.includes('--orlend-demo') || process.env.ORLEND_DEMO === '1')
