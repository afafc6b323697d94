import type {
  AvailableRelease,
  UpdateDownloadProgress,
  UpdatePhase,
  UpdateStatus,
} from '../../shared/ipc/records/application.ts'
import { errorInfo, UpdateError } from './update-error.ts'

/** Where this platform gets new versions from. */
export interface UpdateProvider {
  /** The release that is newer than this version, if there is one. */
  readonly findRelease: () => Promise<AvailableRelease | undefined>
  /** Brings it here, and makes sure that it is genuine. */
  readonly fetch: (
    release: AvailableRelease,
    onProgress: (progress: UpdateDownloadProgress) => void,
  ) => Promise<StagedUpdate>
}

export interface StagedUpdate {
  /** Makes sure once more that it is what was fetched. Answers its program. */
  readonly admitAgain: () => Promise<string>
  /** Does all that takes time. What it answers puts the new version in the place of this one, at once. */
  readonly prepareInstall: () => Promise<() => void>
  readonly discard: () => void
}

interface Staged {
  readonly version: string
  readonly update: StagedUpdate
  /** Once all is ready for it. After a quit that was given up no tools can be run any more, but it can be tried again. */
  install?: () => void
}

interface Options {
  readonly currentVersion: string
  readonly provider: UpdateProvider
  /** Has the new version prove that it can read the state. */
  readonly prove: (executablePath: string) => Promise<unknown>
  /** Whether the operator lets go of the programs that run; he is asked only when some do. */
  readonly mayQuit: () => Promise<boolean>
  /** Ends the application with this as its last act. False when it goes on, since the operator's work is not saved. */
  readonly quitTo: (install: () => void) => Promise<boolean>
  readonly onChange: (status: UpdateStatus) => void
}

/** While another is looked for, the one that is here stays where it is. */
const INSTALLABLE: ReadonlySet<UpdatePhase> = new Set(['ready', 'installing', 'error'])
const BUSY: ReadonlySet<UpdatePhase> = new Set([
  'checking',
  'available',
  'downloading',
  'ready',
  'installing',
])

/** Looks for new versions, fetches them, and installs one when the operator says so. None of its answers rejects. */
export class UpdateService {
  readonly #options: Options
  #status: UpdateStatus
  #staged: Staged | undefined

  constructor(options: Options) {
    this.#options = options
    this.#status = { phase: 'idle', currentVersion: options.currentVersion, canInstall: false }
  }

  get status(): UpdateStatus {
    return this.#status
  }

  /** Answers as soon as the feed has; what it offers is fetched meanwhile. */
  async check(): Promise<UpdateStatus> {
    if (BUSY.has(this.#status.phase)) return this.#status
    this.#publish('checking')
    try {
      const release = await this.#options.provider.findRelease()
      const lastCheckedAt = new Date().toISOString()
      if (!release) {
        this.#keep(undefined)
        return this.#publish('idle', { available: undefined, lastCheckedAt })
      }
      const isHere = release.version === this.#staged?.version
      this.#publish(isHere ? 'ready' : 'available', { available: release, lastCheckedAt })
      if (!isHere) void this.#fetch(release)
    } catch (error) {
      this.#fail(error)
    }
    return this.#status
  }

  async #fetch(release: AvailableRelease): Promise<void> {
    try {
      const update = await this.#options.provider.fetch(release, (progress) =>
        this.#publish('downloading', { progress }),
      )
      this.#keep({ version: release.version, update })
      this.#publish('ready')
    } catch (error) {
      this.#fail(error)
    }
  }

  /** Everything goes on until the new version has proven itself, and no way back is needed before the last act. */
  async restartAndInstall(): Promise<UpdateStatus> {
    const staged = this.#staged
    if (this.#status.phase === 'installing') return this.#refused('an install is already in flight')
    if (!staged || !this.#status.canInstall)
      return this.#refused('no exact downloaded candidate is ready to install')
    this.#publish('installing')
    try {
      if (!(await this.#options.mayQuit())) return this.#publish('ready')
      staged.install ??= await this.#prepare(staged)
      if (!(await this.#options.quitTo(staged.install))) {
        throw new UpdateError(
          'readiness-failed',
          'nothing was installed, since the open canvas could not be saved',
        )
      }
    } catch (error) {
      this.#fail(error)
    }
    return this.#status
  }

  /** What is gone by now, or does not prove itself, is let go: the next check fetches it anew. */
  async #prepare({ update }: Staged): Promise<() => void> {
    try {
      await this.#options.prove(await update.admitAgain())
      return await update.prepareInstall()
    } catch (error) {
      const isRefusedHere = error instanceof UpdateError && error.code === 'install-refused'
      if (!isRefusedHere) this.#keep(undefined)
      throw error
    }
  }

  #refused(message: string): UpdateStatus {
    return { ...this.#status, phase: 'error', error: { code: 'not-ready', message } }
  }

  #keep(staged: Staged | undefined): void {
    this.#staged?.update.discard()
    this.#staged = staged
  }

  #fail(error: unknown): void {
    this.#publish('error', { error: errorInfo(error), lastCheckedAt: new Date().toISOString() })
  }

  #publish(
    phase: UpdatePhase,
    news: Partial<Pick<UpdateStatus, 'progress' | 'error' | 'lastCheckedAt'>> & {
      readonly available?: AvailableRelease | undefined
    } = {},
  ): UpdateStatus {
    const { available, lastCheckedAt } = this.#status
    this.#status = {
      phase,
      currentVersion: this.#options.currentVersion,
      canInstall: this.#staged !== undefined && INSTALLABLE.has(phase),
      ...(available && { available }),
      ...(lastCheckedAt && { lastCheckedAt }),
      ...(news as Partial<UpdateStatus>),
    }
    this.#options.onChange(this.#status)
    return this.#status
  }
}
