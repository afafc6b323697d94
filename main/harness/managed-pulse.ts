import type { WritePromptOptions } from './managed-terminal-drive.ts'
import { Subscribers } from '../base/subscribers.ts'

/** Types a text into a seat that is free at this moment; answers whether it did. */
export type ManagedPulseWriter = (bindingId: string, text: string) => Promise<boolean>

export interface ManagedPulseReady {
  readonly bindingId: string
  readonly epoch: string
}

/** A pulse that finds its seat busy is not kept: the next one will say the same. */
export function makeManagedPulseDeliver(
  writePrompt: (bindingId: string, text: string, options: WritePromptOptions) => Promise<boolean>,
  isReady: (bindingId: string) => boolean,
): ManagedPulseWriter {
  return (bindingId, text) => writePrompt(bindingId, text, { ready: isReady(bindingId), queueIfBusy: false })
}

let installed: ManagedPulseWriter | undefined

export function setManagedPulseDeliver(writer: ManagedPulseWriter | undefined): void {
  installed = writer
}

export async function managedPulseDeliver(bindingId: string, text: string): Promise<boolean> {
  return installed ? installed(bindingId, text) : false
}

const subscribers = new Subscribers<ManagedPulseReady>('[term] managed-pulse ready listener failed:')

export function subscribeManagedPulseReady(listener: (event: ManagedPulseReady) => void): () => void {
  return subscribers.add(listener)
}

export function publishManagedPulseReady(event: ManagedPulseReady): void {
  subscribers.tell(event)
}

/** Answers how to call it off. */
export function scheduleManagedPulseReady(
  event: ManagedPulseReady,
  delayMs: number,
  stillCurrent: () => boolean,
): () => void {
  const timer = setTimeout(
    () => {
      if (stillCurrent()) publishManagedPulseReady(event)
    },
    Math.max(0, delayMs),
  ).unref()
  return () => clearTimeout(timer)
}
