interface Receipt {
  readonly clean: boolean
  readonly activeLabels: readonly string[]
}

/** The part of the authoring gate that a quit drives. */
export interface ClosableGate {
  beginPrecommit(): { readonly epoch: number }
  drain(epoch: number): Promise<Receipt>
  commit(epoch: number): unknown
  recover(epoch: number): unknown
}

export type AuthoringCommit = ReturnType<typeof createAuthoringCommit>

/**
 * Closes the canvases for good, after the page has saved its last edits. Until the commit the closure can be taken
 * back: a window that the operator still has must be able to save.
 */
export function createAuthoringCommit(
  gate: ClosableGate,
  flushPage: (epoch: number) => Promise<void>,
  /** Before the services run there is nothing to save. */
  started: () => boolean = () => true,
) {
  let epoch: number | undefined
  let committed = false
  let commit: Promise<void> | undefined
  let recovery: Promise<boolean> | undefined

  const drainClean = async (closed: number, stage: string, unknown: string) => {
    const { clean, activeLabels } = await gate.drain(closed)
    if (!clean) throw new Error(`main authoring ${stage} retained ${activeLabels.join(', ') || unknown}`)
  }

  const closeForGood = async () => {
    await recovery
    epoch ??= gate.beginPrecommit().epoch
    await drainClean(epoch, 'pre-drain', 'unknown work')
    await flushPage(epoch)
    await drainClean(epoch, 'post-drain', 'final write authority')
    gate.commit(epoch)
    committed = true
  }

  return {
    /** A signal that takes over a running quit shares its flush. */
    commit(): Promise<void> {
      if (committed || !started()) return Promise.resolve()
      commit ??= closeForGood().finally(() => (commit = undefined))
      return commit
    },

    /** Opens the canvases again. When the gate still refuses, the next quit goes on in the same closure. */
    recover(): Promise<boolean> {
      const closed = epoch
      if (closed === undefined || committed) return Promise.resolve(!committed)
      recovery ??= (async () => {
        try {
          await gate.drain(closed)
          gate.recover(closed)
          epoch = undefined
          return true
        } catch {
          return false
        } finally {
          recovery = undefined
        }
      })()
      return recovery
    },
  }
}
