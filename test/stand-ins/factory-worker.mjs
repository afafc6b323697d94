// How a stand-in works for the factory. As a real agent it does nothing by itself: a prompt begins each of its turns, and
// when a command is refused because it has to wait, it ends the turn and waits to be told. The first word of a task says
// what happens with it:
//
//   do       it is done
//   make     a message about it goes to the task, and a result to the shelf
//   ask      the operator is asked once, and the work goes on with the answer
//   need     the same, by the state of the task itself
//   lose     the agent ends as it reads the task for the first time
//   crash    the agent ends in the middle
//   leave    the agent ends after it has asked
//   part     the agent ends as it reads the answer, and looks it up when it hears of its task again
//   fail     the service of its model fails the first time, and the agent ends its turn
//   doom     the agent ends each time it works on it, until the operator has said something about it
import { execFile } from 'node:child_process'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'

const { env } = process
/** What a resumed session remembers. */
const memory = join(env.HOME, `${env.ORLEND_SEAT?.replace(':', '-')}.task`)
const remembered = () => (existsSync(memory) ? JSON.parse(readFileSync(memory, 'utf8')) : undefined)
const remember = (task) => writeFileSync(memory, JSON.stringify(task))

/** The task that a prompt is about, as far as the agent knows of it. */
export function taskOf(text) {
  const known = remembered()
  if (text.startsWith('[operator answer]')) return known && { ...known, isAnswered: true }
  const [, id, brief] = /^\[factory claim\] task (\S+): (.*)/.exec(text) ?? []
  return id && (known?.id === id ? known : { id, brief })
}

/** One turn. Calls `stop` when it is over because a command was refused. Answers what it says in the end, if that matters. */
export async function workOn(task, { end, stop }) {
  const { id, brief, hasAsked } = task
  const [kind] = brief.split(' ')
  if (kind === 'lose' && isFirst(id)) end(1)
  remember(task)
  if (kind === 'part' && task.isAnswered && isFirst(id)) end(1)
  const isAnswered = task.isAnswered || (hasAsked && (await hasAnswer(task)))
  if (hasAsked && !isAnswered) return
  await sleep(Number(env.STAND_IN_WORK_MS ?? 300))
  if (kind === 'crash' && isFirst(id)) end(1)
  if (kind === 'fail' && isFirst(id)) {
    stop()
    return '∷ API Error: Request rejected (429) · This request would exceed your rate limit.'
  }
  if (kind === 'doom' && !isAnswered) end(1)
  if (['ask', 'leave', 'part'].includes(kind) && !hasAsked) {
    const answer = await orlend('escalate', '--target', 'ask', '--brief', `How, ${id}?`)
    if (!answer) return stop()
    remember({ ...task, hasAsked: true, request: answer.request.id })
    if (kind === 'leave') end(1)
    return
  }
  if (kind === 'need' && !hasAsked) {
    if (!(await update(id, 'input-required', '--note', `How, ${id}?`))) return stop()
    return remember({ ...task, hasAsked: true })
  }
  if (kind === 'make') {
    await orlend('msg', 'send', '--target', 'q', '--task', id, '--text', 'Nearly done.')
    const about = ['--text', brief, '--task', id, '--queue', 'q']
    await orlend('artifact', 'publish', '--target', 'shelf', ...about)
  }
  if (!(await update(id, 'completed'))) return stop()
  rmSync(memory, { force: true })
}

/** The question itself is the first message. */
async function hasAnswer({ request }) {
  const thread = request && (await orlend('msg', 'list', '--target', 'ask', '--task', request))
  return thread?.items?.length > 1
}

function isFirst(id) {
  const seen = `${memory}.${id}`
  if (existsSync(seen)) return false
  writeFileSync(seen, '')
  return true
}

const update = (id, state, ...note) =>
  orlend('tasks', 'update', '--target', 'q', '--task', id, '--state', state, ...note)

/** Nothing when the agent has to wait. */
const orlend = (...args) =>
  promisify(execFile)('orlend', args).then(
    ({ stdout }) => JSON.parse(stdout),
    () => undefined,
  )
