/*
 * Joins the herdr plane, the stream owners and the station's configuration into one subsystem for
 * the application shell. Calls from pages go through the owners to the plane's sessions, while
 * changes in the plane are pushed the other way as events. On a quit the plane first refuses new
 * work and is then drained; whatever remains is reported as harmless.
 */
import type { Station } from '../../shared/canvas/station-hosts.ts'
import type { OpenSubsystem, Shell } from '../base/subsystem.ts'
import type { Push } from '../ipc/calls.ts'
import { Ssh } from '../ssh/index.ts'
import { asOnCanvases, herdrCalls } from './herdr-calls.ts'
import { createHerdrPlane, type HerdrPlane } from './herdr-plane.ts'
import { herdrOverSsh } from './over-ssh.ts'
import { paneActivity } from './pane-activity.ts'
import { StationRepository } from '../station/index.ts'
import { StreamOwners } from './stream-owners.ts'

/** Terminals that live in another multiplexer. It runs on when the application ends. */
export const herdr = {
  open: ({ messages, push, run }: Shell<Ssh | StationRepository>): OpenSubsystem => {
    // Passed as a function, so ssh is asked for only when the plane calls it.
    const plane = createHerdrPlane(herdrOverSsh(() => run(Ssh)))
    const owners = new StreamOwners(messages, plane.sessions)
    // Read anew at each call, so later events and calls go by the configuration of that moment. It
    // is undefined when there is none.
    const station = async () => (await run((await run(StationRepository)).configuration))?.configuration
    pushChanges(plane, push, station)
    return {
      calls: herdrCalls(plane, owners, station),
      start: [{ name: 'herdr', run: plane.start, onQuit: plane.beginShutdown }],
      end: [
        {
          name: 'herdr',
          beginShutdown: plane.beginShutdown,
          drain: async () => {
            const { clean, retained } = await plane.drainOnQuit()
            if (clean) return undefined
            // Another machine may not answer for minutes. What runs here for its sake ends with the processes and ssh.
            return {
              message: `herdr shutdown retained ${retained} component resource(s)`,
              harmless: true,
            }
          },
        },
      ],
      memberActivity: async (doc) => ({
        terminalStatusByNodeId: paneActivity(doc, plane.mirrors, await station()),
      }),
      liveWork: () => ({ attachedHerdrStreams: plane.sessions.activeControlCount() }),
    }
  },
}

function pushChanges(
  { mirrors, serviceMap }: HerdrPlane,
  push: Push,
  station: () => Promise<Station | undefined>,
): void {
  // One change is pushed once for each entry that `asOnCanvases` returns, and not at all when that
  // is empty.
  const tell = <Told extends { readonly hostId: string }>(told: Told, pushIt: (event: Told) => void) =>
    station().then(
      (here) => asOnCanvases(told, here).forEach(pushIt),
      // Without its database the station shows no panes either.
      () => undefined,
    )
  const wasFresh = new Map<string, boolean>()
  mirrors.onChange((hostId) => {
    const fresh = mirrors.mirrorFor(hostId)?.isFresh() ?? false
    // The first change of a host is a 'state', since undefined equals neither true nor false.
    // Freshness of true, true, false gives state, change, state.
    const kind = wasFresh.get(hostId) === fresh ? 'change' : 'state'
    // Stored before the station is awaited, so a second change that follows at once is compared
    // with this one.
    wasFresh.set(hostId, fresh)
    void tell({ hostId, kind, fresh } as const, (event) => push('herdrMirrorEvent', event))
  })
  serviceMap.changes.add((service) => void tell(service, (event) => push('herdrServiceMapEvent', event)))
}
