/*
 * Answers false for a missing path or a folder, without throwing.
 */
import { accessSync, constants, statSync } from 'node:fs'

export function isExecutableFile(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    // Folders can pass X_OK too.
    return statSync(path).isFile()
  } catch {
    return false
  }
}
