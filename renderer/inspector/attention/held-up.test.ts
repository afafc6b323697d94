import { expect, test } from 'vitest'
import { agent, canvas } from '../../../shared/canvas/fixtures.ts'
import { kernel$ } from '../../app/kernel.ts'
import { state$ } from '../../app/state.ts'
import { chatCoarse$ } from '../../chat/index.ts'
import { followHeldUp, heldUp$ } from './held-up.ts'

test('an agent that asks in its chat is found on the canvas that the operator has left', async () => {
  const stop = followHeldUp()
  const open = (canvasName: string, id: string) =>
    state$.setState(({ docVersion }) => ({
      canvasName,
      doc: canvas([agent(id)]),
      docVersion: docVersion + 1,
    }))
  kernel$.setState({ heldUp: [] })
  open('shop', 'Scout')
  open('yard', 'Miner')
  chatCoarse$.setState({
    'local:Scout': { status: 'live', turnBusy: true, hasBusyTools: false, pendingPermissionId: '1' },
  })
  await expect
    .poll(() => heldUp$.getState())
    .toMatchObject([{ who: 'Scout', canvasName: 'shop', nodeId: 'Scout', agentId: 'Scout' }])
  stop()
})
