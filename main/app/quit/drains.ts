import type { QuitComponent, Retained } from '../../base/subsystem.ts'

/** Runs each component's drain at most once; one that had to leave something is drained again at the next attempt. */
export function createDrains(components: readonly QuitComponent[]) {
  const flights = new Map<string, Promise<Retained | undefined>>()

  const start = (component: QuitComponent, reason: string) => {
    const running = flights.get(component.name)
    if (running !== undefined) return running
    const flight = component.drain(reason)
    flights.set(component.name, flight)
    const forget = () => flights.get(component.name) === flight && flights.delete(component.name)
    flight.then((retained) => retained !== undefined && forget(), forget)
    return flight
  }

  const drain = async (component: QuitComponent, reason: string) => {
    const retained = await start(component, reason)
    if (retained === undefined) return
    if (!retained.harmless) throw new Error(retained.message)
    console.error(retained.message)
  }

  return {
    beginShutdown(reason: string): void {
      for (const component of components) component.beginShutdown?.(reason)
    },
    async drainOne(name: string, reason: string): Promise<void> {
      const component = components.find((candidate) => candidate.name === name)
      if (component !== undefined) await drain(component, reason)
    },
    /** One after another, in the order of the table; the first that fails stops the rest. */
    async drainAll(reason: string): Promise<void> {
      for (const component of components) await drain(component, reason)
    },
  }
}
