import type { Part } from '../../../shared/work/types.ts'

const IMAGE_ADDRESS = /\.(?:png|jpe?g|gif|webp|svg)(?:\?|$)/i

export function isImagePart(part: Part): boolean {
  if (part.kind !== 'url' && part.kind !== 'raw') return false
  return (
    part.mediaType?.startsWith('image/') === true || (part.kind === 'url' && IMAGE_ADDRESS.test(part.url))
  )
}

export function imageSrc(part: Part): string | undefined {
  if (!isImagePart(part)) return undefined
  if (part.kind === 'raw') return `data:${part.mediaType};base64,${part.bytesBase64}`
  return part.kind === 'url' ? part.url : undefined
}

/** Marks that turn the direction of writing could make one address look like another. */
export const plainAddress = (url: string): string =>
  url.replace(/[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, encodeURIComponent)

/** Agents may write any address. The page opens no others. */
export const isWebAddress = (url: string): boolean => /^https?:\/\//i.test(url) && URL.canParse(url)
