import { homedir } from 'node:os'
import { join } from 'node:path'

/** Where this system keeps the data of an application. */
export function userDataFolder(name: string, env = process.env, os = process.platform): string {
  if (os === 'darwin') return join(homedir(), 'Library', 'Application Support', name)
  const configured = env.XDG_CONFIG_HOME
  return join(configured?.startsWith('/') ? configured : join(homedir(), '.config'), name)
}
