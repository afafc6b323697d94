/*
 * Keeps the views of one window under numeric ids and carries pictures and messages between them
 * and the window's page over one web socket. `reachable` supplies the way to connect, and a lost
 * or refused connection is tried again until another way replaces it. While there is no connection
 * the views stay attached without a surface. The page's 'window' message then gives all of them
 * new surfaces.
 */
import type { WebSocketConnection } from '../page/web-socket.ts'
import type { Surface } from './picture.ts'
import { screen } from './screen.ts'
import type { ContentView, EmbeddedView } from './types.ts'
import { View } from './view.ts'

const RECONNECT_MS = 1_000

type OwnDialogs = Pick<Surface, 'chooseFiles' | 'showBox'>
export type Connect = (accept: (connection: WebSocketConnection | undefined) => void) => Promise<void>

type Message =
  | readonly ['window', { readonly visible: boolean; readonly scale: number }]
  | readonly ['taken', number]
  | readonly ['focused', number, boolean]
  | readonly ['input', number, ...Parameters<View['input']>]

/** The views in a window, and the way to the page that shows them. */
export class WindowViews implements ContentView {
  readonly #views = new Map<number, View>()
  readonly #dialogs: OwnDialogs
  #connect: Connect | undefined
  #connection: WebSocketConnection | undefined
  #connecting = false
  #window = { visible: true, scale: 1 }
  #lastId = 0

  constructor(dialogs: OwnDialogs) {
    this.#dialogs = dialogs
  }

  add(view: EmbeddedView): void {
    if (!(view instanceof View)) throw new TypeError('Only views of this platform fit into a window.')
    // A view that is added twice keeps its id. Ids count up from 1 and are not used again, so a
    // late message for a removed view cannot reach another one.
    if (![...this.#views.values()].includes(view)) this.#views.set(++this.#lastId, view)
    if (this.#connection) this.#show()
    else {
      view.moveTo(this)
      void this.#open()
    }
  }

  remove(view: EmbeddedView): void {
    for (const [id, held] of this.#views) {
      if (held !== view) continue
      this.#views.delete(id)
      this.#tell('remove', id)
      held.leave(this)
    }
  }

  /** The window has a new document, or the one that it has can be reached again. */
  reachable(connect: Connect): void {
    this.#connect = connect
    this.#connecting = false
    // `#connect` is already the new one here. When the old connection reports its end, the views
    // lose their surfaces, but `tryAgain` stops at its first check and starts no second attempt.
    this.#connection?.close()
    void this.#open()
  }

  async #open(): Promise<void> {
    const connect = this.#connect
    if (!connect || this.#connecting) return
    this.#connecting = true
    const tryAgain = () => {
      if (this.#connect !== connect) return
      this.#connecting = false
      // Checked again when the timer fires, since the window may have a new document by then.
      // `unref` keeps this timer from holding the process alive.
      setTimeout(() => this.#connect === connect && this.#open(), RECONNECT_MS).unref()
    }
    await connect((connection) => {
      // An answer to an outdated attempt: its connection is closed, not adopted.
      if (this.#connect !== connect) return connection?.close()
      if (!connection) return tryAgain()
      this.#connecting = false
      this.#connection = connection
      connection.onText = (text) => this.#receive(JSON.parse(text) as Message)
      connection.onClose = () => {
        // The end of an earlier connection must not take the surfaces from views that a newer one
        // already serves.
        if (this.#connection !== connection) return
        this.#connection = undefined
        for (const view of this.#views.values()) view.moveTo(this)
        tryAgain()
      }
    }).catch(tryAgain)
  }

  #tell(kind: string, id: number, details?: unknown): void {
    this.#connection?.send(JSON.stringify([kind, id, details]))
  }

  #show(): void {
    for (const [id, view] of this.#views) view.moveTo(this, this.#surfaceOf(id))
  }

  #surfaceOf(id: number): Surface {
    // The id goes before each picture as four bytes, highest first: id 258 is sent as 0, 1 in its
    // upper middle and lower middle bytes after a leading 0, and then 2.
    const header = Buffer.alloc(4)
    header.writeUInt32BE(id)
    // Visibility and scale are copied into the surface. A change of either therefore needs new
    // surfaces, which `#show` makes.
    return {
      ...this.#window,
      ...this.#dialogs,
      place: (bounds) => this.#tell('place', id, bounds),
      paint: (picture) => this.#connection?.sendBytes(Buffer.concat([header, picture])),
      tell: (kind, details) => this.#tell(kind, id, details),
    }
  }

  #receive(message: Message): void {
    if (message[0] === 'window') {
      this.#window = message[1]
      screen.scale = message[1].scale
      return this.#show()
    }
    const view = this.#views.get(message[1])
    if (message[0] === 'taken') view?.taken()
    else if (message[0] === 'focused') view?.focused(message[2])
    else view?.input(message[2], message[3])
  }
}
