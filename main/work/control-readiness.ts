import { lstatSync, writeFileSync } from 'node:fs'
import { isAbsolute, join } from 'node:path'
import { CONTROL_FILE_MODE } from '../socket/index.ts'

/** Of every work control server of this process that listens, whether it can be reached. */
const listeners = new Set<() => boolean>()

/** Counts a server as listening. Answers how to end that. */
export function addWorkControlListener(isReady: () => boolean): () => void {
  listeners.add(isReady)
  return () => void listeners.delete(isReady)
}

export const workControlReadiness = {
  ready: (): boolean =>
    Array.from(listeners).some((isReady) => {
      try {
        return isReady()
      } catch {
        return false
      }
    }),
}

/** Where systemd supervises the application, this file tells that the run of that id is up. */
export function systemdReadinessReceipt():
  | { readonly generation: string; readonly path: string }
  | undefined {
  const { INVOCATION_ID: generation, XDG_RUNTIME_DIR: folder } = process.env
  if (generation === undefined) return undefined
  if (!folder || !isAbsolute(folder) || folder.includes('\0') || !/^[0-9a-f]{32}$/.test(generation)) {
    throw new Error('invalid systemd generation readiness environment')
  }
  return { generation, path: join(folder, 'orlend-remote', `ready-${generation}`) }
}

/** Written once: a file that is there already belongs to someone else, and that is a failure. */
export function publishSystemdGenerationReadiness(): void {
  const receipt = systemdReadinessReceipt()
  if (!receipt) return
  writeFileSync(receipt.path, `${receipt.generation}\n`, { flag: 'wx', mode: CONTROL_FILE_MODE })
  const stat = lstatSync(receipt.path)
  if (!stat.isFile() || (stat.mode & 0o777) !== CONTROL_FILE_MODE) {
    throw new Error('systemd generation readiness receipt was not private regular file')
  }
}
