const QUOTE = 0x22
const BACKSLASH = 0x5c
/** So much of a message tells what it is. */
const HEAD = 100
/** Holds a picture of 32 MiB. */
const LONGEST_MESSAGE = 48 * 2 ** 20
/** Longer than any address. A form that a page sends may be of any length, and nobody here reads it. */
const LONGEST_TEXT = 4 * 2 ** 20
/** Pictures, and what our own scripts tell of a page. */
const KEPT_WHOLE = new Set(['Page.screencastFrame', 'Runtime.bindingCalled'])

interface Listener {
  hears(event: string): boolean
  receive(json: string): void
  /** The answer to this call is too long for anybody. */
  missed(call: number): void
}

/** Cuts the browser's messages apart. What a page makes it say has no end, so little of that is ever held. */
export class MessageReader {
  readonly #listener: Listener
  /** Too little of a message to know what it is. */
  #beginning: Buffer = Buffer.alloc(0)
  #message: Message | undefined

  constructor(listener: Listener) {
    this.#listener = listener
  }

  take(data: Buffer): void {
    let rest = this.#beginning.length > 0 ? Buffer.concat([this.#beginning, data]) : data
    this.#beginning = Buffer.alloc(0)
    while (rest.length > 0) {
      const end = rest.indexOf(0)
      if (!this.#message && end < 0 && rest.length < HEAD) {
        this.#beginning = rest
        return
      }
      this.#message ??= new Message(rest.toString('latin1', 0, HEAD), this.#listener)
      this.#message.add(end < 0 ? rest : rest.subarray(0, end))
      if (end < 0) return
      this.#message.end()
      this.#message = undefined
      rest = rest.subarray(end + 1)
    }
  }
}

/** A message on its way. */
class Message {
  readonly #listener: Listener
  readonly #call: string | undefined
  readonly #isWhole: boolean
  #isRead: boolean
  #parts: Buffer[] = []
  #length = 0
  /** The text that the last part has left open, by what stands before it; left out once it is too long. */
  #text: { readonly parts: number; readonly before: number; isLong: boolean } | undefined
  /** What comes next in that text belongs to the sign before it. */
  #isEscaped = false

  constructor(head: string, listener: Listener) {
    const [, call, event] = /^\{"(?:id":(\d+)|method":"([\w.]+)")/.exec(head) ?? []
    this.#listener = listener
    this.#call = call
    this.#isWhole = event === undefined || KEPT_WHOLE.has(event)
    this.#isRead = event === undefined || listener.hears(event)
  }

  add(json: Buffer): void {
    if (!this.#isRead) return
    if (this.#isWhole) this.#keep(json)
    else this.#addShortened(json)
    if (this.#length <= LONGEST_MESSAGE) return
    this.#isRead = false
    this.#parts = []
  }

  end(): void {
    if (this.#isRead) this.#listener.receive(Buffer.concat(this.#parts).toString())
    else if (this.#call !== undefined) this.#listener.missed(Number(this.#call))
  }

  #keep(json: Buffer): void {
    this.#parts.push(json)
    this.#length += json.length
  }

  /** A text that gets too long becomes an empty one. */
  #addShortened(json: Buffer): void {
    let at = 0
    const text = this.#text
    if (text) {
      at = this.#endOfText(json, 0)
      if (!text.isLong) this.#keep(at < 0 ? json : json.subarray(0, at))
      if (this.#length - text.before > LONGEST_TEXT) {
        this.#parts.length = text.parts
        this.#length = text.before
        text.isLong = true
      }
      if (at < 0) return
      this.#text = undefined
      json = json.subarray(at)
      at = 1
    }
    for (let begin = json.indexOf(QUOTE, at); begin >= 0; begin = json.indexOf(QUOTE, at)) {
      at = this.#endOfText(json, begin + 1) + 1
      if (at > 0) continue
      this.#keep(json.subarray(0, begin + 1))
      this.#text = { parts: this.#parts.length, before: this.#length, isLong: false }
      return this.#keep(json.subarray(begin + 1))
    }
    this.#keep(json)
  }

  /** -1 when it goes on beyond this part. */
  #endOfText(json: Buffer, begin: number): number {
    const start = this.#isEscaped ? begin + 1 : begin
    for (let at = start; ; at++) {
      const quote = json.indexOf(QUOTE, at)
      at = quote < 0 ? json.length : quote
      let first = at
      while (first > start && json[first - 1] === BACKSLASH) first--
      this.#isEscaped = (at - first) % 2 === 1
      if (quote < 0 || !this.#isEscaped) return quote
    }
  }
}
