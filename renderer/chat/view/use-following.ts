import { useCallback, useEffect, useRef } from 'react'

/** Nearer to the end than this, the list follows what comes. */
const END_PX = 24

/**
 * Keeps the end of a scrolled list in view until the operator turns to something further up. The list has one child,
 * which holds all its items; `follow` is called when they have changed.
 */
export function useFollowing() {
  const list = useRef<HTMLDivElement>(null)
  const follows = useRef(true)
  const isPressed = useRef(false)
  const top = useRef(0)

  const follow = useCallback(() => {
    const element = list.current
    // Text that is being marked stays under the pointer.
    if (!element || !follows.current || isPressed.current) return
    element.scrollTop = element.scrollHeight
    // Further up than before when the oldest items have gone, and nobody has moved it there.
    top.current = element.scrollTop
  }, [])

  useEffect(() => {
    const element = list.current!
    const setFollows = (value: boolean) => {
      follows.current = value
      // Else the browser moves the list too, to hold in place what is in view while items further up get their real height.
      element.style.overflowAnchor = value ? 'none' : ''
    }
    const lookWhere = () => {
      const left = element.scrollHeight - element.scrollTop - element.clientHeight
      // What comes in below moves the end away as well; only the operator moves the list up.
      if (left < END_PX) setFollows(true)
      else if (element.scrollTop < top.current) setFollows(false)
      top.current = element.scrollTop
    }
    const onClick = ({ target }: MouseEvent) => {
      // An opened part is read from its start, so the view stops following the end.
      if ((target as Element).closest('summary')) setFollows(false)
    }
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'End') return
      // The browser would go where the end was before the items there were drawn.
      event.preventDefault()
      setFollows(true)
      follow()
    }
    const onPress = () => (isPressed.current = true)
    const onRelease = () => (isPressed.current = false)
    // Items that come near the view get their real height.
    const sizes = new ResizeObserver(() => {
      lookWhere()
      follow()
    })
    setFollows(true)
    sizes.observe(element)
    sizes.observe(element.firstElementChild!)
    element.addEventListener('scroll', lookWhere)
    element.addEventListener('click', onClick)
    element.addEventListener('keydown', onKey)
    element.addEventListener('pointerdown', onPress)
    window.addEventListener('pointerup', onRelease)
    window.addEventListener('pointercancel', onRelease)
    return () => {
      sizes.disconnect()
      element.removeEventListener('scroll', lookWhere)
      element.removeEventListener('click', onClick)
      element.removeEventListener('keydown', onKey)
      element.removeEventListener('pointerdown', onPress)
      window.removeEventListener('pointerup', onRelease)
      window.removeEventListener('pointercancel', onRelease)
    }
  }, [follow])
  return { list, follow }
}
