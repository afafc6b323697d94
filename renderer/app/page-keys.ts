import { redo, undo } from './canvas/document.ts'
import { closeSettings } from './settings.ts'
import { NO_SELECTION, state$ } from './state.ts'

/** Keys typed there belong to the text. */
export function isTextEntry(target: EventTarget | null): boolean {
  return (
    target instanceof HTMLElement &&
    (target.isContentEditable || ['INPUT', 'TEXTAREA'].includes(target.tagName))
  )
}

/** The keys that work everywhere on the page; answers how to stop listening. */
export function listenForPageKeys(): () => void {
  window.addEventListener('keydown', onKeyDown)
  return () => window.removeEventListener('keydown', onKeyDown)
}

function onKeyDown(event: KeyboardEvent): void {
  if (event.defaultPrevented || isTextEntry(event.target)) return
  if (event.key === 'Escape') {
    if (leaveSomething()) event.preventDefault()
  } else if ((event.metaKey || event.ctrlKey) && event.key.toLowerCase() === 'z') {
    event.preventDefault()
    if (event.shiftKey) redo()
    else undo()
  }
}

function leaveSomething(): boolean {
  const { settingsOpen, selectedNodeId, selectedNodeIds, selectedEdgeId } = state$.getState()
  if (settingsOpen) closeSettings()
  else if (selectedNodeId || selectedNodeIds.length > 0 || selectedEdgeId) state$.setState(NO_SELECTION)
  else return false
  return true
}
