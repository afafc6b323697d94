// Runs in the bridge's world of a dialog's page and draws it.
/* global bridgeContext, document, location, window */

document.addEventListener('DOMContentLoaded', async () => {
  // The empty page that the window shows before this one, and that has none of its styles.
  if (location.search) return
  const { kind, options, folder } = await bridgeContext.invoke('dialog')
  document.title = options.title
  if (kind === 'message') drawMessage(options)
  else drawChoice(kind, options, folder)
  // Without its fixed height the page is as high as what it shows.
  document.body.style.height = 'auto'
  // Rounded up: a content height of 312.4 is sent as 313, plus the frame.
  const height = Math.ceil(document.body.getBoundingClientRect().height)
  document.body.style.height = ''
  bridgeContext.send('drawn', height + (await frameHeight()))
})

const QUIET_MS = 1000
const SIZED_MS = 500

/** What the window has around the page. While it takes its size, it is smaller than the page for a moment. */
async function frameHeight() {
  const height = () => window.outerHeight - window.innerHeight
  if (height() < 0) {
    // Goes on at the first resize or after SIZED_MS, whichever comes first, so that a window that
    // reports no resize cannot hold back 'drawn'.
    await new Promise((sized) => {
      window.addEventListener('resize', sized, { once: true })
      setTimeout(sized, SIZED_MS)
    })
  }
  return Math.max(0, height())
}

const answer = (value) => bridgeContext.send('answer', value)

/**
 * Strings among the children become text nodes, so labels, messages and file names are not read as
 * markup.
 */
function add(parent, tag, properties = {}, ...children) {
  const element = Object.assign(document.createElement(tag), properties)
  element.append(...children)
  parent.append(element)
  return element
}

function drawMessage({ type, message, detail, input, buttons, defaultId, cancelId, isUnexpected }) {
  const { body } = document
  add(body, 'h1', {}, message)
  add(body, 'p', { id: 'detail' }, detail ?? '')
  // An empty input still gets a field; only undefined leaves it out, and field is then false.
  const field = input !== undefined && add(add(body, 'div', { className: 'row' }), 'input', { value: input })
  const press = (response) => answer({ response, input: field ? field.value : undefined })
  const row = add(body, 'div', { id: 'buttons' })
  // Where Enter calls it off, the other answers are not to be given by accident.
  const isRisky = type !== 'info' && defaultId === cancelId
  // The answer is a button's index. With type 'warning' and both defaultId and cancelId 1, button
  // 0 is marked as danger, none as default, and button 1 has the focus.
  buttons.forEach((label, index) => {
    const button = add(row, 'button', { onclick: () => press(index) }, label)
    if (isRisky && index !== cancelId) button.className = 'danger'
    if (!isRisky && index === defaultId) button.className = 'default'
    if (index === defaultId) button.focus()
  })
  if (field) {
    field.setAttribute('aria-label', message)
    field.addEventListener('keydown', ({ key }) => key === 'Enter' && press(defaultId))
    field.select()
  }
  onEscape(() => press(cancelId))
  if (isUnexpected) waitForQuiet()
}

/** A stranger chose the moment: at first keys and clicks are still meant for what the operator was doing. */
function waitForQuiet() {
  // The fields are made read-only as well, since text can also get in without a key, as by pasting
  // with the mouse.
  const fields = [...document.querySelectorAll('input')]
  const waitAgain = dropUntilQuiet(['keydown', 'keypress', 'keyup'], (drops) => {
    for (const field of fields) field.readOnly = drops
  })
  // The desktop may also give it the keys later.
  window.addEventListener('focus', waitAgain)
  // The result is not kept: a new focus begins the wait anew for keys, not for the mouse.
  dropUntilQuiet(['mousedown', 'mouseup', 'click', 'auxclick', 'dblclick'], (drops) =>
    document.body.toggleAttribute('data-waits', drops),
  )
}

/** Such events count after a second in which there was none. Gives what begins it anew. */
function dropUntilQuiet(types, tell) {
  // Holds the running timer and is also the state: events are dropped until it is undefined again.
  let quiet
  const wait = () => {
    clearTimeout(quiet)
    tell(true)
    quiet = setTimeout(() => {
      quiet = undefined
      tell(false)
    }, QUIET_MS)
  }
  const drop = (event) => {
    if (quiet === undefined) return
    event.preventDefault()
    event.stopImmediatePropagation()
    // A dropped event starts the second afresh: one at 0.9 s moves the end from 1.0 s to 1.9 s.
    wait()
  }
  // Capturing at the window comes before the target, so a dropped key reaches neither a button nor
  // the Escape listener, though that one was added earlier.
  for (const type of types) window.addEventListener(type, drop, true)
  wait()
  return wait
}

/**
 * Draws the choice of files, of a folder, or of a name to save under. The inner functions share
 * three variables: current is the folder last listed, selected the entry last picked, and replaced
 * the path whose replacement the user has been warned about.
 */
function drawChoice(
  kind,
  { title, buttonLabel = 'Open', defaultName, extension, mustBeNew, several, isUnexpected },
  start,
) {
  const { body } = document
  let current = ''
  let selected
  let replaced

  add(body, 'h1', {}, title)
  const name = kind === 'save' && add(add(body, 'div', { className: 'row' }), 'input', { value: defaultName })
  if (name) {
    name.setAttribute('aria-label', 'Name')
    name.addEventListener('keydown', ({ key }) => key === 'Enter' && finish())
  }
  const path = add(body, 'div', { className: 'row' })
  const up = add(path, 'button', { onclick: () => open(`${current}/..`) }, 'Up')
  const place = add(path, 'input', { onchange: () => open(place.value) })
  place.setAttribute('aria-label', 'Folder')
  const list = add(body, 'ul', { id: 'entries', tabIndex: 0, onkeydown: moveSelection })
  list.setAttribute('role', 'listbox')
  list.setAttribute('aria-label', kind === 'files' ? 'Files' : 'Folders')
  list.setAttribute('aria-multiselectable', Boolean(several))
  const row = add(body, 'div', { id: 'buttons' })
  const note = add(row, 'span', { id: 'note', role: 'status' })
  if (kind !== 'files') add(row, 'button', { onclick: create }, 'New folder')
  add(row, 'button', { onclick: () => answer(undefined) }, 'Cancel')
  add(row, 'button', { className: 'default', onclick: finish }, buttonLabel)
  onEscape(() => answer(undefined))
  // A start folder that cannot be opened gives way to '~'.
  void open(start).then((opened) => opened || open('~'))
  ;(name || list).focus()
  if (isUnexpected) waitForQuiet()

  /** Answers whether it could. */
  async function open(folder) {
    try {
      // Nothing is changed before this has succeeded, so after a failure the old list still
      // belongs to current. The path in the answer counts, not the one asked for, which may end in
      // '/..'.
      const { path: opened, folders, files } = await bridgeContext.invoke('entries', folder)
      current = opened
      place.value = opened
      up.disabled = opened === '/'
      note.textContent = ''
      list.replaceChildren()
      for (const label of folders) addItem(label, kind === 'files' ? 'folder' : '')
      if (kind === 'files') for (const label of files) addItem(label, 'file')
      select(undefined)
      return true
    } catch {
      note.textContent = 'This folder cannot be opened.'
      return false
    }
  }

  function addItem(label, className) {
    const item = add(list, 'li', { className }, label)
    item.setAttribute('role', 'option')
    item.onclick = ({ ctrlKey, metaKey }) => select(item, several && (ctrlKey || metaKey))
    item.ondblclick = () => (isFile(item) ? finish() : open(pathOf(item)))
  }

  const isFile = (item) => item.className === 'file'

  /** What counts is the folder that stands there, also when it was typed a moment ago. */
  const openTyped = () => (current !== '' && place.value === current) || open(place.value)

  const pathOf = (item) => `${current}/${item.textContent}`

  // With together, earlier marks stay: finish collects the marked files, while the arrow keys go
  // on from selected, the last one.
  function select(item, together = false) {
    if (!together) for (const other of chosen()) other.removeAttribute('aria-selected')
    selected = item
    selected?.setAttribute('aria-selected', 'true')
    selected?.scrollIntoView({ block: 'nearest' })
  }

  // In the order of the list, not of the clicks; files are answered in that order too.
  const chosen = () => [...list.querySelectorAll('[aria-selected]')]

  function moveSelection(event) {
    // Begins at the first entry when none is selected, and stays on the last at the end.
    if (event.key === 'ArrowDown') select(selected?.nextElementSibling ?? selected ?? list.firstElementChild)
    else if (event.key === 'ArrowUp') select(selected?.previousElementSibling ?? selected)
    else if (event.key === 'Enter' && selected && isFile(selected)) void finish()
    else if ((event.key === 'ArrowRight' || event.key === 'Enter') && selected) void open(pathOf(selected))
    else if (event.key === 'ArrowLeft') open(`${current}/..`)
    else return
    // Only keys handled above get here; others keep their usual effect.
    event.preventDefault()
  }

  async function create() {
    if (!(await openTyped())) return
    try {
      // The answer is the folder to open, so the new one becomes current.
      await open(await bridgeContext.invoke('create', current))
    } catch {
      note.textContent = 'No folder can be made here.'
    }
  }

  async function finish() {
    // Opening a typed folder clears the selection, so a folder picked in the old list cannot be
    // answered by mistake.
    if (!(await openTyped())) return
    if (kind === 'files') {
      // Marked folders are left out. If no file is marked, the selected folder is opened instead
      // of answered.
      const files = chosen().filter(isFile)
      if (files.length > 0) answer(files.map(pathOf))
      else if (selected) void open(pathOf(selected))
      else note.textContent = several ? 'Choose one or more files.' : 'Choose a file.'
      return
    }
    // A selected folder goes before the open one: with b selected in /home/a, this is /home/a/b.
    const folder = selected ? pathOf(selected) : current
    if (!name) return answer(folder)
    const typed = name.value.trim()
    if (typed === '' || typed.includes('/')) return void (note.textContent = 'Give the file a name.')
    // With the extension '.pdf', 'report' becomes 'report.pdf', and 'report.pdf' stays as it is.
    const file = `${folder}/${extension && !typed.endsWith(extension) ? typed + extension : typed}`
    // The first press on an existing file only warns and remembers its path; a second with the
    // same path gets past this check. Another name or folder is checked again, and with mustBeNew
    // nothing is remembered, so each press is refused while the file exists.
    if (replaced !== file && (await bridgeContext.invoke('exists', file))) {
      if (!mustBeNew) replaced = file
      const next = mustBeNew ? 'Choose another name.' : 'Press again to replace it.'
      return void (note.textContent = `This file exists. ${next}`)
    }
    answer(file)
  }
}

function onEscape(close) {
  window.addEventListener('keydown', ({ key }) => key === 'Escape' && close())
}
