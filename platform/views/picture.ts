import type { ProtocolSession } from '../browser/connection.ts'
import type { ViewBounds } from './types.ts'

const FORMAT = { format: 'jpeg', quality: 85 } as const
/** How long a picture must rest until a finer one is worth its while. */
const REST_MS = 250

/** Where a view is to be seen. */
export interface Surface {
  readonly visible: boolean
  /** Device pixels for one CSS pixel. */
  readonly scale: number
  place(bounds: ViewBounds): void
  paint(picture: Buffer): void
  tell(kind: 'cursor' | 'copy' | 'focus', details?: string): void
}

/** The moving picture of a page. The browser sends one only when something has changed, and no more than are taken. */
export class Picture {
  readonly #session: ProtocolSession
  #surface: Surface | undefined
  #runs = false
  /** Frames that are on their way to the window; nothing stands for a picture that nobody waits for. */
  #unpainted: (number | undefined)[] = []
  #rest: NodeJS.Timeout | undefined

  constructor(session: ProtocolSession) {
    this.#session = session
    session.on('Page.screencastFrame', ({ data, sessionId }) => {
      if (!this.#surface) return
      this.#paint(data, sessionId)
      this.#refineSoon()
    })
  }

  async show(surface: Surface | undefined, { width, height }: ViewBounds): Promise<void> {
    const visible = surface?.visible ? surface : undefined
    this.#surface = visible
    await this.#session.send('Emulation.setDeviceMetricsOverride', {
      width: Math.round(width),
      height: Math.round(height),
      deviceScaleFactor: surface?.scale ?? 1,
      mobile: false,
    })
    if (this.#runs === (this.#surface !== undefined)) return
    this.#runs = !this.#runs
    this.#unpainted = []
    if (this.#runs) await this.#session.send('Page.startScreencast', FORMAT)
    else await this.#session.send('Page.stopScreencast')
  }

  painted(): void {
    const sessionId = this.#unpainted.shift()
    if (sessionId !== undefined) this.#session.post('Page.screencastFrameAck', { sessionId })
  }

  end(): void {
    this.#surface = undefined
    clearTimeout(this.#rest)
    this.#session.end()
  }

  #paint(data: string, sessionId?: number): void {
    this.#unpainted.push(sessionId)
    this.#surface!.paint(Buffer.from(data, 'base64'))
  }

  /** Moving pictures have one pixel for each CSS pixel, also where the screen has more. */
  #refineSoon(): void {
    clearTimeout(this.#rest)
    if (this.#surface!.scale <= 1) return
    this.#rest = setTimeout(async () => {
      const rest = this.#rest
      const { data } = await this.#session.send('Page.captureScreenshot', FORMAT)
      if (this.#rest === rest && this.#surface) this.#paint(data)
    }, REST_MS)
  }
}
