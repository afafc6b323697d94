/*
 * Speaks the WebSocket protocol over a socket that the HTTP server has handed over. The
 * constructor answers the handshake, then collects incoming bytes, cuts whole frames from them and
 * passes each finished message to `onText`. Outgoing data leaves as one unmasked, final frame per
 * call. The handlers start out empty, so set them right after construction, before the first data
 * event.
 */
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'

const PROTOCOL_ID = '258EAFA5-E914-47DA-95CA-C5AB0DC85B11'
const TEXT = 1
const BYTES = 2
const CLOSE = 8
const PING = 9
const PONG = 10
const FINAL = 0x80

/** The server's end of a connection that a browser has asked for. It sends bytes as well, and takes texts only. */
export class WebSocketConnection {
  onText: (text: string) => void = () => {}
  onClose: () => void = () => {}
  readonly #socket: Duplex
  #received: Buffer = Buffer.alloc(0)
  /** The frames of a message whose last one is still to come. */
  #message: Buffer[] = []

  constructor({ headers }: IncomingMessage, socket: Duplex) {
    this.#socket = socket
    const { createHash } = process.getBuiltinModule('node:crypto')
    const accept = createHash('sha1').update(`${headers['sec-websocket-key']}${PROTOCOL_ID}`).digest('base64')
    socket.write(
      `HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: ${accept}\r\n\r\n`,
    )
    socket.on('data', (chunk: Buffer) => {
      // A chunk may end inside a frame or hold several, so the rest is kept and the loop runs
      // until no whole frame is left.
      this.#received = this.#received.length === 0 ? chunk : Buffer.concat([this.#received, chunk])
      while (this.#takeFrame());
    })
    // Its close event follows.
    socket.on('error', () => {})
    // Sockets of an HTTP server may stay half open, so the other side's end alone would not bring
    // the close event.
    socket.on('end', () => socket.destroy())
    socket.once('close', () => this.onClose())
  }

  send(text: string): void {
    this.#write(TEXT, Buffer.from(text))
  }

  sendBytes(bytes: Buffer): void {
    this.#write(BYTES, bytes)
  }

  close(): void {
    this.#socket.destroy()
  }

  #write(kind: number, payload: Buffer): void {
    const { length } = payload
    let header = Buffer.from([FINAL | kind, length])
    // A length up to 125 fits the second byte. 300 becomes 126, 1, 44; 70_000 becomes 127 and
    // eight bytes, of which the lower four are filled.
    if (length >= 2 ** 16) {
      header = Buffer.from([FINAL | kind, 127, 0, 0, 0, 0, 0, 0, 0, 0])
      header.writeUInt32BE(length, 6)
    } else if (length >= 126) {
      header = Buffer.from([FINAL | kind, 126, length >> 8, length & 0xff])
    }
    this.#socket.cork()
    this.#socket.write(header)
    this.#socket.write(payload)
    this.#socket.uncork()
  }

  /** False when the next frame has not arrived yet. */
  #takeFrame(): boolean {
    const bytes = this.#received
    if (bytes.length < 2) return false
    const short = bytes[1]! & 0x7f
    // Two bytes of header and four of mask, plus the longer length. With 126 the length is at 2,
    // the mask at 4 and the payload at 8.
    const start = 6 + (short === 127 ? 8 : short === 126 ? 2 : 0)
    if (bytes.length < start) return false
    const length =
      short === 127 ? Number(bytes.readBigUInt64BE(2)) : short === 126 ? bytes.readUInt16BE(2) : short
    if (bytes.length < start + length) return false
    this.#received = bytes.subarray(start + length)
    const payload = Buffer.allocUnsafe(length)
    for (let index = 0; index < length; index++) {
      payload[index] = bytes[start + index]! ^ bytes[start - 4 + (index & 3)]!
    }
    this.#take(bytes[0]! & 0x0f, payload, (bytes[0]! & FINAL) !== 0)
    return true
  }

  #take(kind: number, payload: Buffer, isLast: boolean): void {
    if (kind === CLOSE) this.close()
    else if (kind === PING) this.#write(PONG, payload)
    else if (kind !== PONG) {
      // Decoded only when complete, since a character may be split between two frames. A ping in
      // between leaves the collected frames alone.
      this.#message.push(payload)
      if (!isLast) return
      const text = Buffer.concat(this.#message).toString()
      this.#message = []
      this.onText(text)
    }
  }
}
