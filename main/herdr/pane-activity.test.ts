/*
 * Builds a small canvas whose nodes point at panes of one hand-made mirror, and checks which nodes
 * get an activity. The same nodes are then looked at from a station that is itself the machine
 * `box`.
 */
import { expect, test } from 'vitest'
import { canvas, note } from '../../shared/canvas/fixtures.ts'
import type { HerdrMirror } from './mirror.ts'
import { paneActivity } from './pane-activity.ts'
import type { HerdrRow } from './types.ts'

test('a node shows what the agent in its pane is doing, as far as that is known', () => {
  // `done` has an empty first field, so its second spelling counts. The 7 of `silent` is no text,
  // so that node is left out.
  const panes: Readonly<Record<string, HerdrRow>> = {
    busy: { agent_status: 'Working' },
    done: { agent_status: '', agentStatus: 'done' },
    silent: { agent_status: 7 },
  }
  const mirror = { lookupPane: (id: string) => panes[id] } as HerdrMirror
  const nodes = [
    ...['busy', 'done', 'silent', 'gone'].map((paneId) => note(paneId, { herdr: { host: 'box', paneId } })),
    note('elsewhere', { herdr: { host: 'unknown', paneId: 'busy' } }),
    note('half', { herdr: { host: 'box' } }),
    note('plain'),
  ]
  const mirrors = { mirrorFor: (host: string) => (host === 'box' ? mirror : undefined) }
  const found = [...paneActivity(canvas(nodes, []), mirrors)].map(([id, { harness }]) => [id, harness])
  expect(found).toEqual([
    ['busy', 'working'],
    ['done', 'attention'],
  ])

  // The canvases of a Remote call it by its name, and mean the Ruvoded Center by "local".
  const own = { mirrorFor: (host: string) => (host === 'local' ? mirror : undefined) }
  // Seen from `box`, the host `box` is looked up as `local`, while `local` is another machine. So
  // `far` gets no activity, although its pane id exists here.
  const ofCenter = note('far', { herdr: { host: 'local', paneId: 'busy' } })
  const onRemote = paneActivity(canvas([...nodes, ofCenter], []), own, { role: 'remote', hostId: 'box' })
  expect([...onRemote.keys()]).toEqual(['busy', 'done'])
})
