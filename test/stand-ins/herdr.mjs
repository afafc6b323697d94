// Stand-in for herdr, a terminal multiplexer: a server that keeps real shells running in panes, and the command
// through which everybody else talks to it.
//
// Put this folder first on PATH. The server listens at .config/herdr/herdr.sock in HOME, and at
// .config/herdr/sessions/NAME/herdr.sock for a session that was named with --session. It runs until it is killed
// (`herdr status --json` tells its pid), and its panes end with it.
//
// Beyond what the real command can do:
//
//   herdr agent report PANE AGENT STATUS    an agent was found in the pane, or got another status
//
// Environment:
//
//   STAND_IN_LOG             a file that gets one JSON record a line for each command: {tool, pid, event, argv}
//   STAND_IN_HERDR           hang: every command but a running server waits for ever
//                            fail TEXT: every command ends with code 1 after it has printed the text as its error
//                            The file .config/herdr/stand-in in HOME says the same, and can be changed at any time.
//   STAND_IN_HERDR_SHELL     for the server: what runs in a new pane, as a command line for sh (SHELL)
//   STAND_IN_HERDR_CHANGING  for the server: "200 50" adds 200 panes without a program, each of which changes its
//                            status 50 times a second

import { appendFileSync, existsSync, readdirSync, readFileSync } from 'node:fs'
import { connect } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'

const folder = join(homedir(), '.config', 'herdr')
const socketOf = (session) => join(folder, ...(session ? ['sessions', session] : []), 'herdr.sock')

const argv = process.argv.slice(2)
const session = argv[0] === '--session' ? argv.splice(0, 2)[1] : undefined

/** Words, then options; an option in this list stands alone. */
const SWITCHES = ['--json', '--no-focus', '--takeover']
const words = []
const options = {}
for (let index = 0; index < argv.length; index++) {
  const word = argv[index]
  if (!word.startsWith('--')) words.push(word)
  else options[word.slice(2).replaceAll('-', '_')] = SWITCHES.includes(word) || argv[++index]
}

const print = (value) => process.stdout.write(`${JSON.stringify(value)}\n`)
const fail = (message) => {
  process.stderr.write(`${message}\n`)
  process.exitCode = 1
}

/** What to ask the server, by the words of the command. The words that follow are its arguments. */
const commands = {
  'workspace list': () => ({}),
  'tab list': () => ({ workspace_id: options.workspace }),
  'pane list': () => ({ workspace_id: options.workspace }),
  'agent list': () => ({}),
  'pane get': ([pane_id]) => ({ pane_id }),
  'pane read': ([pane_id]) => ({ pane_id, lines: Number(options.lines ?? 1) }),
  'pane process-info': () => ({ pane_id: options.pane }),
  'agent focus': ([pane_id]) => ({ pane_id }),
  'agent report': ([pane_id, agent, agent_status]) => ({ pane_id, agent, agent_status }),
  'workspace create': () => ({ cwd: options.cwd, label: options.label, focus: !options.no_focus }),
  'tab create': () => ({
    workspace_id: options.workspace,
    label: options.label,
    focus: !options.no_focus,
  }),
  'pane split': ([pane_id]) => ({ pane_id, cwd: options.cwd, focus: !options.no_focus }),
  'pane close': ([pane_id]) => ({ pane_id }),
  'tab close': ([tab_id]) => ({ tab_id }),
}

const mode = () => {
  const file = join(folder, 'stand-in')
  return (process.env.STAND_IN_HERDR || (existsSync(file) ? readFileSync(file, 'utf8') : '')).trim()
}

if (process.env.STAND_IN_LOG) {
  const record = { tool: 'herdr', pid: process.pid, event: 'start', argv: process.argv.slice(2) }
  appendFileSync(process.env.STAND_IN_LOG, `${JSON.stringify(record)}\n`)
}
if (mode() === 'hang') setInterval(() => {}, 1e6)
else if (mode().startsWith('fail')) fail(mode().slice(5))
else await run()

async function run() {
  if (words[0] === 'server') return startServer()
  if (words[0] === 'status') return print({ server: await serverStatus(session) })
  if (words.join(' ') === 'session list') return print({ sessions: await sessions() })
  if (words[0] === 'terminal' && words[1] === 'session') return attach(words[2], words[3])
  const params = commands[words.slice(0, 2).join(' ')]?.(words.slice(2))
  if (!params) return fail(`herdr: unrecognized subcommand '${argv.join(' ')}'`)
  try {
    const { error, result } = await ask(session, words.slice(0, 2).join('.'), params)
    print(error ? { error } : { result })
  } catch (error) {
    fail(`herdr: no server answers (${error.code})`)
  }
}

async function startServer() {
  const { serve } = await import('./herdr-server.mjs')
  await serve(socketOf(session)).catch((error) => fail(error.message))
}

function ask(name, method, params) {
  return new Promise((resolve, reject) => {
    const socket = connect(socketOf(name))
    socket.write(`${JSON.stringify({ id: '1', method, params })}\n`)
    socket.once('error', reject)
    const lines = createInterface({ input: socket }).on('error', reject)
    lines.once('line', (line) => {
      resolve(JSON.parse(line))
      socket.end()
    })
  })
}

async function serverStatus(name) {
  try {
    return { running: true, ...(await ask(name, 'server.status', {})).result }
  } catch {
    return { running: false }
  }
}

async function sessions() {
  const named = join(folder, 'sessions')
  const names = [undefined, ...(existsSync(named) ? readdirSync(named) : [])]
  return Promise.all(
    names.map(async (name) => ({
      name: name ?? 'default',
      default: name === undefined,
      running: (await serverStatus(name)).running,
    })),
  )
}

/** From the answer on the server's lines are the output, and those of the standard input go to the server. */
function attach(role, terminal_id) {
  const params = {
    role,
    terminal_id,
    takeover: options.takeover === true,
    cols: Number(options.cols),
    rows: Number(options.rows),
  }
  const socket = connect(socketOf(session))
  let isOver = false
  let last = ''
  socket.write(`${JSON.stringify({ id: '1', method: 'terminal.attach', params })}\n`)
  socket.on('error', () => {})
  socket.on('data', (data) => (last = (last + data.subarray(-100)).slice(-100)))
  socket.pipe(process.stdout)
  socket.on('close', () => {
    if (!isOver && !last.includes('"terminal.closed"')) fail('herdr: the connection to the server was lost')
    process.stdin.destroy()
  })
  process.stdout.on('error', () => socket.destroy())
  if (role !== 'control') return
  process.stdin.on('end', () => (isOver = true))
  process.stdin.on('data', (data) => (isOver ||= data.includes('"terminal.release"')))
  process.stdin.pipe(socket)
}
