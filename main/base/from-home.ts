import { homedir } from 'node:os'
import { join } from 'node:path'

const homeFolder = (): string => process.env.HOME || homedir() || process.cwd()

/** What a shell makes of a path that begins with `~`: operators write folders as they write them there. */
export const fromHome = (path: string): string =>
  path === '~' || path.startsWith('~/') ? join(homeFolder(), path.slice(1)) : path
