import { DatabaseSync } from 'node:sqlite'

export interface LeaseHolder {
  readonly held: () => boolean
  readonly release: () => Promise<void>
}

/**
 * For where there are no abstract names, or a stranger holds ours: nobody else can open a file in the control directory.
 * The system takes the lock back with the process, so a crash leaves nothing that counts.
 */
export function lockFileBeside(leaseKey: string): LeaseHolder {
  const lock = new DatabaseSync(`${leaseKey}.lease`)
  try {
    lock.exec('BEGIN EXCLUSIVE')
  } catch (error) {
    lock.close()
    throw error
  }
  return {
    held: () => lock.isOpen,
    release: async () => {
      if (lock.isOpen) lock.close()
    },
  }
}
