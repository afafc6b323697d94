// The server of the stand-in for herdr. See herdr.mjs.

import { execFileSync } from 'node:child_process'
import { createReadStream, mkdirSync, rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { dirname } from 'node:path'
import { createInterface } from 'node:readline'
import pty from '@lydell/node-pty'

/**
 * `slice` with this length keeps the newest 65536 UTF-16 units, so the kept text may begin in the
 * middle of a line or an escape sequence.
 */
const KEPT_CHARS = 64 * 1024
/**
 * Clears the screen and the scrollback and puts the cursor at the top left, so that the replay in
 * `attach` doesn't land on what the client's terminal showed before.
 */
const CLEAR = '\x1b[2J\x1b[3J\x1b[H'

/**
 * Insertion order counts here: `tab.create` takes its folder from the first pane that it finds in
 * the workspace.
 */
const workspaces = new Map()
const tabs = new Map()
const panes = new Map()
const subscribers = new Set()
/**
 * One focus for the whole server, whoever is connected. Closing the focused pane clears `pane`,
 * and the next pane to be added then takes the focus without asking for it.
 */
const focused = {}
/**
 * Shared by workspaces, tabs and panes. The first `workspace.create` on a fresh server makes w1,
 * w1:t2 and w1:p3.
 */
let ids = 0

/**
 * The `code` reaches the client: `converse` catches the error and sends both parts as its answer.
 */
const refusal = (code, message) => Object.assign(new Error(message), { code })
const find = (rows, id, kind) => {
  const row = rows.get(id)
  if (!row) throw refusal(`${kind}_not_found`, `${kind} ${id} not found`)
  return row
}

/** Listens until the process ends, and takes the place of a server that has died. */
export async function serve(socketPath) {
  mkdirSync(dirname(socketPath), { recursive: true, mode: 0o700 })
  // Has to come before the removal, which would otherwise take the socket file from under a
  // running server. A file that a dead server left behind refuses the connection, and `listen`
  // would fail while it is there.
  if (await answers(socketPath)) throw new Error('herdr: a server is already running')
  rmSync(socketPath, { force: true })
  createServer({ allowHalfOpen: false }, converse).listen(socketPath)
  const end = () => {
    for (const pane of panes.values()) pane.program?.kill()
    rmSync(socketPath, { force: true })
    process.exit()
  }
  process.on('SIGTERM', end)
  process.on('SIGINT', end)
  // With a handler in place, the loss of the terminal it was started from doesn't end the server.
  process.on('SIGHUP', () => {})
  // Unset, this gives [0] and no rate, so nothing is started. "200 50" gives 200 and 50.
  const [count, rate] = (process.env.STAND_IN_HERDR_CHANGING ?? '').split(' ').map(Number)
  if (rate) keepChanging(count, rate)
}

const answers = (path) =>
  new Promise((resolve) => {
    const socket = connect(path, () => resolve(true)).on('error', () => resolve(false))
    socket.on('connect', () => socket.end())
  })

function converse(socket) {
  const send = (message) => socket.write(`${JSON.stringify(message)}\n`)
  // Replaced once a client attaches: from then on its lines are commands for the terminal instead
  // of requests. That is why the reader below looks the variable up again for every line.
  let onLine = (line) => {
    const { id, method, params } = JSON.parse(line)
    try {
      if (method === 'events.subscribe') return subscribe(id, params.subscriptions)
      // `attach` answers nothing for an observer or a refused client, and the lines that still
      // come from them are dropped.
      if (method === 'terminal.attach') return (onLine = attach(socket, params) ?? (() => {}))
      // Handlers have to be synchronous, since a promise would be sent as an empty object. An
      // unknown method ends as a TypeError without a code and is answered as "internal".
      send({ id, result: methods[method](params) })
    } catch ({ code = 'internal', message }) {
      send({ id, error: { code, message } })
    }
  }
  const subscribe = (id, subscriptions) => {
    // A subscription without a pane is kept with nothing after the space, as "pane.closed ", and
    // matches that kind for any pane. "pane.closed w1:p3" matches for that pane alone.
    const wanted = new Set(subscriptions.map(({ type, pane_id }) => `${type} ${pane_id ?? ''}`))
    const subscriber = {
      wants: (kind, paneId) => wanted.has(`${kind} `) || wanted.has(`${kind} ${paneId}`),
      socket,
    }
    subscribers.add(subscriber)
    socket.on('close', () => subscribers.delete(subscriber))
    send({ id, result: { subscribed: subscriptions.length } })
  }
  // An "error" event that nobody listens to would end the process, and with it the panes of
  // everybody else.
  socket.on('error', () => {})
  createInterface({ input: socket })
    .on('error', () => {})
    .on('line', (line) => onLine(line))
}

/** `kind` is the dotted one; those that come with a row are sent by their other name. */
function emit(kind, data) {
  // "pane.created" comes with a `pane` row and goes out as "pane_created", with the type repeated
  // in its data. "pane.closed" has just ids and keeps its name. Subscribers are matched by the
  // dotted name in both cases.
  const [group, change] = kind.split('.')
  const wrapped = `${group}_${change}`
  const event = data[group] ? { event: wrapped, data: { type: wrapped, ...data } } : { event: kind, data }
  const line = `${JSON.stringify(event)}\n`
  for (const { wants, socket } of subscribers) if (wants(kind, data.pane_id)) socket.write(line)
}

const within = (rows, key, id) => [...rows.values()].filter((row) => row[key] === id)
/**
 * The counts are taken from the maps at the time of asking, so closing or adding a pane needs no
 * bookkeeping here.
 */
const workspaceRow = (workspace) => ({
  ...workspace,
  tab_count: within(tabs, 'workspace_id', workspace.workspace_id).length,
  pane_count: within(panes, 'workspace_id', workspace.workspace_id).length,
})
const tabRow = (tab) => ({ ...tab, pane_count: within(panes, 'tab_id', tab.tab_id).length })
/**
 * What is set to undefined is left out by `JSON.stringify`. This keeps the live program, the
 * sockets and the kept output off the wire; a new internal field of a pane needs a line here too.
 */
const paneRow = (pane) => ({
  ...pane,
  focused: pane.pane_id === focused.pane,
  program: undefined,
  clients: undefined,
  output: undefined,
  seq: undefined,
})
const agentRows = () => [...panes.values()].filter(({ agent }) => agent).map(paneRow)
const some = (rows, workspaceId) =>
  [...rows.values()].filter((row) => !workspaceId || row.workspace_id === workspaceId)

const methods = {
  'server.status': () => ({ pid: process.pid }),
  'session.snapshot': () => ({
    snapshot: {
      workspaces: [...workspaces.values()].map(workspaceRow),
      tabs: [...tabs.values()].map(tabRow),
      panes: [...panes.values()].map(paneRow),
      agents: agentRows(),
      layouts: [],
      focused_workspace_id: focused.workspace,
      focused_tab_id: focused.tab,
      focused_pane_id: focused.pane,
    },
  }),
  'workspace.list': () => ({ workspaces: [...workspaces.values()].map(workspaceRow) }),
  'tab.list': ({ workspace_id }) => ({ tabs: some(tabs, workspace_id).map(tabRow) }),
  'pane.list': ({ workspace_id }) => ({ panes: some(panes, workspace_id).map(paneRow) }),
  'agent.list': () => ({ agents: agentRows() }),
  'pane.get': ({ pane_id }) => ({ pane: paneRow(find(panes, pane_id, 'pane')) }),
  'pane.read': ({ pane_id, lines }) => ({ text: lastLines(find(panes, pane_id, 'pane').output, lines) }),
  'pane.process-info': ({ pane_id }) => ({
    process_info: { foreground_processes: foreground(find(panes, pane_id, 'pane').program) },
  }),
  'pane.print': ({ pane_id, file }) => {
    // Not awaited, so the answer goes out while the file is still being printed. An unknown pane
    // is refused all the same, because `find` throws before `print` begins.
    void print(find(panes, pane_id, 'pane'), file)
    return {}
  },
  'agent.focus': ({ pane_id }) => {
    const pane = find(panes, pane_id, 'pane')
    focus(pane)
    // Looking at a finished agent makes it idle. The answer below is read after that, so it says
    // "idle" and not "done".
    if (pane.agent_status === 'done') report(pane, { agent_status: 'idle' })
    return { agent: { pane_id, agent_status: pane.agent_status } }
  },
  'agent.report': ({ pane_id, agent, agent_status }) => {
    report(find(panes, pane_id, 'pane'), { agent, agent_status })
    return {}
  },
  'workspace.create': ({ cwd, label, focus: isFocused }) => {
    const number = ++ids
    const workspace = {
      workspace_id: `w${number}`,
      label: label ?? `workspace ${number}`,
      number,
      agent_status: 'idle',
    }
    workspaces.set(workspace.workspace_id, workspace)
    // Sent before the tab exists, so both counts in this event are 0. The events for the tab and
    // its pane follow, from the outside in.
    emit('workspace.created', { workspace: workspaceRow(workspace) })
    return { workspace, ...addTab({ workspace_id: workspace.workspace_id }, { cwd, isFocused }) }
  },
  'tab.create': ({ workspace_id, label, focus: isFocused }) => {
    // A new tab starts where the oldest remaining pane of its workspace was started.
    const { cwd } = some(panes, find(workspaces, workspace_id, 'workspace').workspace_id)[0] ?? {}
    return addTab({ workspace_id, label }, { cwd, isFocused })
  },
  'pane.split': ({ pane_id, cwd, focus: isFocused }) => {
    // Without a pane the focused one is split, and if there is none the request is refused as
    // "pane_not_found".
    const beside = find(panes, pane_id ?? focused.pane, 'pane')
    return { pane: paneRow(addPane(find(tabs, beside.tab_id, 'tab'), { cwd: cwd ?? beside.cwd, isFocused })) }
  },
  'pane.close': ({ pane_id }) => {
    closePane(find(panes, pane_id, 'pane'), 'closed')
    return { closed: true }
  },
  'tab.close': ({ tab_id }) => {
    find(tabs, tab_id, 'tab')
    // `within` gives a new array, so panes can be deleted during the loop. The last of them
    // removes the tab itself.
    for (const pane of within(panes, 'tab_id', tab_id)) closePane(pane, 'closed')
    return { closed: true }
  },
}

function addTab({ workspace_id, label }, start) {
  const tab = {
    tab_id: `${workspace_id}:t${++ids}`,
    workspace_id,
    label: label ?? 'shell',
    agent_status: 'idle',
  }
  tabs.set(tab.tab_id, tab)
  emit('tab.created', { tab: tabRow(tab) })
  return { tab, root_pane: paneRow(addPane(tab, start)) }
}

function addPane({ workspace_id, tab_id }, { cwd = process.env.HOME, isFocused, isEmpty = false }) {
  const number = ++ids
  const pane = {
    pane_id: `${workspace_id}:p${number}`,
    workspace_id,
    tab_id,
    terminal_id: `term-${process.pid}-${number}`,
    cwd,
    foreground_cwd: cwd,
    agent_status: 'unknown',
    revision: 0,
    scroll: { offset_from_bottom: 0, max_offset_from_bottom: 0, viewport_rows: 24 },
    clients: new Set(),
    output: '',
    seq: 0,
  }
  panes.set(pane.pane_id, pane)
  if (!isEmpty) startProgram(pane)
  emit('pane.created', { pane: paneRow(pane) })
  // The very first pane is focused even when the caller asked for no focus. This follows the
  // "created" event, so subscribers know the pane before they hear that it has the focus.
  if (isFocused || !focused.pane) focus(pane)
  return pane
}

function startProgram(pane) {
  const shell = process.env.STAND_IN_HERDR_SHELL ?? process.env.SHELL ?? '/bin/sh'
  const env = { ...process.env, HERDR_PANE_ID: pane.pane_id }
  // `exec` lets the shell take the place of sh, so `program.pid` is the shell's own and `kill`
  // reaches it directly. The value is put in unquoted and may therefore carry arguments.
  const program = pty.spawn('/bin/sh', ['-c', `exec ${shell}`], { cols: 80, rows: 24, cwd: pane.cwd, env })
  pane.program = program
  program.onData((text) => {
    // `client.send` passes on what `socket.write` returns, and false means that its buffer is
    // full. One slow client thus pauses the program for all of them, until `attach` sees a drain
    // or a close and resumes it.
    pane.output = (pane.output + text).slice(-KEPT_CHARS)
    // Who prints faster than somebody reads has to wait.
    for (const client of pane.clients) if (!client.send(frame(pane, text, false))) program.pause()
  })
  // `closePane` kills the program, whose exit then arrives here as well. The check keeps the pane
  // from being closed a second time.
  program.onExit(() => panes.has(pane.pane_id) && closePane(pane, 'exited'))
}

/** Faster than a terminal lets any program. */
async function print(pane, file) {
  for await (const text of createReadStream(file, 'utf8')) {
    // Goes to the clients directly, past the program and `pane.output`, so neither a later replay
    // nor `pane.read` shows it.
    const isTaken = [...pane.clients].map((client) => client.send(frame(pane, text, false)))
    if (isTaken.includes(false)) await new Promise((resolve) => (pane.onDrain = resolve))
  }
}

function focus({ workspace_id, tab_id, pane_id }) {
  Object.assign(focused, { workspace: workspace_id, tab: tab_id, pane: pane_id })
  emit('workspace.focused', { workspace_id })
  emit('tab.focused', { tab_id, workspace_id })
  emit('pane.focused', { pane_id, tab_id, workspace_id })
}

function report(pane, { agent = pane.agent, agent_status }) {
  // A first report or another agent name is sent as a detection with the whole row. The same name
  // is sent as a change of status, even if the status is what it was.
  const isNew = agent !== pane.agent
  Object.assign(pane, { agent, agent_status, revision: pane.revision + 1 })
  if (isNew) emit('pane.agent_detected', { pane: paneRow(pane) })
  else
    emit('pane.agent_status_changed', {
      pane_id: pane.pane_id,
      workspace_id: pane.workspace_id,
      agent_status,
    })
}

/** The last pane of a tab takes the tab along, and the last tab its workspace. */
function closePane(pane, change) {
  const { pane_id, tab_id, workspace_id } = pane
  // Comes first, because the counts below and the exit handler of the program must find the pane
  // gone already.
  panes.delete(pane_id)
  if (focused.pane === pane_id) focused.pane = undefined
  pane.program?.kill()
  for (const client of pane.clients) client.close('pane_gone')
  // Closing the only pane of the only tab sends three events in this order: pane, tab, workspace.
  emit(`pane.${change}`, { pane_id, tab_id, workspace_id })
  if (within(panes, 'tab_id', tab_id).length > 0) return
  tabs.delete(tab_id)
  emit('tab.closed', { tab_id, workspace_id })
  if (within(tabs, 'workspace_id', workspace_id).length > 0) return
  workspaces.delete(workspace_id)
  emit('workspace.closed', { workspace_id })
}

/**
 * The sequence number belongs to the pane and not to the client: with two clients, one piece of
 * output uses two numbers.
 */
const frame = (pane, text, full) => ({
  type: 'terminal.frame',
  seq: ++pane.seq,
  encoding: 'ansi',
  full,
  width: pane.program?.cols ?? 80,
  height: pane.program?.rows ?? 24,
  bytes: Buffer.from(text).toString('base64'),
})

/** Answers what takes the lines of a client in control, of which there is only one at a time. */
function attach(socket, { role, terminal_id, takeover, cols, rows }) {
  const write = (line) => socket.write(`${line}\n`)
  const send = (message) => write(JSON.stringify(message))
  // The reason goes out before the connection ends. The command in herdr.mjs looks for this
  // message to tell an intended end from a lost connection.
  const close = (reason) => {
    send({ type: 'terminal.closed', reason })
    socket.end()
  }
  const pane = [...panes.values()].find((candidate) => candidate.terminal_id === terminal_id)
  if (!pane) return close('pane_gone')
  const controller = [...pane.clients].find((client) => client.role === 'control')
  if (role === 'control' && controller) {
    if (!takeover) return close('already_controlled')
    controller.close('superseded')
  }
  const client = { role, send, close }
  pane.clients.add(client)
  socket.on('drain', () => {
    pane.program?.resume()
    pane.onDrain?.()
  })
  // The client that leaves may be the one the program was paused for, and its drain would never
  // come.
  socket.on('close', () => {
    pane.clients.delete(client)
    pane.program?.resume()
  })
  // Before the first frame, so that the frame already carries the new size. An observer leaves the
  // size as it is.
  if (role === 'control') pane.program?.resize(cols, rows)
  // Nothing can slip in between adding the client and this replay, as no step since then gives way
  // to other events.
  send(frame(pane, CLEAR + pane.output, true))
  if (role !== 'control') return
  return (line) => {
    const command = parsed(line)
    if (!command) return write('invalid json')
    const complaint = obey(pane, command, socket)
    if (complaint) write(complaint)
  }
}

/**
 * Answers a complaint to be written back as plain text, or nothing when the command was taken.
 */
function obey(pane, { type, bytes, text, cols, rows, direction, lines, column = 0, row = 0 }, socket) {
  switch (type) {
    case 'terminal.input':
      if (bytes !== undefined) pane.program?.write(Buffer.from(bytes, 'base64').toString())
      else if (text !== undefined) pane.program?.write(text)
      return
    case 'terminal.resize':
      pane.program?.resize(cols, rows)
      return
    case 'terminal.scroll': {
      if (!direction) return 'error: scroll needs a direction'
      // Mouse wheel codes as xterm's SGR mode has them, with positions counted from 1. Up at
      // column 4 and row 2 becomes `ESC[<64;5;3M`, repeated once per line to scroll.
      const button = direction === 'up' ? 64 : 65
      const wheel = `\x1b[<${button};${column + 1};${row + 1}M`
      // A program that never turned on mouse reporting (modes 1000 to 1003) would take these codes
      // for typed text, so it gets none.
      if (/\x1b\[\?100[0-3]h/.test(pane.output)) pane.program?.write(wheel.repeat(lines))
      return
    }
    case 'terminal.release':
      socket.end()
      return
    default:
      return `input ignored: ${type}`
  }
}

function parsed(line) {
  try {
    return JSON.parse(line)
  } catch {
    return undefined
  }
}

/**
 * Escape sequences go first, so that a line of nothing but colours counts as blank and is dropped.
 * "a", an empty line and a red "b" with a count of 1 give "b".
 */
const lastLines = (output, count) =>
  output
    .replace(/\x1b(\][^\x07]*\x07|\[[0-9;?]*[ -/]*[@-~]|.)/g, '')
    .split(/\r?\n/)
    .filter((line) => line.trim())
    .slice(-count)
    .join('\n')

/** Whoever reads from the terminal right now. */
function foreground(program) {
  if (!program) return []
  // Unlimited line widths can make this list longer than the default buffer of `execFileSync`,
  // which would then throw.
  const rows = execFileSync('ps', ['-axwwo', 'pid=,pgid=,tpgid=,args='], { encoding: 'utf8', maxBuffer: 1e8 })
    .split('\n')
    .map((line) => /^\s*(\d+)\s+(\d+)\s+(-?\d+)\s+(.*)$/.exec(line))
    .filter(Boolean)
    .map(([, pid, group, front, cmdline]) => ({ pid: Number(pid), group, front, cmdline }))
  // The shell's row names the process group in front of its terminal. If vim runs there as group
  // 120, the rows of group 120 are answered and the shell is not. Groups stay strings on both
  // sides of the comparison.
  const { front } = rows.find(({ pid }) => pid === program.pid) ?? {}
  return rows
    .filter(({ group }) => group === front)
    .map(({ pid, cmdline }) => ({ name: cmdline.split(' ', 1)[0].split('/').at(-1), cmdline, pid }))
}

function keepChanging(count, rate) {
  const workspace = { workspace_id: 'busy', label: 'busy', number: 0, agent_status: 'working' }
  const tab = { tab_id: 'busy:t', workspace_id: 'busy', label: 'busy', agent_status: 'working' }
  workspaces.set('busy', workspace)
  tabs.set(tab.tab_id, tab)
  const busy = Array.from({ length: count }, () => addPane(tab, { isEmpty: true }))
  // Gives the panes their agent name, so that the reports in the timer count as changes of status
  // and not as detections.
  for (const pane of busy) report(pane, { agent: 'claude', agent_status: 'idle' })
  const start = performance.now()
  let changes = 0
  setInterval(() => {
    // How many changes should have happened by now, so a late timer catches up. With "200 50" that
    // is 10000 a second: after a delay of 20 ms, 200 are made at once, one for each pane in turn.
    const due = ((performance.now() - start) / 1000) * count * rate
    for (; changes < due; changes++) {
      const pane = busy[changes % count]
      report(pane, { agent_status: pane.agent_status === 'idle' ? 'working' : 'idle' })
    }
  }, 1)
}
