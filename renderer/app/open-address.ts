import { getOrlendApi } from './bridge.ts'

/** The main process turns the new window away and hands the address to the operator's own browser. */
export const openOutside = (url: string): void => void window.open(url, '_blank', 'noopener,noreferrer')

/** Opens the address as a page on the canvas, or outside when no page can go there. */
export async function openAsPage(url: string, addPage: () => void): Promise<void> {
  const isPrivate = await getOrlendApi()
    ?.browserIsPrivate?.(url)
    .catch(() => false)
  if (isPrivate) openOutside(url)
  else addPage()
}
