import { setTimeout as sleep } from 'node:timers/promises'
import type { ProtocolSession } from '../browser/connection.ts'
import type { ShowBox } from './questions.ts'
import type { ViewBounds } from './types.ts'

const FORMAT = { format: 'jpeg', quality: 85 } as const
/** So many may be on their way to the window; the next one waits until it has taken one of them. */
const PICTURES_ON_THE_WAY = 2
const TRY_AGAIN_MS = 100

/** Where a view is to be seen. */
export interface Surface {
  readonly visible: boolean
  /** Device pixels for one CSS pixel. */
  readonly scale: number
  place(bounds: ViewBounds): void
  paint(picture: Buffer): void
  tell(kind: 'cursor' | 'copy' | 'focus', details?: string): void
  chooseFiles: ChooseFiles
  showBox: ShowBox
}

/** Has the operator choose what a page may have; nothing when he thinks better of it. */
export type ChooseFiles = (kind: 'file' | 'files' | 'folder') => Promise<readonly string[]>

/** The moving picture of a page. The browser sends one only when something has changed, and no more than are taken. */
export class Picture {
  readonly #session: ProtocolSession
  #surface: Surface | undefined
  #runs = false
  #size = ''
  #onTheWay = 0
  /** What the browser waits for before it makes the next picture. */
  #unanswered: number[] = []

  constructor(session: ProtocolSession) {
    this.#session = session
    session.on('Page.screencastFrame', ({ data, sessionId }) => {
      if (!this.#surface) return
      this.#onTheWay++
      this.#unanswered.push(sessionId)
      this.#surface.paint(Buffer.from(data, 'base64'))
      this.#answer()
    })
  }

  async show(surface: Surface | undefined, { width, height }: ViewBounds): Promise<void> {
    this.#surface = surface?.visible ? surface : undefined
    await this.#fit(width, height, surface?.scale ?? 1)
    if (this.#runs === (this.#surface !== undefined)) return
    this.#runs = !this.#runs
    this.#onTheWay = 0
    this.#unanswered = []
    if (this.#runs) await this.#start()
    else await this.#session.send('Page.stopScreencast')
  }

  async #fit(width: number, height: number, scale: number): Promise<void> {
    const size = [width, height, scale].join()
    if (size === this.#size) return
    this.#size = size
    await this.#session.send('Emulation.setDeviceMetricsOverride', {
      width: Math.round(width),
      height: Math.round(height),
      deviceScaleFactor: scale,
      mobile: false,
    })
  }

  async #start(): Promise<void> {
    while (this.#runs) {
      try {
        return await this.#session.send('Page.startScreencast', FORMAT)
      } catch {
        // A page refuses it for the moment in which it goes to another site.
        await sleep(TRY_AGAIN_MS)
      }
    }
  }

  taken(): void {
    this.#onTheWay = Math.max(0, this.#onTheWay - 1)
    this.#answer()
  }

  #answer(): void {
    if (this.#onTheWay > PICTURES_ON_THE_WAY) return
    for (const sessionId of this.#unanswered.splice(0)) {
      this.#session.post('Page.screencastFrameAck', { sessionId })
    }
  }

  end(): void {
    this.#surface = undefined
    this.#runs = false
    this.#session.end()
  }
}
