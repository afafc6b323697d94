let decided: boolean | undefined

/** Whether this run plays films on a state of its own. */
export const isDemoMode = (): boolean =>
  (decided ??= process.argv.includes('--orlend-demo') || process.env.ORLEND_DEMO === '1')

const NOT_IN_FILMS: readonly string[] = ['usage', 'updates', 'backups']

/** What would ask other machines has no part in a film, and nobody needs a backup of it. */
export const startsInThisRun = ({ name }: { readonly name: string }): boolean =>
  !(isDemoMode() && NOT_IN_FILMS.includes(name))
