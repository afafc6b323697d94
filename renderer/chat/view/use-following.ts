import { useCallback, useEffect, useRef } from 'react'

/** Nearer to the end than this, the list follows what comes. */
const END_PX = 24

/** Keeps the end of a list in view until the operator scrolls away. `follow` is called after each change. */
export function useFollowing() {
  const list = useRef<HTMLDivElement>(null)
  const follows = useRef(true)
  const pressed = useRef(false)

  const follow = useCallback(() => {
    const element = list.current
    // Text that is being marked stays under the pointer.
    if (element && follows.current && !pressed.current) element.scrollTop = element.scrollHeight
  }, [])

  useEffect(() => {
    const element = list.current!
    let top = 0
    const onScroll = () => {
      const left = element.scrollHeight - element.scrollTop - element.clientHeight
      // What comes in below moves the end away as well; only the operator moves the list up.
      if (left < END_PX) follows.current = true
      else if (element.scrollTop < top) follows.current = false
      top = element.scrollTop
    }
    const onPress = () => (pressed.current = true)
    const onRelease = () => (pressed.current = false)
    // A list that was parked or made wider shows its end again.
    const sizes = new ResizeObserver(follow)
    sizes.observe(element)
    element.addEventListener('scroll', onScroll)
    element.addEventListener('pointerdown', onPress)
    window.addEventListener('pointerup', onRelease)
    window.addEventListener('pointercancel', onRelease)
    return () => {
      sizes.disconnect()
      element.removeEventListener('scroll', onScroll)
      element.removeEventListener('pointerdown', onPress)
      window.removeEventListener('pointerup', onRelease)
      window.removeEventListener('pointercancel', onRelease)
    }
  }, [follow])
  return { list, follow }
}
