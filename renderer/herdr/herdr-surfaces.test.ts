import { expect, test, vi } from 'vitest'
import { closeWorkbenchSurface, dock$ } from '../app/dock.ts'
import { listSubsystems } from '../app/listed.ts'
import { provideHerdrTerminals } from './herdr-surfaces.ts'
import { herdrPanes } from './subsystem.tsx'

test('herdr terminals come and go with their own store', () => {
  let open = ['h1', 'h2']
  let focused: string | null = 'h1'
  let changed = () => undefined as void
  const close = vi.fn()
  listSubsystems([herdrPanes])
  const stop = provideHerdrTerminals({
    openNodeIds: () => open,
    focusedNodeId: () => focused,
    close,
    subscribe: (listener) => {
      changed = listener
      return () => undefined
    },
  })
  expect(dock$.getState().registry.focusMru).toEqual(['herdr:h2', 'herdr:h1'])
  changed()
  expect(dock$.getState().registry.focusMru).toEqual(['herdr:h1', 'herdr:h2'])

  open = ['h2']
  focused = null
  changed()
  expect(dock$.getState().registry.focusMru).toEqual(['herdr:h2'])
  expect(close).not.toHaveBeenCalled()
  closeWorkbenchSurface('herdr:h2')
  expect(close).toHaveBeenCalledWith('h2')
  stop()
})
