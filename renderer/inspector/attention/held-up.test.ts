/*
 * Checks the merged list of held-up work, and the region severity derived from it, through the
 * real stores. Updates are gathered for a short while before they are published, so the
 * expectations poll. The stores outlive a test, so each one sets the state it depends on, and the
 * followers are stopped when it finishes.
 */
import { expect, onTestFinished, test } from 'vitest'
import { agent, canvas, region } from '../../../shared/canvas/fixtures.ts'
import type { HeldUp } from '../../../shared/ipc/records/factory.ts'
import { kernel$ } from '../../app/kernel.ts'
import { state$ } from '../../app/state.ts'
import { chatCoarse$ } from '../../chat/index.ts'
import { followHeldUp, heldUp$ } from './held-up.ts'
import { followRegionRollups, regionRollups$ } from './region-rollups.ts'

const heldUp = (kind: HeldUp['kind'], canvasName: string, nodeId: string): HeldUp => ({
  id: `${kind} ${nodeId}`,
  kind,
  canvasName,
  nodeId,
  who: nodeId,
  what: 'waits',
  todo: 'Go there.',
})

test('an agent that asks in its chat is found on the canvas that the operator has left', async () => {
  onTestFinished(followHeldUp())
  // The version has to go up with each canvas, because the follower derives anew on a change of
  // `docVersion`.
  const open = (canvasName: string, id: string) =>
    state$.setState(({ docVersion }) => ({
      canvasName,
      doc: canvas([agent(id)]),
      docVersion: docVersion + 1,
    }))
  // An empty list means known and nothing there; with undefined the result would stay undefined,
  // whatever the chats say.
  kernel$.setState({ heldUp: [] })
  open('shop', 'Scout')
  open('yard', 'Miner')
  chatCoarse$.setState({
    'local:Scout': { status: 'live', turnBusy: true, hasBusyTools: false, pendingPermissionId: '1' },
  })
  await expect
    .poll(() => heldUp$.getState())
    .toMatchObject([{ who: 'Scout', canvasName: 'shop', nodeId: 'Scout', agentId: 'Scout' }])
})

test('questions come first, and those of the open canvas before the others', async () => {
  // `true` replaces the state instead of merging, which removes the pending chat of the test
  // before.
  chatCoarse$.setState({}, true)
  state$.setState({ canvasName: 'yard', doc: canvas([]) })
  onTestFinished(followHeldUp())
  kernel$.setState({
    heldUp: [
      heldUp('stands', 'yard', 'a'),
      heldUp('asks', 'shop', 'b'),
      heldUp('rests', 'yard', 'c'),
      heldUp('asks', 'yard', 'd'),
    ],
  })
  // `d` asks here, `b` asks elsewhere; `a` and `c` share the last rank and keep their order.
  await expect.poll(() => heldUp$.getState()?.map(({ nodeId }) => nodeId)).toEqual(['d', 'b', 'a', 'c'])
})

test('a region waits for the operator as long as somebody in it does', async () => {
  chatCoarse$.setState({}, true)
  kernel$.setState({ heldUp: [] })
  state$.setState({ canvasName: 'yard', doc: canvas([region('r'), agent('Scout'), agent('Miner')]) })
  onTestFinished(followHeldUp())
  onTestFinished(followRegionRollups())
  const severity = () => regionRollups$.getState()[0]?.severity
  for (const [held, expected] of [
    [heldUp('rests', 'yard', 'Scout'), 'idle'],
    [heldUp('asks', 'yard', 'Scout'), 'attention'],
    [heldUp('asks', 'shop', 'Scout'), 'idle'],
    [heldUp('stands', 'yard', 'Miner'), 'attention'],
  ] as const) {
    // From the second round on, the expected value differs from the one before, so a poll cannot
    // pass on a stale result.
    kernel$.setState({ heldUp: [held] })
    await expect.poll(severity).toBe(expected)
  }
})
