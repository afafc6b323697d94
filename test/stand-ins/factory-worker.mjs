// How a stand-in works for the factory. The first word of a task says what happens with it:
//
//   do       it is done
//   make     a message about it goes to the task, and a result to the shelf
//   ask      the operator is asked first
//   crash    the agent ends in the middle, and goes on when it is started again
//   doze     the agent does not notice the first prompt
import { execFile } from 'node:child_process'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'

const { env } = process
/** What a resumed session remembers. */
const memory = join(env.HOME, `${env.ORLEND_SEAT?.replace(':', '-')}.task`)

export const claimOf = (text) => {
  const [, id, brief] = /^\[factory claim\] task (\S+): (.*)/.exec(text) ?? []
  return id && { id, brief }
}

export const unfinished = () => (existsSync(memory) ? JSON.parse(readFileSync(memory, 'utf8')) : undefined)

/** Whether the agent overlooks the task, this time. */
export function overlooks({ id, brief }) {
  const seen = `${memory}.${id}`
  if (!brief.startsWith('doze') || existsSync(seen)) return false
  writeFileSync(seen, '')
  writeFileSync(memory, JSON.stringify({ id, brief }))
  return true
}

export async function workOn(task, end) {
  const [kind] = task.brief.split(' ')
  const isFirst = unfinished()?.id !== task.id
  writeFileSync(memory, JSON.stringify(task))
  await sleep(Number(env.STAND_IN_WORK_MS ?? 300))
  if (kind === 'crash' && isFirst) end(1)
  if (kind === 'ask' && isFirst) await orlend('escalate', '--target', 'ask', '--brief', `How, ${task.id}?`)
  if (kind === 'make') {
    await orlend('msg', 'send', '--target', 'q', '--task', task.id, '--text', 'Nearly done.')
    await orlend(
      'artifact',
      'publish',
      '--target',
      'shelf',
      '--text',
      task.brief,
      '--task',
      task.id,
      '--queue',
      'q',
    )
  }
  const done = ['tasks', 'update', '--target', 'q', '--task', task.id, '--state', 'completed']
  while (!(await orlend(...done))) await sleep(300)
  rmSync(memory, { force: true })
}

/** False while the agent is paused, blocked or without an application. */
const orlend = (...args) =>
  promisify(execFile)('orlend', args).then(
    () => true,
    ({ stdout, stderr }) => /IllegalTransition|InvalidTransition|task_not_found/.test(stdout + stderr),
  )
