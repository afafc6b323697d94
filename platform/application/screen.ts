/** What tells programs on which screen they may open windows. */
const VARIABLES = ['DISPLAY', 'WAYLAND_DISPLAY', 'XAUTHORITY'] as const

const switchFor = (variable: string) => `--on-screen-${variable}=`

/** For the arguments of a start that another process takes over. Empty where no screen is known. */
export function screenSwitches(env = process.env): string[] {
  if (process.platform === 'darwin' || (!env.DISPLAY && !env.WAYLAND_DISPLAY)) return []
  return VARIABLES.map((variable) => switchFor(variable) + (env[variable] ?? ''))
}

/** Takes these switches out of the arguments and the screen into the environment. If it is another one, answers the way back. */
export function adoptScreen(args: string[], env = process.env): (() => void) | undefined {
  const before = VARIABLES.map((variable) => env[variable])
  let isOther = false
  for (const variable of VARIABLES) {
    const start = switchFor(variable)
    const index = args.findIndex((arg) => arg.startsWith(start))
    if (index < 0) continue
    const value = args.splice(index, 1)[0]!.slice(start.length)
    // The key to a screen may be written anew for each login, also to the same one.
    if (value !== (env[variable] ?? '')) isOther = true
    set(env, variable, value)
  }
  return isOther ? () => VARIABLES.forEach((variable, index) => set(env, variable, before[index])) : undefined
}

function set(env: NodeJS.ProcessEnv, variable: string, value: string | undefined): void {
  if (value) env[variable] = value
  else delete env[variable]
}
