/*
 * Says where a profile's files lie below the home directory, and reads them without ever failing.
 */
import { readFile, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { READ_WITHOUT_WAITING } from '../base/without-waiting.ts'
import { isDefaultHermesProfile } from './agent-keys.ts'

// What the agents' program keeps on this machine of each of its profiles.

export const hermesHome = (): string => join(homedir(), '.hermes')

export const profileFolder = (profile: string): string =>
  isDefaultHermesProfile(profile) ? hermesHome() : join(hermesHome(), 'profiles', profile)

export const avatarFile = (folder: string): string => join(folder, 'assets/profile-picture.png')

/**
 * A missing or unreadable file looks the same as an empty one.
 */
export const readText = (path: string): Promise<string> =>
  readFile(path, { encoding: 'utf8', flag: READ_WITHOUT_WAITING }).catch(() => '')

/**
 * Any failure of `stat` counts as absent, a forbidden folder too.
 */
export const isThere = (path: string): Promise<boolean> =>
  stat(path).then(
    () => true,
    () => false,
  )
