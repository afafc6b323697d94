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
export function base64ToUtf8(base64: string): string {
  let binary: string
  try {
    binary = atob(base64)
  } catch {
    return ''
  }
  const bytes = new Uint8Array(binary.length)
  for (let at = 0; at < binary.length; at++) bytes[at] = binary.charCodeAt(at)
  return decoder.decode(bytes)
}
