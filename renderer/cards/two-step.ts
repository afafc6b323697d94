import { useEffect, useRef, useState } from 'react'
import { ARM_MS } from '../ui/card-helpers.ts'

/**
 * Actions that take two presses. The first one arms the action for a short while; arming another takes its
 * place.
 */
export function useTwoStep<Action extends string>() {
  const [armed, setArmed] = useState<Action>()
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const press = (action: Action, run: () => void) => {
    clearTimeout(timer.current)
    if (armed === action) {
      setArmed(undefined)
      run()
    } else {
      setArmed(action)
      timer.current = setTimeout(setArmed, ARM_MS, undefined)
    }
  }
  return { armed, press }
}
