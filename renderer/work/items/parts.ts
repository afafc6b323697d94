import { writtenOut } from '../../../shared/written-out.ts'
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

const NAMES_SITE_PLAINLY = /^https?:\/\/[!-~]*?(?:[/?#]|$)/i

/** As it is, not as it looks: letters of other scripts could make one site look like another. */
export function plainAddress(url: string): string {
  const plain = writtenOut(url)
  const isClear = !isWebAddress(url) || (plain === url && NAMES_SITE_PLAINLY.test(url))
  return isClear ? plain : new URL(url).href
}

/** Agents may write any address. The page opens no others. */
export const isWebAddress = (url: string): boolean => /^https?:\/\//i.test(url) && URL.canParse(url)
