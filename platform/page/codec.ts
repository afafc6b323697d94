/**
 * Turns values into JSON text and back without losing what JSON cannot say. Long texts travel in parts: the
 * browser needs four times as long for 1 MiB in one piece as for the same text in sixteen.
 *
 * The page's side runs this very function from its source text, so it may use nothing from outside itself.
 */
export function createCodec() {
  const PART_LENGTH = 64 * 1024
  const MORE = '+'
  const LAST = '.'
  const TAG = '$as'
  type Tagged = { [TAG]: string; value?: unknown }
  const tagged = (kind: string, value?: unknown): Tagged => ({ [TAG]: kind, value })

  // Copies only what holds something special: a large document of plain data is passed on as it is.
  function pack(value: unknown): unknown {
    if (typeof value === 'string' || typeof value === 'boolean' || value === null) return value
    if (typeof value === 'number') {
      if (Number.isFinite(value) && !Object.is(value, -0)) return value
      return tagged('number', Object.is(value, -0) ? '-0' : String(value))
    }
    if (value === undefined) return tagged('undefined')
    if (typeof value === 'bigint') return tagged('bigint', String(value))
    if (typeof value !== 'object')
      throw new TypeError(`a ${typeof value} cannot cross between page and main process`)
    if (Array.isArray(value)) {
      let copy: unknown[] | undefined
      for (let index = 0; index < value.length; index++) {
        const packed = pack(value[index])
        if (packed !== value[index]) copy ??= value.slice(0, index)
        copy?.push(packed)
      }
      return copy ?? value
    }
    if (value instanceof Date) return tagged('date', pack(value.getTime()))
    if (value instanceof Uint8Array) return tagged('bytes', toBase64(value))
    if (value instanceof Map) return tagged('map', pack([...value]))
    if (value instanceof Set) return tagged('set', pack([...value]))
    if (value instanceof Error) return tagged('error', [value.name, value.message])
    if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) {
      throw new TypeError('only bytes (Uint8Array) can cross between page and main process')
    }
    let copy: [string, unknown][] | undefined
    const keys = Object.keys(value)
    for (let index = 0; index < keys.length; index++) {
      const member = (value as Record<string, unknown>)[keys[index]!]
      const packed = pack(member)
      if (packed !== member) copy ??= keys.slice(0, index).map((key) => [key, (value as never)[key]])
      copy?.push([keys[index]!, packed])
    }
    const plain = copy ? Object.fromEntries(copy) : 'toJSON' in value ? { ...value } : value
    return Object.hasOwn(value, TAG) ? tagged('object', Object.entries(plain)) : plain
  }

  function unpack(value: unknown): unknown {
    if (typeof value !== 'object' || value === null) return value
    if (Object.hasOwn(value, TAG)) return revive(value as Tagged)
    for (const key of Object.keys(value)) {
      const member = (value as Record<string, unknown>)[key]
      const unpacked = unpack(member)
      if (unpacked === member) continue
      Object.defineProperty(value, key, {
        value: unpacked,
        writable: true,
        enumerable: true,
        configurable: true,
      })
    }
    return value
  }

  function revive({ [TAG]: kind, value }: Tagged): unknown {
    if (kind === 'undefined') return undefined
    if (kind === 'number') return Number(value)
    if (kind === 'bigint') return BigInt(value as string)
    if (kind === 'date') return new Date(unpack(value) as number)
    if (kind === 'bytes') return fromBase64(value as string)
    if (kind === 'map') return new Map(unpack(value) as [unknown, unknown][])
    if (kind === 'set') return new Set(unpack(value) as unknown[])
    if (kind === 'error') {
      const [name, message] = value as [string, string]
      return Object.assign(new Error(message), { name })
    }
    return Object.fromEntries((value as [string, unknown][]).map(([key, member]) => [key, unpack(member)]))
  }

  function toBase64(bytes: Uint8Array): string {
    if (typeof Buffer !== 'undefined')
      return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64')
    return (bytes as Uint8Array & { toBase64(): string }).toBase64()
  }

  function fromBase64(text: string): Uint8Array {
    if (typeof Buffer !== 'undefined') return new Uint8Array(Buffer.from(text, 'base64'))
    return (Uint8Array as typeof Uint8Array & { fromBase64(text: string): Uint8Array }).fromBase64(text)
  }

  function encode(value: unknown): string[] {
    const text = JSON.stringify(pack(value))
    const parts: string[] = []
    let start = 0
    while (text.length - start > PART_LENGTH) {
      let end = start + PART_LENGTH
      // Half a surrogate pair would not survive the way.
      if ((text.charCodeAt(end - 1) & 0xfc00) === 0xd800) end--
      parts.push(MORE + text.slice(start, end))
      start = end
    }
    parts.push(LAST + text.slice(start))
    return parts
  }

  /** Calls back with each value whose last part has come, and with its text when that says all. */
  function createDecoder(receive: (value: unknown, json?: string) => void): (part: string) => void {
    let received = ''
    return (part) => {
      received += part.slice(1)
      if (part[0] === MORE) return
      const text = received
      received = ''
      const value = JSON.parse(text)
      if (text.includes(`"${TAG}"`)) receive(unpack(value))
      else receive(value, text)
    }
  }

  return { encode, createDecoder }
}

export type Codec = ReturnType<typeof createCodec>
