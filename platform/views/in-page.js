// Runs in every frame of a web page, in a world that its own scripts do not see.
/* global CSSStyleSheet, document, getComputedStyle, getSelection, isForProgram, navigator, tellViews, window */

/** More than anybody pastes. The window would stand still over it. */
const LONGEST_COPY = 5_000_000

let cursor

// A picture of the page has no pointer, so the window shows the one that the page wants.
window.addEventListener('mousemove', (event) => {
  if (!event.isTrusted) return
  const [target] = event.composedPath()
  // The last word is a shape; pictures stand before it, and may be of megabytes.
  const { cursor: shapes } = getComputedStyle(target)
  const wanted = shapes.slice(shapes.lastIndexOf(' ') + 1)
  const shape = wanted === 'auto' && isTextAt(target, event) ? 'text' : wanted
  if (shape !== cursor) tellViews(JSON.stringify(['cursor', (cursor = shape)]))
})
window.addEventListener('mouseout', ({ relatedTarget }) => {
  if (!relatedTarget) cursor = undefined
})

function isTextAt(target, { clientX: x, clientY: y }) {
  if (target.matches('input:not([type=button], [type=submit], [type=checkbox], [type=radio]), textarea'))
    return true
  if (getComputedStyle(target).userSelect === 'none') return false
  const range = document.createRange()
  return [...target.childNodes].some((node) => {
    if (node.nodeType !== 3) return false
    range.selectNodeContents(node)
    return [...range.getClientRects()].some(
      ({ left, right, top, bottom }) => x >= left && x <= right && y >= top && y <= bottom,
    )
  })
}

// The usual list of a select is a window of its own, which is in no picture. This one keeps the size of the other.
const lists = new CSSStyleSheet()
const LIST = ':is(:active, :focus-within, :open):not([multiple], [size])'
const isMac = navigator.platform.startsWith('Mac')
// The other keys choose without a list, as long as there is none.
const opensList = ({ type, key, altKey }) =>
  type === 'mousedown' || key === ' ' || key === 'F4' || (key?.startsWith('Arrow') && (altKey || isMac))

for (const type of ['mousedown', 'keydown']) {
  window.addEventListener(
    type,
    (event) => {
      const select = event.composedPath().find((element) => element.tagName === 'SELECT')
      if (!select) return
      if (!select.matches(':open') && !opensList(event)) return lists.replaceSync('')
      const { width, height } = select.getBoundingClientRect()
      const display = getComputedStyle(select).display.startsWith('inline') ? 'inline-flex' : 'flex'
      lists.replaceSync(`
        select${LIST} {
          display: ${display}; align-items: center; padding-block: 0; overflow: clip; white-space: nowrap;
          box-sizing: border-box; width: ${width}px; height: ${height}px; min-width: 0; min-height: 0;
          appearance: base-select;
        }
        ::picker(select) { appearance: base-select }`)
      const { adoptedStyleSheets } = select.getRootNode()
      if (!adoptedStyleSheets.includes(lists)) adoptedStyleSheets.push(lists)
    },
    true,
  )
}

// The hidden browser would ask whether the program may open. Nobody sees that, and the page takes no input until then.
window.navigation.addEventListener('navigate', (event) => {
  const { url } = event.destination
  if (!isForProgram(url)) return
  event.preventDefault()
  // Advertisements try such things in their frames, where only a press is worth a word.
  if (window === window.top || event.userInitiated) tellOnceHeard(JSON.stringify(['program', url]))
})

/** While a page loads nobody listens yet. */
function tellOnceHeard(message) {
  if ('tellViews' in window) tellViews(message)
  else setTimeout(tellOnceHeard, 50, message)
}

for (const type of ['copy', 'cut']) {
  window.addEventListener(type, (event) => {
    // A page can make such an event by itself, and would put into the operator's clipboard what it likes.
    if (!event.isTrusted) return
    const text = event.defaultPrevented ? event.clipboardData.getData('text/plain') : selectedText()
    if (text && text.length <= LONGEST_COPY) tellViews(JSON.stringify(['copy', text]))
  })
}

function selectedText() {
  const { activeElement: field } = document
  // Not every kind of field has a selection.
  const start = field?.selectionStart ?? undefined
  return start === undefined ? String(getSelection()) : field.value.slice(start, field.selectionEnd)
}
