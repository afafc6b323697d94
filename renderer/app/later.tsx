import { lazy, useState } from 'react'
import type { ComponentType } from 'react'

/**
 * A part of the page that comes when the page has nothing else to do, or when it is needed. React shows what it has to
 * wait for 0.3 s late, and what somebody types into a new part until then is lost.
 */
export function later<Props extends object>(load: () => Promise<ComponentType<Props>>): ComponentType<Props> {
  let part: ComponentType<Props> | undefined
  const fetch = async () => ({ default: (part = await load()) })
  const late = lazy(fetch)
  globalThis.requestIdleCallback?.(() => void fetch().catch(() => undefined))
  return function Later(props) {
    const [Part] = useState(() => part ?? late)
    return <Part {...props} />
  }
}
