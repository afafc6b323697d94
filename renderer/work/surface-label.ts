import { dock$, parseHerdrSurfaceId, parseTerminalSurfaceId } from '../app/dock.ts'
import type { DockState } from '../app/dock.ts'
import { terminal$ } from '../app/terminals.ts'
import type { Surface } from '../app/workbench.ts'

const ID_CHARS = { browser: 24, herdr: 12 } as const

export function surfaceLabel({ id, kind }: Surface, dock: DockState = dock$.getState()): string {
  switch (kind) {
    case 'browser': {
      const page = dock.browserByRef[id]
      return page?.title || page?.url || id.slice(0, ID_CHARS.browser)
    }
    case 'herdr': {
      const nodeId = parseHerdrSurfaceId(id)
      return nodeId ? `herdr · ${nodeId.slice(0, ID_CHARS.herdr)}` : 'herdr'
    }
    case 'terminal': {
      const node = terminal$.getState().openByNodeId[parseTerminalSurfaceId(id) ?? '']
      return (node?.type === 'text' && node.text) || 'terminal'
    }
    case 'chat':
      return dock.chatById[id]?.title || 'ACP chat'
  }
}
