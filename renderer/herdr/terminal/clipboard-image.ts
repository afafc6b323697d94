/*
 * Picks one picture out of a paste or a drop and turns it into an extension and Base64, or into an
 * error that can be shown. The extension comes from the MIME type, and from the file name only
 * when the type is not in the table. Size is checked before and after reading.
 */
import {
  ORLEND_CLIPBOARD_IMAGE_MAX_BYTES,
  normalizeImageExtension,
} from '../../../shared/herdr/clipboard-image.ts'
import { bytesToBase64 } from './base64.ts'

export type HerdrClipboardImage =
  | { readonly extension: string; readonly dataBase64: string; readonly byteLength: number }
  | { readonly error: string }

/** What a paste or a drop brings. */
type Transfer = Pick<DataTransfer, 'items' | 'files'>

const MIME_TO_EXT: Readonly<Record<string, string>> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/jpg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/bmp': 'bmp',
}

/**
 * Parameters and case are dropped first: "image/jpeg; q=1" becomes "image/jpeg" and gives "jpg".
 */
export const extensionFromMime = (type: string): string | undefined =>
  MIME_TO_EXT[type.split(';', 1)[0]!.trim().toLowerCase()]

export function extensionFromFileName(name: string): string | undefined {
  const ending = /\.([a-z0-9]+)$/i.exec(name.trim())?.[1]
  return ending && normalizeImageExtension(ending)
}

export const resolvedExtension = ({ type, name }: File): string | undefined =>
  extensionFromMime(type) ?? extensionFromFileName(name)

/** The first picture that a pane can take. Nothing when there is no picture at all. */
export async function extractHerdrClipboardImage(
  data: Transfer | null,
): Promise<HerdrClipboardImage | undefined> {
  // Both lists are read before anything is awaited, because the browser empties a DataTransfer
  // once its event is over.
  const pasted = Array.from(data?.items ?? [])
    .filter(({ kind, type }) => kind === 'file' && isImage(type))
    .flatMap((item) => item.getAsFile() ?? [])
  // A file without a type still counts if its name has a known ending, as "photo.JPEG" does.
  const files = Array.from(data?.files ?? []).filter((file) => resolvedExtension(file) || isImage(file.type))
  // Pictures with a known extension win over the order of the paste: of a TIFF and a PNG the PNG
  // is taken. A lone TIFF is still passed on, so that the answer is an error naming its type and
  // not undefined.
  const image = pasted.find(resolvedExtension) ?? files.find(resolvedExtension) ?? pasted[0] ?? files[0]
  return image && fileToHerdrClipboardImage(image)
}

const isImage = (type: string): boolean => type.toLowerCase().startsWith('image/')

export async function fileToHerdrClipboardImage(file: File): Promise<HerdrClipboardImage> {
  const extension = resolvedExtension(file)
  if (!extension) {
    const what = file.type.trim() || file.name.trim() || '(unknown)'
    return { error: `clipboard image type not allowed: ${what}` }
  }
  // Refuses by the declared size first, so that a huge file is never loaded into memory.
  const declared = sizeError(file.size)
  if (declared) return declared
  const bytes = new Uint8Array(await file.arrayBuffer())
  return sizeError(bytes.length) ?? { extension, dataBase64: bytesToBase64(bytes), byteLength: bytes.length }
}

function sizeError(size: number): { readonly error: string } | undefined {
  if (size <= 0) return { error: 'empty image' }
  if (size <= ORLEND_CLIPBOARD_IMAGE_MAX_BYTES) return undefined
  return { error: `image too large (${size} bytes; max ${ORLEND_CLIPBOARD_IMAGE_MAX_BYTES})` }
}
