let decided: boolean | undefined

/** Whether this run plays films on a state of its own. */
export const isDemoMode = (): boolean =>
  (decided ??= process.argv.includes('--orlend-demo') || process.env.ORLEND_DEMO === '1')

const ASK_OTHERS: readonly string[] = ['usage', 'updates']

/** What would ask other machines has no part in a film. */
export const startsInThisRun = ({ name }: { readonly name: string }): boolean =>
  !(isDemoMode() && ASK_OTHERS.includes(name))
