import { homedir } from 'node:os'
import { join } from 'node:path'

/** Where this system keeps the data of an application. */
export function userDataFolder(name: string, env = process.env, os = process.platform): string {
  if (os === 'darwin') return join(homedir(), 'Library', 'Application Support', name)
  const configured = env.XDG_CONFIG_HOME
  return join(configured?.startsWith('/') ? configured : join(homedir(), '.config'), name)
}

/** Two sentences that an operator can act on. */
export const noRoom = (folder: string) =>
  new Error(`The disk that holds ${folder} is full; free some space and start again.`)

export const notWritable = (folder: string, cause: unknown) =>
  (cause as NodeJS.ErrnoException).code === 'ENOSPC'
    ? noRoom(folder)
    : new Error(`The folder ${folder} cannot be written; make it writable and start again.`, { cause })
