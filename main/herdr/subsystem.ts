import type { OpenSubsystem, Shell } from '../base/subsystem.ts'
import type { Push } from '../ipc/calls.ts'
import { Ssh } from '../ssh/index.ts'
import { herdrCalls } from './herdr-calls.ts'
import { createHerdrPlane, type HerdrPlane } from './herdr-plane.ts'
import { herdrOverSsh } from './over-ssh.ts'
import { paneActivity } from './pane-activity.ts'
import { StreamOwners } from './stream-owners.ts'

/** Terminals that live in another multiplexer. It runs on when the application ends. */
export const herdr = {
  open: ({ messages, push, run }: Shell<Ssh>): OpenSubsystem => {
    const plane = createHerdrPlane(herdrOverSsh(() => run(Ssh)))
    const owners = new StreamOwners(messages, plane.sessions)
    pushChanges(plane, push)
    return {
      calls: herdrCalls(plane, owners),
      start: [{ name: 'herdr', run: plane.start, onQuit: plane.beginShutdown }],
      end: [
        {
          name: 'herdr',
          beginShutdown: plane.beginShutdown,
          drain: async () => {
            const { clean, retained } = await plane.drainOnQuit()
            if (clean) return undefined
            return { message: `herdr shutdown retained ${retained} component resource(s)` }
          },
        },
      ],
      memberActivity: (doc) => ({ terminalStatusByNodeId: paneActivity(doc, plane.mirrors) }),
      liveWork: () => ({ attachedHerdrStreams: plane.sessions.activeControlCount() }),
    }
  },
}

function pushChanges({ mirrors, serviceMap }: HerdrPlane, push: Push): void {
  const wasFresh = new Map<string, boolean>()
  mirrors.onChange((hostId) => {
    const fresh = mirrors.mirrorFor(hostId)?.isFresh() ?? false
    const kind = wasFresh.get(hostId) === fresh ? 'change' : 'state'
    wasFresh.set(hostId, fresh)
    push('herdrMirrorEvent', { hostId, kind, fresh })
  })
  serviceMap.changes.add((service) => push('herdrServiceMapEvent', service))
}
