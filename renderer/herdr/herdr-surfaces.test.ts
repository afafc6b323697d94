/*
 * Opens, reopens and closes views of panes and checks after each step that the dock's order of
 * recent use agrees with the store. Closing works from both sides: through the dock's surface,
 * which must also end the stream, and through the store's view.
 */
import { expect, test } from 'vitest'
import { replaceOrlendApi } from '../app/bridge.ts'
import { closeWorkbenchSurface, dock$ } from '../app/dock.ts'
import { listSubsystems } from '../app/subsystem-parts.ts'
import { herdr$ } from './herdr-store.ts'
import { closeHerdrTerminal, openHerdrTerminal, setTerminalStreamId } from './pane-views.ts'
import { herdrPanes } from './subsystem.tsx'

test('the dock and the open views of panes follow each other', () => {
  const closedStreams: string[] = []
  replaceOrlendApi({
    herdrStreamClose: async (streamId) => {
      closedStreams.push(streamId)
      return { ok: true }
    },
  })
  listSubsystems([herdrPanes])
  const inDock = () => dock$.getState().registry.focusMru
  const open = (nodeId: string) => openHerdrTerminal(nodeId, { host: 'box' }, nodeId)

  open('h1')
  open('h2')
  open('h3')
  expect(inDock()).toEqual(['herdr:h3', 'herdr:h2', 'herdr:h1'])
  setTerminalStreamId('h1', 's1')
  open('h1')
  expect(inDock()).toEqual(['herdr:h1', 'herdr:h3', 'herdr:h2'])

  closeWorkbenchSurface('herdr:h1')
  expect(closedStreams).toEqual(['s1'])
  // h3 was used more recently than h2, yet the focus goes to h2, and the dock moves h2 to the
  // front to match.
  expect(herdr$.getState().focusedNodeId).toBe('h2')
  expect(inDock()).toEqual(['herdr:h2', 'herdr:h3'])
  closeHerdrTerminal()
  closeHerdrTerminal()
  closeHerdrTerminal()
  expect(inDock()).toEqual([])
})
