import type { InstallationId } from '../../shared/work/types.ts'

/**
 * What Remotes show, or may show by now. They name it in their reports, by which these are judged: so it has to be kept
 * until everything that was done with it has arrived, also while a machine is away.
 */
export class ShownProjections {
  readonly #byRemote = new Map<InstallationId, Set<string>>()
  readonly #heardOf = new Set<InstallationId>()
  /** The first projection of this run: which ones were sent before is not known. */
  #first: bigint | undefined

  sent(remote: InstallationId, generation: string): void {
    this.#first ??= BigInt(generation)
    this.#byRemote.set(remote, new Set([...(this.#byRemote.get(remote) ?? []), generation]))
  }

  /** The Remote has reported everything that it did before it showed this projection. */
  caughtUp(remote: InstallationId, generation: string): void {
    this.#heardOf.add(remote)
    this.#byRemote.set(remote, new Set([generation]))
  }

  isNeeded(remotes: readonly InstallationId[], generation: string): boolean {
    const isFromBefore = this.#first === undefined || BigInt(generation) < this.#first
    return remotes.some(
      (remote) =>
        (isFromBefore && !this.#heardOf.has(remote)) || this.#byRemote.get(remote)?.has(generation) === true,
    )
  }
}
