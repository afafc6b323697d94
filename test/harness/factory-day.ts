import { copyFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { agent, canvas, edge, inbox, queue } from '../../shared/canvas/fixtures.ts'
import type { OrlendRendererApi } from '../../shared/ipc/page-api.ts'
import type { Task } from '../../shared/work/types.ts'
import { HomeWithAgents } from './agents.ts'
import { type RunningApplication, startApplication } from './application.ts'
import { becomeCenter, writeAside } from './canvas.ts'

declare const orlend: OrlendRendererApi

interface Day {
  readonly seed: number
  readonly agents: number
  readonly tasks: number
  /** How often the page, and how often the whole application is killed. */
  readonly pageKills: number
  readonly kills: number
  readonly patienceMs: number
}

export interface Evening {
  /** Tasks that are not done. */
  readonly open: readonly string[]
  /** Tasks that more than one agent was given. */
  readonly shared: readonly string[]
  /** Tasks that were typed again to a program that had taken them and was not held up. */
  readonly repeated: readonly string[]
  readonly seconds: number
}

/** What the agents do with their tasks, as test/stand-ins/factory-worker.mjs says. */
const KINDS = ['do', 'do', 'do', 'ask', 'need', 'lose', 'crash', 'leave', 'part', 'doom', 'fail']

/**
 * A day of a factory in small. Agents crash, ask, and do not notice; the operator answers, pauses and plays; the page and
 * the whole application are killed at random moments, and start again.
 */
export async function liveThrough(day: Day): Promise<Evening> {
  const random = randomFrom(day.seed)
  using home = new HomeWithAgents()
  const log = join(home.path, 'agents.log')
  const env = {
    ORLEND_DIALOGS: home.dialogs,
    STAND_IN_LOG: log,
    STAND_IN_FACTORY: '1',
    STAND_IN_WORK_MS: '200',
  }
  const open = () => startApplication({ home: home.path, env })
  const start = performance.now()
  let app: RunningApplication = await open()
  try {
    await becomeCenter(app.page)
    await writeAside(app.page, plant(day.agents, home.path))
    const play = (paused = false) =>
      app.page.evaluate((paused) => orlend.factoryPauseSet('factory', { kind: 'canvas' }, paused), paused)
    await play()

    const briefs = Array.from({ length: day.tasks }, (_, n) => `${KINDS[n % KINDS.length]} ${n}`)
    const troubles = [
      ...Array.from({ length: day.pageKills }, () => 'page'),
      ...Array.from({ length: day.kills }, () => 'application'),
      'pause',
    ].toSorted(() => random() - 0.5)
    const rounds = Math.max(troubles.length, Math.ceil(day.tasks / 10))
    for (let round = 0; round < rounds; round++) {
      await addTasks(app.page, briefs.splice(0, Math.ceil(day.tasks / rounds)))
      await sleep(random() * 3000)
      await answerAll(app.page)
      const trouble = troubles[round]
      if (trouble === 'pause') {
        await play(true)
        await sleep(1000)
        await play()
      } else if (trouble === 'page') {
        await app.killPage()
        await app.connect()
      } else if (trouble === 'application') {
        app.process.kill('SIGKILL')
        await app.exited
        app = await open()
      }
    }

    const end = performance.now() + day.patienceMs
    let left = await openTasks(app.page)
    while (left.length > 0 && performance.now() < end) {
      await answerAll(app.page)
      await sleep(500)
      left = await openTasks(app.page)
    }
    if (left.length > 0 && process.env.KEEP_LOG) copyFileSync(log, process.env.KEEP_LOG)
    return { open: left, ...promptsOf(log), seconds: (performance.now() - start) / 1000 }
  } catch (error) {
    throw new Error(`The day broke off:\n${app.log()}`, { cause: error })
  } finally {
    await app.stop()
  }
}

/** So many agents with a queue, and a place for their questions. */
export function plant(count: number, home: string) {
  const ids = Array.from({ length: count }, (_, n) => `a${n}`)
  const agents = ids.map((id, n) => {
    const cwd = join(home, id)
    mkdirSync(cwd)
    const launch = { kind: 'harness', argv: ['claude'], cwd } as const
    const terminal = { bindingId: `b-${id}`, harness: 'claude', label: id, launch } as const
    const place = { x: 400 + 300 * (n % 5), y: 150 * Math.floor(n / 5), width: 260, height: 110 }
    return agent(id, { host: 'local', terminal }, place)
  })
  const sinks = [queue('q'), inbox('ask', [], { y: 200 })]
  return canvas(
    [...sinks, ...agents],
    ids.flatMap((id) => [edge(id, 'q'), edge(id, 'ask')]),
  )
}

const addTasks = (page: Page, briefs: readonly string[]) =>
  page.evaluate(async (briefs) => {
    for (const brief of briefs) {
      const result = await orlend.workTaskCreate('factory', 'q', brief)
      if (!result.ok) throw new Error(result.message)
    }
  }, briefs)

const answerAll = (page: Page) =>
  page.evaluate(async () => {
    const { doc } = await orlend.readCanvas('factory')
    const waiting = (items: readonly Task[] = []) => items.filter(({ state }) => state === 'input-required')
    for (const { id, devev } of doc.nodes) {
      for (const request of waiting(devev?.requests?.items)) {
        await orlend.workRequestResolve('factory', id, request.id, 'As you like.', 'completed')
      }
      for (const task of waiting(devev?.tasks?.items)) {
        await orlend.workTaskRespond('factory', id, task.id, 'As you like.', 'working')
      }
    }
  })

const openTasks = (page: Page): Promise<string[]> =>
  page.evaluate(async () => {
    const { doc } = await orlend.readCanvas('factory')
    const tasks = doc.nodes.flatMap(({ devev }) => devev?.tasks?.items ?? [])
    return tasks
      .filter(({ state }) => state !== 'completed')
      .map(({ id, state, history }) => `${id} is ${state}: ${JSON.stringify(history[0]?.parts)}`)
  })

/** What the agents say that they were told. */
function promptsOf(log: string): Pick<Evening, 'shared' | 'repeated'> {
  const records = (existsSync(log) ? readFileSync(log, 'utf8').trim().split('\n') : []).map(
    (line) =>
      JSON.parse(line) as {
        pid: number
        event: string
        text?: string
        task?: string
        env?: Record<string, string>
      },
  )
  const seats = new Map<number, string>()
  const toldBy = new Map<string, Set<string>>()
  /** How often each program was told of each task, beyond the times that it had a reason. */
  const surplus = new Map<string, number>()
  const count = (pid: number, task: string, times: number) =>
    surplus.set(`${pid} ${task}`, (surplus.get(`${pid} ${task}`) ?? -1) + times)
  for (const { pid, event, text = '', task, env } of records) {
    if (event === 'start') seats.set(pid, env!['ORLEND_SEAT'] ?? '')
    if (event === 'refused') count(pid, task!, -1)
    const [, id] = /^\[factory claim\] task (\S+):/.exec(event === 'prompt' ? text : '') ?? []
    if (!id) continue
    count(pid, id, 1)
    toldBy.set(id, (toldBy.get(id) ?? new Set()).add(seats.get(pid)!))
  }
  return {
    shared: [...toldBy].filter(([, by]) => by.size > 1).map(([task]) => task),
    repeated: [...surplus].filter(([, times]) => times > 0).map(([told]) => told),
  }
}

/** The same day for the same seed, as far as the machine allows. */
function randomFrom(seed: number): () => number {
  let state = seed
  return () => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0
    return state / 2 ** 32
  }
}
