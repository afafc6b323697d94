/** Larger ones take several times as long. */
const SLICE_BYTES = 8 * 1024

export function bytesToBase64(bytes: Uint8Array): string {
  let binary = ''
  for (let at = 0; at < bytes.length; at += SLICE_BYTES) {
    binary += Reflect.apply(String.fromCharCode, null, bytes.subarray(at, at + SLICE_BYTES))
  }
  return btoa(binary)
}

export const utf8ToBase64 = (text: string): string => bytesToBase64(new TextEncoder().encode(text))

const decoder = new TextDecoder('utf-8', { ignoreBOM: true })

/** Empty when that is no Base64. */
export const base64ToUtf8 = (base64: string): string => decoder.decode(base64ToBytes(base64))

/** Empty when that is no Base64. */
export function base64ToBytes(base64: string): Uint8Array {
  try {
    return decode(base64)
  } catch {
    return new Uint8Array()
  }
}

/** The browser's own takes a fraction of the time, which shows when a pane prints without end. */
const decode: (base64: string) => Uint8Array =
  (Uint8Array as { readonly fromBase64?: typeof decode }).fromBase64?.bind(Uint8Array) ??
  ((base64) => Uint8Array.from(atob(base64), (char) => char.charCodeAt(0)))
