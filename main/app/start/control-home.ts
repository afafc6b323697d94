import { isAbsolute, resolve } from 'node:path'

interface Input {
  readonly explicitHome?: string
  /** The HOME variable. */
  readonly envHome?: string
  /** The home directory as the system knows it. */
  readonly shellHome: string
  readonly userData: string
  readonly e2e: boolean
  readonly headless: boolean
  readonly packaged: boolean
}

/** The folder under which `.orlend` holds the control sockets. */
export function resolveControlHome(input: Input): string {
  const named = usableControlHome(input.explicitHome) ?? usableControlHome(input.envHome)
  if (named !== undefined) return named
  const apart = input.e2e || (input.headless && !input.packaged)
  return resolve(apart ? input.userData : input.shellHome)
}

const MAX_LENGTH = 4096

function usableControlHome(value: string | undefined): string | undefined {
  const path = value?.trim()
  if (!path || path.length > MAX_LENGTH || /[\u0000-\u001f\u007f]/.test(path) || !isAbsolute(path))
    return undefined
  return resolve(path)
}
