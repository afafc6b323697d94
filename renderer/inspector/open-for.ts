import { useState } from 'react'

/** A switch that goes off when something else is selected. */
export function useOpenFor(id: string): readonly [boolean, (open: boolean) => void] {
  const [openId, setOpenId] = useState('')
  if (openId && openId !== id) setOpenId('')
  return [openId === id, (open) => setOpenId(open ? id : '')]
}
