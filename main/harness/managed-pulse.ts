/*
 * Lets one part of the program type a pulse into a seat through a writer that another part
 * installs, and passes on the news that a seat is ready. The writer is module state: while none is
 * set, a delivery answers false and types nothing.
 */
import { Subscribers } from '../base/subscribers.ts'

/** Types a text into a seat that is free at this moment; answers whether it did. */
export type ManagedPulseWriter = (bindingId: string, text: string) => Promise<boolean>

export interface ManagedPulseReady {
  readonly bindingId: string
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
