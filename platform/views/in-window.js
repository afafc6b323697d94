// Runs in the bridge's world of the application's pages. Shows the pictures of embedded views there, and passes on what
// the operator does with them: everything that goes back is a command of the browser's protocol.
/* global Blob, WebSocket, document, window */

const BUTTONS = ['left', 'middle', 'right', 'back', 'forward']
const LINE = 40
const isMac = navigator.platform.startsWith('Mac')
/** macOS keeps Ctrl+F6 for itself. */
const LEADS_OUT = (event) => (isMac ? event.altKey : event.ctrlKey) && event.key === 'F6'
/** On macOS the browser leaves these keys to the system, which does not see them here. */
const MAC_COMMANDS = {
  'meta+a': 'selectAll',
  'meta+c': 'copy',
  'meta+x': 'cut',
  'meta+z': 'undo',
  'meta+shift+z': 'redo',
  'meta+arrowleft': 'moveToBeginningOfLine',
  'meta+arrowright': 'moveToEndOfLine',
  'meta+arrowup': 'moveToBeginningOfDocument',
  'meta+arrowdown': 'moveToEndOfDocument',
  'meta+backspace': 'deleteToBeginningOfLine',
  'alt+arrowleft': 'moveWordLeft',
  'alt+arrowright': 'moveWordRight',
  'alt+backspace': 'deleteWordBackward',
}

const views = new Map()
let socket
let focused

const post = (...message) => socket?.readyState === WebSocket.OPEN && socket.send(JSON.stringify(message))

globalThis.showEmbeddedViews = (address) => {
  const own = new WebSocket(address)
  socket?.close()
  socket = own
  own.binaryType = 'arraybuffer'
  own.onopen = tellWindow
  own.onmessage = ({ data }) => {
    if (typeof data !== 'string') return paint(data)
    const [kind, id, details] = JSON.parse(data)
    if (kind === 'place') place(id, details)
    else if (kind === 'remove') remove(id)
    else if (kind === 'copy') copy(details)
    else if (kind === 'focus') views.get(id)?.keys.focus({ preventScroll: true })
    else if (kind === 'cursor' && views.has(id)) views.get(id).canvas.style.cursor = keywordOf(details)
  }
  own.onclose = () => {
    if (own === socket) for (const id of views.keys()) remove(id)
  }
}

/** A page may name a picture as well, which this window would fetch from where the page itself may not go. */
const keywordOf = (cursor) => /[a-z-]*$/.exec(cursor)[0]

/** A window that nobody sees needs no pictures, and a finer screen needs finer ones. */
function tellWindow() {
  post('window', { visible: !document.hidden, scale: window.devicePixelRatio })
}
document.addEventListener('visibilitychange', tellWindow)
window.addEventListener('resize', tellWindow)
// A window that is moved to another screen keeps its size.
function watchScale() {
  const told = () => (tellWindow(), watchScale())
  window
    .matchMedia(`(resolution: ${window.devicePixelRatio}dppx)`)
    .addEventListener('change', told, { once: true })
}
watchScale()

// ------------------------------------------------------------------------------------------------- pictures

function place(id, bounds) {
  const view = views.get(id) ?? create(id)
  const { host, canvas, keys } = view
  const box = boxAt(bounds) ?? (host.parentElement?.matches('[data-embedded-view]') && host.parentElement)
  const parent = box || document.body
  if (host.parentElement !== parent) parent.append(host)
  const { x, y, width, height } = bounds
  Object.assign(
    host.style,
    box
      ? { position: 'relative', inset: '', width: '100%', height: '100%', zIndex: '' }
      : {
          position: 'fixed',
          inset: `${y}px auto auto ${x}px`,
          width: `${width}px`,
          height: `${height}px`,
          zIndex: 1,
        },
  )
  Object.assign(canvas.style, { width: `${width}px`, height: `${height}px` })
  // The box had the focus before there was anything to hand it to.
  if (document.activeElement === box) keys.focus({ preventScroll: true })
}

/** In a box of the page the view moves with it, and whatever lies over the box lies over the view. */
function boxAt({ x, y, width, height }) {
  return [...document.querySelectorAll('[data-embedded-view]')].find((box) => {
    const place = box.getBoundingClientRect()
    const differences = [place.x - x, place.y - y, place.width - width, place.height - height]
    return differences.every((difference) => Math.abs(difference) <= 1)
  })
}

function remove(id) {
  views.get(id)?.host.remove()
  views.delete(id)
}

function create(id) {
  const host = document.createElement('div')
  const canvas = document.createElement('canvas')
  const keys = document.createElement('textarea')
  Object.assign(host.style, { display: 'block', overflow: 'hidden' })
  Object.assign(canvas.style, { display: 'block', touchAction: 'none' })
  // Where the system shows what is being composed. It must be in sight to have the focus.
  Object.assign(keys.style, {
    position: 'absolute',
    width: '1px',
    height: '1em',
    padding: 0,
    border: 0,
    outline: 'none',
    opacity: 0,
    resize: 'none',
    pointerEvents: 'none',
  })
  keys.setAttribute('aria-label', 'Web page')
  host.attachShadow({ mode: 'closed' }).append(canvas, keys)
  const view = {
    id,
    host,
    canvas,
    keys,
    screen: canvas.getContext('bitmaprenderer'),
  }
  views.set(id, view)
  takePointer(view)
  takeText(view)
  return view
}

/** The browser makes the next picture while this one is drawn; of those that wait only the last one counts. */
async function paint(data) {
  const id = new DataView(data).getUint32(0)
  const view = views.get(id)
  if (!view) return
  if (view.next) post('taken', id)
  view.next = data
  if (view.draws) return
  view.draws = true
  while (view.next) {
    const picture = new Blob([new Uint8Array(view.next, 4)])
    view.next = undefined
    post('taken', id)
    try {
      view.screen.transferFromImageBitmap(await createImageBitmap(picture))
    } catch (error) {
      console.error(error)
    }
  }
  view.draws = false
}

// -------------------------------------------------------------------------------------------------- pointer

const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }) =>
  (altKey && 1) | (ctrlKey && 2) | (metaKey && 4) | (shiftKey && 8)

function takePointer({ id, canvas, keys }) {
  const send = (type, event, more) =>
    post('input', id, 'Input.dispatchMouseEvent', {
      type,
      x: event.offsetX,
      y: event.offsetY,
      modifiers: modifiersOf(event),
      buttons: event.buttons,
      ...more,
    })
  const button = (event) => ({ button: BUTTONS[event.button], clickCount: event.detail })

  canvas.addEventListener('pointerdown', (event) => canvas.setPointerCapture(event.pointerId))
  canvas.addEventListener('mousedown', (event) => {
    event.preventDefault()
    Object.assign(keys.style, { left: `${event.offsetX}px`, top: `${event.offsetY}px` })
    keys.focus({ preventScroll: true })
    send('mousePressed', event, button(event))
  })
  canvas.addEventListener('mouseup', (event) => send('mouseReleased', event, button(event)))
  canvas.addEventListener('mousemove', (event) => {
    const held = BUTTONS.find((_, index) => event.buttons & [1, 4, 2, 8, 16][index])
    send('mouseMoved', event, { button: held ?? 'none' })
  })
  canvas.addEventListener('mouseleave', (event) => send('mouseMoved', event, { x: -1, y: -1 }))
  canvas.addEventListener('contextmenu', (event) => event.preventDefault())
  canvas.addEventListener(
    'wheel',
    (event) => {
      event.preventDefault()
      event.stopPropagation()
      const unit = [1, LINE, canvas.clientHeight][event.deltaMode]
      send('mouseWheel', event, { deltaX: event.deltaX * unit, deltaY: event.deltaY * unit })
    },
    { passive: false },
  )
}

// ----------------------------------------------------------------------------------------------------- keys

function takeText({ id, host, keys }) {
  const insert = (text) => post('input', id, 'Input.insertText', { text })
  const compose = (text) =>
    post('input', id, 'Input.imeSetComposition', {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    })
  keys.addEventListener('focus', () => {
    focused = { id, host, keys }
    post('focused', id, true)
  })
  keys.addEventListener('blur', () => {
    focused = undefined
    post('focused', id, false)
  })
  keys.addEventListener('compositionupdate', ({ data }) => compose(data))
  keys.addEventListener('compositionend', ({ data }) => {
    if (data) insert(data)
    else compose('')
    keys.value = ''
  })
  keys.addEventListener('input', (event) => {
    if (event.isComposing) return
    if (keys.value) insert(keys.value)
    keys.value = ''
  })
  keys.addEventListener('paste', (event) => {
    event.preventDefault()
    event.stopPropagation()
    insert(event.clipboardData.getData('text/plain'))
  })
}

// This runs before the page's own scripts do, so a web page has its keys before any of the application's shortcuts.
window.addEventListener('keydown', passKey, true)
window.addEventListener('keyup', passKey, true)

function passKey(event) {
  if (!focused || event.target !== focused.host) return
  if (LEADS_OUT(event)) {
    // To wherever the box that holds the view wants it to lead. On a busy machine its user is back before that.
    const left = focused
    setTimeout(() => focused === left && left.keys.blur())
    return
  }
  event.stopImmediatePropagation()
  const { key, keyCode } = event
  const command = isMac ? event.metaKey : event.ctrlKey
  const composes = event.isComposing || key === 'Dead' || keyCode === 229
  const pastes = (command && key.toLowerCase() === 'v') || (event.shiftKey && key === 'Insert')
  // Both come as text.
  if (composes || pastes) return
  event.preventDefault()
  const isText = key.length === 1 && !event.metaKey && (!event.ctrlKey || event.getModifierState('AltGraph'))
  const text = key === 'Enter' ? '\r' : isText ? key : undefined
  const down = text === undefined ? 'rawKeyDown' : 'keyDown'
  const held = ['meta', 'ctrl', 'alt', 'shift'].filter((name) => event[`${name}Key`])
  const macCommand = isMac && MAC_COMMANDS[[...held, key.toLowerCase()].join('+')]
  post('input', focused.id, 'Input.dispatchKeyEvent', {
    type: event.type === 'keyup' ? 'keyUp' : down,
    key,
    code: event.code,
    text: event.type === 'keyup' ? undefined : text,
    windowsVirtualKeyCode: keyCode,
    modifiers: modifiersOf(event),
    location: event.location,
    autoRepeat: event.repeat,
    isKeypad: event.location === 3,
    commands: macCommand ? [macCommand] : undefined,
  })
}

/** What a page copies goes to the clipboard of the system; its own browser has another one. */
function copy(text) {
  const write = (event) => {
    event.preventDefault()
    event.stopImmediatePropagation()
    event.clipboardData.setData('text/plain', text)
  }
  window.addEventListener('copy', write, { capture: true, once: true })
  document.execCommand('copy')
  window.removeEventListener('copy', write, true)
}

// A box that gets the focus, by the Tab key for instance, hands it to the view that it holds.
document.addEventListener('focusin', ({ target }) => {
  if (!target.matches('[data-embedded-view]')) return
  const view = [...views.values()].find(({ host }) => host.parentElement === target)
  view?.keys.focus({ preventScroll: true })
})
