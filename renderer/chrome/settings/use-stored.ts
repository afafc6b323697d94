import { useEffect, useRef, useState } from 'react'
import { state$, usePageState } from '../../app/state.ts'

const SAID_FOR_MS = 1600

/** What became of a control's last change. */
export interface Outcome {
  /** For a moment after the main process has stored it. */
  readonly isStored: boolean
  /** Why it was refused; empty when it was not. */
  readonly refusal: string
}

/**
 * Lets a control show what its user wants until the main process has answered, and the stored value from then on.
 * A refused value stays for `patienceMs`: whoever types is perhaps not done. Of changes that come faster than
 * they can be stored, the last one counts.
 */
export function useStored<Value>(stored: Value, store: (value: Value) => Promise<boolean>, patienceMs = 0) {
  const [wish, setWish] = useState<{ readonly value: Value }>()
  const [isStored, setStored] = useState(false)
  const [refusal, setRefusal] = useState('')
  // The next change that succeeds, here or elsewhere, puts an end to it.
  const isRefused = usePageState((state) => refusal !== '' && state.settingsError === refusal)
  const latest = useRef(wish)
  const isStoring = useRef(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])

  const change = async (value: Value) => {
    clearTimeout(timer.current)
    latest.current = { value }
    setWish(latest.current)
    setStored(false)
    if (isStoring.current) return
    isStoring.current = true
    let sent
    let isDone
    do {
      sent = latest.current
      isDone = await store(sent.value)
    } while (sent !== latest.current)
    isStoring.current = false
    setStored(isDone)
    setRefusal(isDone ? '' : state$.getState().settingsError)
    if (isDone) setWish(undefined)
    const settle = () => (isDone ? setStored(false) : setWish(undefined))
    timer.current = setTimeout(settle, isDone ? SAID_FOR_MS : patienceMs)
  }
  /** For a field that has lost the focus: a refused text goes at once. */
  const leave = () => {
    if (!isStoring.current) setWish(undefined)
  }
  const outcome: Outcome = { isStored, refusal: isRefused ? refusal : '' }
  return { value: wish ? wish.value : stored, change, leave, outcome }
}
