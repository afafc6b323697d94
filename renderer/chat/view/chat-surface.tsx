/*
 * Shows a chat as a surface of the workbench. The surface's id leads to an entry in dock$, which
 * names the agent and its node; title and context come from these, and ChatView does the rest. The
 * pin and close buttons act on the surface's id alone and do not reach the agent. Without an entry
 * there is only a short notice.
 */
import { Pin, PinOff } from 'lucide-react'
import { useMemo } from 'react'
import { useStore } from 'zustand'
import { closeWorkbenchSurface, dock$, pinWorkbenchSurface, unpinWorkbenchSurface } from '../../app/dock.ts'
import type { SurfaceBodyProps } from '../../app/subsystem.ts'
import { useCardTitle } from '../../app/use-card-title.ts'
import { IconButton } from '../../ui/button.tsx'
import { keepFocusInside } from '../../ui/tab-stops.ts'
import { ChatView } from './chat-view.tsx'
import css from './chat-view.module.css'

/** Closing it ends the view; the agent goes on. */
export function ChatSurface({ surface: { id }, zone, visible, onActivate }: SurfaceBodyProps) {
  const payload = useStore(dock$, ({ chatById }) => chatById[id])
  // Without an entry the hooks below still have to run, so they work with an empty id and the
  // early return comes after them.
  const nodeId = payload?.nodeId ?? ''
  // Kept until the node changes: a new array on each render would look like new context to
  // everything below.
  const contextBlocks = useMemo(() => [{ label: 'Selected node', text: nodeId }], [nodeId])
  const title = useCardTitle(nodeId) || payload?.title
  if (!payload) return <div className={css.detached}>ACP chat · unbound</div>
  const { agentKey } = payload
  // A pinned chat lets Tab leave it; in other zones focus is held inside.
  const isPinned = zone === 'pinned'
  return (
    <section
      className={css.surface}
      aria-label={`ACP chat · ${title}`}
      aria-hidden={!visible || undefined}
      onMouseDown={onActivate}
      onKeyDown={(event) => {
        // Tab stays inside: the chat covers the canvas.
        if (event.key === 'Tab' && !isPinned) keepFocusInside(event.currentTarget, event)
      }}
    >
      <ChatView
        agentKey={agentKey}
        displayName={title}
        contextBlocks={contextBlocks}
        actions={
          <>
            <IconButton
              aria-label={isPinned ? 'Unpin ACP chat' : 'Pin ACP chat'}
              data-tooltip={isPinned ? 'move to focus' : 'pin to side dock'}
              onClick={() => (isPinned ? unpinWorkbenchSurface(id) : pinWorkbenchSurface(id))}
            >
              {isPinned ? <PinOff /> : <Pin />}
            </IconButton>
            <IconButton
              tone="danger"
              aria-label="Close ACP chat"
              data-tooltip="close chat surface"
              onClick={() => closeWorkbenchSurface(id)}
            >
              ×
            </IconButton>
          </>
        }
      />
    </section>
  )
}
