/**
 * Activating a surface can move it to another pane. That waits until the mouse button is up: a drag that selects
 * text would otherwise lose the text under its pointer.
 */
export function activateAfterPress(onActivate: () => void): void {
  window.addEventListener('mouseup', () => setTimeout(onActivate), { capture: true, once: true })
}
