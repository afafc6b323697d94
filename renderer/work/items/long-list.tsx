import { startTransition, useEffect, useRef, useState } from 'react'
import type { ReactNode } from 'react'

/** Together they are higher than a window, and are drawn within a frame. */
const STRETCH = 8
/** How far outside the view things are drawn, so that they stand there when they are scrolled in. */
const AHEAD = '500px'

interface LongListProps<Item> {
  items: readonly Item[]
  /** The rough height of an item, which counts until the item is drawn. */
  itemHeight: number
  /** Where it is read first. */
  startsAt?: 'start' | 'end'
  /** Is drawn wherever it stands, so that it can be scrolled to. */
  shown?: Item
  className?: string
  children: (item: Item) => ReactNode
}

/** Draws only what is near the view. All the rest keeps its height, so that the scroll bar tells the truth. */
export function LongList<Item>({
  items,
  itemHeight,
  startsAt = 'start',
  shown,
  className,
  children,
}: LongListProps<Item>) {
  const count = Math.ceil(items.length / STRETCH)
  return Array.from({ length: count }, (_, index) => {
    const stretch = items.slice(index * STRETCH, (index + 1) * STRETCH)
    return (
      <Stretch
        key={index}
        className={className}
        // The last stretch may hold a single item.
        startsNear={startsAt === 'start' ? index === 0 : index >= count - 2}
        isShown={shown !== undefined && stretch.includes(shown)}
        height={stretch.length * itemHeight}
      >
        {() => stretch.map(children)}
      </Stretch>
    )
  })
}

interface StretchProps {
  startsNear: boolean
  isShown: boolean
  height: number
  className: string | undefined
  children: () => ReactNode
}

function Stretch({ startsNear, isShown, height, className, children }: StretchProps) {
  const box = useRef<HTMLDivElement>(null)
  const [isNear, setNear] = useState(startsNear)
  const [seenHeight, setSeenHeight] = useState<number>()
  useEffect(() => {
    const options = { scrollMargin: AHEAD }
    const observer = new IntersectionObserver((entries) => {
      const { isIntersecting, boundingClientRect, target } = entries.at(-1)!
      const leaves = !isIntersecting && target.hasChildNodes()
      if (leaves && isInUse(target)) return
      // These rows are out of sight: they are drawn when there is time.
      startTransition(() => {
        if (leaves) setSeenHeight(boundingClientRect.height)
        setNear(isIntersecting)
      })
    }, options)
    observer.observe(box.current!)
    return () => observer.disconnect()
  }, [])
  const isDrawn = isNear || isShown
  return (
    <div ref={box} className={className} style={isDrawn ? undefined : { height: seenHeight ?? height }}>
      {isDrawn && children()}
    </div>
  )
}

/** Rows in which the operator types, drags, or has opened or selected something stay drawn. */
const isInUse = (stretch: Element): boolean =>
  stretch.matches(':has(:focus, [data-in-hand], details[open])') ||
  (getSelection()?.containsNode(stretch, true) ?? false)
