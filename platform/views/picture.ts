import type { ProtocolSession } from '../browser/connection.ts'
import type { ViewBounds } from './types.ts'

const FORMAT = { format: 'jpeg', quality: 85 } as const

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
  /** Frames that are on their way to the window. */
  #untaken: number[] = []

  constructor(session: ProtocolSession) {
    this.#session = session
    session.on('Page.screencastFrame', ({ data, sessionId }) => {
      if (!this.#surface) return
      this.#untaken.push(sessionId)
      this.#surface.paint(Buffer.from(data, 'base64'))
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
    this.#untaken = []
    if (this.#runs) await this.#session.send('Page.startScreencast', FORMAT)
    else await this.#session.send('Page.stopScreencast')
  }

  taken(): void {
    const sessionId = this.#untaken.shift()
    if (sessionId !== undefined) this.#session.post('Page.screencastFrameAck', { sessionId })
  }

  end(): void {
    this.#surface = undefined
    this.#session.end()
  }
}
