import { resolve } from 'node:path'
import { usableControlHome } from '../../../shared/usable-control-home.ts'

interface Input {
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
  const named = usableControlHome(input.envHome)
  if (named !== undefined) return resolve(named)
  const apart = input.e2e || (input.headless && !input.packaged)
  return resolve(apart ? input.userData : input.shellHome)
}
