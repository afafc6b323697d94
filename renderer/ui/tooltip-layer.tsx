/*
 * Draws the tooltip that startTooltips reports, in a portal on the body. Each one renders twice:
 * first without a place so that it can be measured, then at the place computed from its size,
 * before the browser paints.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { placeTooltip, startTooltips, TOOLTIP_ID } from './tooltips.ts'
import type { ActiveTooltip, TooltipPlace } from './tooltips.ts'
import css from './tooltip-layer.module.css'

/** The page's one tooltip. Elements opt in with `title`, `aria-label` or `data-tooltip`. */
export function TooltipLayer() {
  const [active, setActive] = useState<ActiveTooltip>()
  const [place, setPlace] = useState<TooltipPlace>()
  const element = useRef<HTMLDivElement>(null)

  useEffect(
    () =>
      startTooltips((next) => {
        // Puts `data-positioned` back to false until the new text has been measured.
        setPlace(undefined)
        setActive(next)
      }),
    [],
  )

  useLayoutEffect(() => {
    if (!active) return
    // The ref is set here: layout effects run after the commit, and an active tooltip has rendered
    // its element.
    const { width, height } = element.current!.getBoundingClientRect()
    setPlace(placeTooltip(active.target.getBoundingClientRect(), { width, height }, window.innerWidth))
  }, [active])

  if (!active) return null
  return createPortal(
    <div
      ref={element}
      id={TOOLTIP_ID}
      role="tooltip"
      data-placement={place?.placement ?? 'top'}
      data-positioned={place !== undefined}
      className={css.tooltip}
      style={{ left: place?.left ?? 0, top: place?.top ?? 0 }}
    >
      {active.text}
    </div>,
    document.body,
  )
}
