/*
 * Fills a dock surface with the terminal of its node. The panel is there only while the store
 * holds a view for that node; otherwise the place stays empty.
 */
import { useStore } from 'zustand'
import { parseHerdrSurfaceId } from '../../app/dock.ts'
import type { SurfaceBodyProps } from '../../app/subsystem.ts'
import { TerminalPlace } from '../../work/terminal/view/index.ts'
import { herdr$ } from '../herdr-store.ts'
import { HerdrTerminalPanel } from './herdr-terminal-panel.tsx'

export function HerdrSurfaceSlot(props: SurfaceBodyProps) {
  const nodeId = parseHerdrSurfaceId(props.surface.id) ?? ''
  const view = useStore(herdr$, ({ terminals }) => terminals[nodeId])
  return <TerminalPlace {...props}>{view && <HerdrTerminalPanel view={view} />}</TerminalPlace>
}
