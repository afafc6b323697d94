// Stand-ins for the command-line tools of the agents: claude, codex, grok and hermes.
//
// Put this folder first on PATH and the application starts these in place of the real tools. They need Node and
// nothing else, ask no service and cost nothing. To whoever watches the terminal they behave like the real ones:
// window titles, progress reports and screens; the options that the real tools know, and a refusal of all others;
// sessions that can be resumed once they were spoken to, and a refusal of those that never were.
//
// Type (or paste) a prompt and press Return: the agent works for a moment and repeats what it was told.
// These prompts make it do something else:
//
//   /work 5          work for five seconds
//   /ask             open a dialog that asks for permission; Return or 1 says yes, Escape or 2 says no
//   /run COMMAND     run a shell command and show what it prints, as a child of this process
//   /print 1000      print a thousand lines
//   /ignore          pay no attention to the next prompt
//   /exit 3          end with code 3
//
// Ctrl+C ends the work; at the prompt, pressed twice within a second, it ends the program. Ctrl+D ends it too.
//
// Environment:
//
//   STAND_IN_LOG      a file that gets one JSON record a line: {tool, pid, event, …} with the events
//                     start {argv, env, cwd}, input {data}, prompt {text}, answer {yes}, refused {task}, exit {code}
//   STAND_IN_START    trust: ask first whether the folder is trusted, and end unless it is;
//                     ask 250: look idle for so many milliseconds, then open a dialog;
//                     exit 1: end at once with that code;
//                     deaf 2000: show nothing and lose all input for so many milliseconds
//   STAND_IN_WORK_MS  how long an ordinary prompt takes (300)
//   STAND_IN_FACTORY  1: works on the tasks that the factory types, as factory-worker.mjs says
//   STAND_IN_SESSIONS the folder that remembers the sessions (.stand-in-sessions in HOME)

import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { appendFileSync, existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { serveChat } from './chat-agent.mjs'
import { taskOf, workOn } from './factory-worker.mjs'
import { CURSOR, printed, tools } from './tools.mjs'

const [toolName, ...argv] = process.argv.slice(2)
const tool = tools[toolName]
const { stdin, stdout, env } = process
const PASTE_START = '\x1b[200~'
const sessions = join(env.STAND_IN_SESSIONS ?? join(homedir(), '.stand-in-sessions'), toolName)

log('start', { argv, env, cwd: process.cwd() })
const answer = printed[[toolName, ...argv].join(' ')]
if (answer !== undefined) {
  console.log(answer)
  end(0)
}
if (toolName === 'codex' && argv[0] === 'app-server') await serveCodexApp()
if (toolName === 'hermes' && argv.at(-1) === 'acp') {
  await serveChat({ sessions: `${sessions}-chat`, mode: env.STAND_IN_CHAT, log, end })
}

const options = readOptions()
const sessionId = openSession()
const [start, startValue] = (env.STAND_IN_START ?? '').split(' ')
if (start === 'exit') end(Number(startValue), `${tool.name} is not logged in`)

let state = 'idle'
let input = ''
let question = ''
let tick = 0
/** How far the cursor is below the first of the lines that are drawn anew. */
let cursorRow = 0
let picked = 0
let ignoresNext = false
let lastInterruptAt = 0
let unread = ''
/** Ends what the agent waits for: an answer or the end of its work. */
let settle = () => {}

stdin.setRawMode?.(true)
if (start === 'deaf') {
  stdin.resume()
  await sleep(Number(startValue))
}
stdin.setEncoding('utf8').on('data', read)
stdin.on('end', () => end(0))
stdout.on('resize', () => show())
stdout.write('\x1b[?2004h')
if (start === 'trust') await askForTrust()
show(`${tool.name} (stand-in)`, `session id: ${sessionId}`, '')
setInterval(() => {
  tick++
  if (state !== 'idle') show()
}, 100).unref()
if (start === 'ask') {
  await sleep(Number(startValue))
  show((await ask('Do you want to proceed?')) ? '● Allowed' : '● Not allowed')
}
if (options.prompt) await submit(options.prompt)

function readOptions() {
  const found = {}
  const words = [...argv]
  if (toolName === 'codex' && words[0] === 'resume') found.resume = words.splice(0, 2)[1]
  while (words.length > 0) {
    const word = words.shift()
    const name = tool.values[word]
    if (name) {
      if (words.length === 0) end(1, `error: option '${word}' argument missing`)
      found[name] = words.shift()
    } else if (word.startsWith('-') && !tool.switches.includes(word)) {
      end(1, `error: unknown option '${word}'`)
    } else if (!tool.switches.includes(word)) {
      found.prompt = word
    }
  }
  return found
}

function openSession() {
  const { resume, pin } = options
  if (resume && pin) end(1, 'error: a resumed session cannot get another id')
  if (resume && !existsSync(join(sessions, resume))) end(1, tool.unknownSession(resume))
  if (pin && existsSync(join(sessions, pin))) end(1, `Error: Session ID ${pin} is already in use.`)
  return resume ?? pin ?? randomUUID()
}

/** Lines above the prompt stay, the prompt and what is around it are drawn anew. */
function show(...lines) {
  const look =
    state === 'trust'
      ? tool.trust.look(process.cwd(), picked)
      : tool[state](state === 'dialog' ? question : input, tick)
  const up = cursorRow > 0 ? `\x1b[${cursorRow}A` : ''
  const width = (stdout.columns ?? 80) - 1
  const footer = look.lines.map((line) =>
    line.length <= width ? line : line.slice(0, width) + (line.includes(CURSOR, width) ? CURSOR : ''),
  )
  const at = footer.findIndex((line) => line.includes(CURSOR))
  const text = [...lines, ...footer].join('\r\n').replace(CURSOR, '')
  cursorRow = at < 0 ? footer.length - 1 : at
  const back = footer.length - 1 - cursorRow
  const column = at < 0 ? '' : `\x1b[${footer[at].indexOf(CURSOR) + 1}G`
  stdout.write(`${look.signals}\r${up}\x1b[J${text}${back > 0 ? `\x1b[${back}A` : ''}${column}`)
}

async function askForTrust() {
  const { yes, refused } = tool.trust
  const isTrusted = (await become('trust')) === yes
  log('answer', { yes: isTrusted })
  if (!isTrusted) end(1, refused)
}

/** Moves through the menu, or takes an answer. */
function pick(key) {
  const { keys } = tool.trust
  if (key in keys) return settle(keys[key])
  if (key === '\r') return settle(picked)
  if (key === '\x1b[A') picked = 0
  if (key === '\x1b[B') picked = 1
  show()
}

function read(data) {
  log('input', { data })
  unread += data
  for (;;) {
    if (unread.length > 1 && PASTE_START.startsWith(unread)) return
    const paste = /^\x1b\[200~(.*?)\x1b\[201~/s.exec(unread)
    const key = paste ?? /^(?!\x1b\[200~)(?:\x1b\[[\d;]*[A-Za-z~]|.)/su.exec(unread)
    if (!key) return
    unread = unread.slice(key[0].length)
    press(paste ? { pasted: paste[1] } : { key: key[0] })
  }
}

function press({ key, pasted }) {
  if (key === '\x04') end(0)
  if (state === 'trust') return pick(key)
  if (state === 'dialog') {
    if (key === '\r' || key === '1' || key === 'y') settle(true)
    if (key === '\x1b' || key === '\x03' || key === '2') settle(false)
    return
  }
  if (key === '\x03') return interrupt()
  if (key === '\x1b') return settle(false)
  if (key === '\x7f') input = input.slice(0, -1)
  else if (key !== '\r') input += pasted ?? (key.startsWith('\x1b') ? '' : key)
  else if (state === 'idle' && input.trim()) return void submit(input.trim())
  show()
}

function interrupt() {
  if (state === 'working') return settle(false)
  if (Date.now() - lastInterruptAt < 1000) end(0)
  lastInterruptAt = Date.now()
  show('Press Ctrl+C again to exit')
}

async function submit(text) {
  input = ''
  log('prompt', { text })
  if (ignoresNext) {
    ignoresNext = false
    return show()
  }
  mkdirSync(sessions, { recursive: true })
  writeFileSync(join(sessions, sessionId), '')
  show(...text.split('\n').map((line, row) => `${row === 0 ? '> ' : '  '}${line}`))
  const task = env.STAND_IN_FACTORY && taskOf(text)
  if (task) return workForFactory(task)
  const [command, ...words] = text.trim().split(' ')
  const [value] = words
  if (command === '/exit') end(Number(value ?? 0))
  if (command === '/ignore') ignoresNext = true
  if (command === '/print') show(...Array.from({ length: Number(value) }, (_, n) => `line ${n + 1}`))
  if (command === '/ask') return show((await ask('Do you want to proceed?')) ? '● Allowed' : '● Not allowed')
  if (command === '/run') return run(words.join(' '))
  const isDone = await work(command === '/work' ? Number(value) * 1000 : Number(env.STAND_IN_WORK_MS ?? 300))
  show(isDone ? `● Done: ${text.split('\n')[0].slice(0, 60)}` : '● Interrupted', '')
}

async function workForFactory(task) {
  const working = become('working')
  const lastWords = await workOn(task, { end, stop: () => log('refused', { task: task.id }) })
  settle(true)
  await working
  show('', lastWords ?? `● Worked on: ${task.brief}`)
}

async function work(ms) {
  const timer = setTimeout(() => settle(true), ms)
  const isDone = await become('working')
  clearTimeout(timer)
  return isDone
}

async function ask(text) {
  question = text
  const yes = await become('dialog')
  log('answer', { yes })
  return yes
}

async function run(command) {
  const child = spawn('/bin/sh', ['-c', command], { stdio: ['ignore', 'pipe', 'pipe'] })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text) => {
      output += text
    })
  }
  child.on('close', () => settle(true))
  const isDone = await become('working')
  if (!isDone) child.kill()
  show(...output.trimEnd().split('\n'), `● Exit code ${child.exitCode}`)
}

/** Until somebody settles it. */
async function become(next) {
  const settled = new Promise((resolve) => (settle = resolve))
  state = next
  show()
  const result = await settled
  settle = () => {}
  state = 'idle'
  return result
}

async function serveCodexApp() {
  for await (const line of (await import('node:readline')).createInterface({ input: stdin })) {
    const { id } = JSON.parse(line)
    if (id !== undefined) console.log(JSON.stringify({ id, result: {} }))
  }
  end(0)
}

function log(event, facts) {
  if (!env.STAND_IN_LOG) return
  const record = { tool: toolName, pid: process.pid, event, ...facts }
  appendFileSync(env.STAND_IN_LOG, `${JSON.stringify(record)}\n`)
}

function end(code, message) {
  log('exit', { code })
  if (message) console.error(message)
  if (stdin.isTTY) stdin.setRawMode(false)
  process.exit(code)
}
