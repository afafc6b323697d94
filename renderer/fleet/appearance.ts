import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { messageOf } from '../../shared/message-of.ts'
import { getOrlendApi } from '../app/bridge.ts'
import { refreshFleet } from '../app/fleet.ts'
import { state$ } from '../app/state.ts'

type Appearance = NonNullable<RemoteHost['appearance']>

const latest = new Map<string, number>()
let revisions = 0
let saved: Promise<void> = Promise.resolve()

/**
 * Shows how a machine looks from now on, and saves it behind what is being saved already. Of several choices for
 * one machine only the last is written, and only its failure is told.
 */
export function setFleetAppearance(
  host: RemoteHost,
  { color, glyph }: Appearance,
  onError: (message: string) => void,
): void {
  const appearance = { ...(color && { color }), ...(glyph && { glyph }) }
  const revision = ++revisions
  const isLatest = () => latest.get(host.id) === revision
  latest.set(host.id, revision)
  state$.setState(({ fleetHosts }) => ({
    fleetHosts: fleetHosts.map((one) => (one.id === host.id ? { ...one, appearance } : one)),
  }))
  saved = saved.then(async () => {
    if (!isLatest()) return
    try {
      await persistAppearance(host, appearance)
    } catch (cause) {
      if (!isLatest()) return
      onError(messageOf(cause))
      void refreshFleet()
    }
  })
}

async function persistAppearance(chosen: RemoteHost, appearance: Appearance): Promise<void> {
  const upsert = getOrlendApi()?.hostsUpsert
  if (!upsert) throw new Error('Host appearance API unavailable')
  // The registry replaces the whole record, which may have changed since the choice.
  const host = state$.getState().fleetHosts.find(({ id }) => id === chosen.id) ?? chosen
  const answer = await upsert({ ...host, appearance })
  if (!answer.ok) throw new Error(answer.message || 'Could not save station appearance')
}
