import { SessionObserver } from './session-observer.ts'
import type { ObserverOptions, SnapshotListener } from './session-observer.ts'
import type { AttachScreen, ScreenSnapshot } from './snapshot.ts'
import { Subscribers } from '../../base/subscribers.ts'

/** The screens of all local sessions, by binding. A new run of a session replaces the observer of the old one. */
export class TerminalObserverPlane {
  readonly #observers = new Map<string, SessionObserver>()
  readonly #listeners = new Subscribers<ScreenSnapshot>('[term-observer] global listener failed:')

  attach(options: ObserverOptions): SessionObserver {
    this.detach(options.bindingId)
    const observer = new SessionObserver(options)
    this.#observers.set(options.bindingId, observer)
    observer.subscribe((snapshot) => this.#listeners.tell(snapshot))
    return observer
  }

  /** With an epoch only the observer of that run goes, never its successor. */
  detach(bindingId: string, epoch?: string): void {
    const observer = this.#observers.get(bindingId)
    if (!observer || (epoch !== undefined && epoch !== observer.epoch)) return
    this.#observers.delete(bindingId)
    observer.dispose()
  }

  get(bindingId: string): SessionObserver | undefined {
    return this.#observers.get(bindingId)
  }

  feed(bindingId: string, chunk: string, seq: number): void {
    this.#observers.get(bindingId)?.feed(chunk, seq)
  }

  resize(bindingId: string, cols: number, rows: number): void {
    this.#observers.get(bindingId)?.resize(cols, rows)
  }

  snapshot(bindingId: string): ScreenSnapshot | undefined {
    return this.#observers.get(bindingId)?.snapshotNow()
  }

  /** To draw it. Output that was fed a moment ago may be missing: compare `seq` with that of the newest output. */
  attachScreen(bindingId: string): AttachScreen | undefined {
    return this.#observers.get(bindingId)?.drawnScreenNow()
  }

  subscribeAll(listener: SnapshotListener): () => void {
    return this.#listeners.add(listener)
  }

  /** No caller yet: for a process that goes on without terminals. */
  disposeAll(): void {
    for (const observer of this.#observers.values()) observer.dispose()
    this.#observers.clear()
    this.#listeners.clear()
  }
}

export const terminalObserverPlane = new TerminalObserverPlane()
