import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

let elsewhere: string | undefined

export function stateDatabasePath(): string {
  return resolve(elsewhere ?? join(homedir(), '.orlend', 'state', 'orlend.db'))
}

/** For a demo run, which keeps its hands off the operator's state. Call it before anything opens the state. */
export function relocateStateDatabase(path: string): void {
  elsewhere = path
}
