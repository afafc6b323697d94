import type { BrowserBounds } from '../../shared/ipc/records/browser.ts'

/** Tells where the box is in the window, now and whenever it has moved or changed its size. Answers how to stop. */
export function followPlace(box: HTMLElement, tell: (place: BrowserBounds) => void): () => void {
  let frame = 0
  let told = ''
  let moves: IntersectionObserver | undefined
  const lookSoon = () => (frame ||= requestAnimationFrame(look))

  const look = () => {
    frame = 0
    const { left, top, right, bottom, width, height } = box.getBoundingClientRect()
    const [x, y, w, h] = [left, top, width, height].map(Math.round) as [number, number, number, number]
    const place = [x, y, w, h].join(' ')
    if (width < 1 || height < 1 || place === told) return
    told = place
    tell({ x, y, width: w, height: h })

    // It watches exactly the place of the box, so it reports as soon as the box moves away from there.
    const margins = [top, innerWidth - right, innerHeight - bottom, left]
    moves?.disconnect()
    // A busy page hears of several moments at once, and the last one counts.
    moves = new IntersectionObserver((seen) => seen.at(-1)!.intersectionRatio < 1 && lookSoon(), {
      rootMargin: margins.map((margin) => `${-Math.floor(margin)}px`).join(' '),
      threshold: 1,
    })
    moves.observe(box)
  }

  const sizes = new ResizeObserver(lookSoon)
  sizes.observe(box)
  window.addEventListener('resize', lookSoon)
  lookSoon()
  return () => {
    cancelAnimationFrame(frame)
    moves?.disconnect()
    sizes.disconnect()
    window.removeEventListener('resize', lookSoon)
  }
}
