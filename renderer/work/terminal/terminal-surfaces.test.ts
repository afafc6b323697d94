/*
 * Runs the terminal store and the dock together and checks that opening a node places its surface
 * in the right zone, and that closing a surface takes its node out of the store. The lists name
 * the surface used last first.
 */
import { expect, test } from 'vitest'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { activateWorkbenchSurface, closeWorkbenchSurface, dock$ } from '../../app/dock.ts'
import { listSubsystems } from '../../app/subsystem-parts.ts'
import { terminals } from './subsystem.tsx'
import { followTerminals } from './terminal-surfaces.ts'
import { openTerminalSurface, terminal$ } from './terminals.ts'

test('the dock follows the open terminals and leaves the others in their place', () => {
  const node = (id: string) =>
    ({
      id,
      type: 'text',
      text: '',
      devev: { entity: { kind: 'terminal' }, terminal: { bindingId: id } },
    }) as CanvasNode
  listSubsystems([terminals])
  const stop = followTerminals()
  const zones = () => {
    const { focusMru, pinnedMru } = dock$.getState().registry
    return { focusMru, pinnedMru }
  }
  openTerminalSurface(node('a'))
  openTerminalSurface(node('b'))
  openTerminalSurface(node('c'), 'pinned')
  expect(zones()).toEqual({ focusMru: ['terminal:b', 'terminal:a'], pinnedMru: ['terminal:c'] })

  openTerminalSurface(node('a'))
  // Opening a again adds no second surface but brings the present one to the front.
  expect(zones().focusMru).toEqual(['terminal:a', 'terminal:b'])
  activateWorkbenchSurface('terminal:b')
  openTerminalSurface(node('a'), 'pinned')
  // A zone given with the opening moves a surface that is already there: a leaves the focus list
  // and stands first among the pinned ones.
  expect(zones()).toEqual({ focusMru: ['terminal:b'], pinnedMru: ['terminal:a', 'terminal:c'] })
  // The wishes are used up by then. One left behind would move its surface again at the next
  // change.
  expect(terminal$.getState().preferredZoneByNodeId).toEqual({})

  // This time the change starts in the dock and has to reach the store.
  closeWorkbenchSurface('terminal:b')
  expect(Object.keys(terminal$.getState().openByNodeId).toSorted()).toEqual(['a', 'c'])
  stop()
})
