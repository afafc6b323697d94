/** What tells programs on which screen they may open windows. */
const VARIABLES = ['DISPLAY', 'WAYLAND_DISPLAY', 'XAUTHORITY'] as const

const switchFor = (variable: string) => `--on-screen-${variable}=`

/** For the arguments of a start that another process takes over. Empty where no screen is known. */
export function screenSwitches(env = process.env): string[] {
  if (process.platform === 'darwin' || (!env.DISPLAY && !env.WAYLAND_DISPLAY)) return []
  return VARIABLES.map((variable) => switchFor(variable) + (env[variable] ?? ''))
}

/** Takes these switches out of the arguments and the screen into the environment. Answers whether it is another one. */
export function adoptScreen(args: string[], env = process.env): boolean {
  let isOther = false
  for (const variable of VARIABLES) {
    const start = switchFor(variable)
    const index = args.findIndex((arg) => arg.startsWith(start))
    if (index < 0) continue
    const value = args.splice(index, 1)[0]!.slice(start.length)
    // The key to a screen may be written anew for each login, also to the same one.
    if (value !== (env[variable] ?? '')) isOther = true
    if (value === '') delete env[variable]
    else env[variable] = value
  }
  return isOther
}
