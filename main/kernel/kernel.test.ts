/*
 * Tests the kernel from its start to its end against a real database in a temporary home, with
 * terminals replaced by sets and maps that a test changes. A test draws on the canvas, adds work
 * or moves the clock, lets the kernel settle, and then looks at what was typed into which seat or
 * at the snapshot. The variable plant holds the open factory of the running test and is replaced
 * when a test starts the application anew over the same home. A few tests at the end of a group or
 * of the whole build Pulses or the kernel seats directly.
 */
import { Effect, Layer, ManagedRuntime } from 'effect'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { CanvasError } from '../../shared/canvas/canvas-name.ts'
import { PLAYING_CANVAS } from '../../shared/canvas/factory-pause.ts'
import { edge, queue } from '../../shared/canvas/fixtures.ts'
import type { SessionStatus } from '../../shared/ipc/records/terminal.ts'
import type { CanvasDoc, CanvasNode } from '../../shared/canvas/types.ts'
import { SERVICE_FAILED, SIGNED_OUT, UNSENT_TEXT } from '../../shared/harness/seat-reasons.ts'
import type { Task } from '../../shared/work/types.ts'
import type { SnapshotBundle } from '../../shared/ipc/records/factory.ts'
import type { SeatNow, SeatState } from '../../shared/ipc/records/terminal.ts'
import { isManagedSeatRuntimeLocal } from '../harness/managed-spawn.ts'
import { setManagedPulseDeliver } from '../harness/managed-pulse.ts'
import { seatStateRuntime } from '../harness/seat-state-runtime.ts'
import { seatTroubles } from '../harness/seat-troubles.ts'
import { temporaryHome } from '../state/home.fixture.ts'
import { StateEngine } from '../state/state-engine.ts'
import { done, factory as drawn, type OpenFactory, openFactory } from '../work/factory.fixture.ts'
import { Factory } from './factory.ts'
import { Kernel } from './kernel.ts'
import { DEBUG_PULSE_RING_SIZE, KernelStateRepository, KernelStateRepositoryLive } from './kernel-state.ts'
import { PausePlane, PausePlaneLive } from './pause-plane.ts'
import { Pulses } from './pulses.ts'
import { SchedulerRepository, SchedulerRepositoryLive } from './timer-storage.ts'
import { makeKernelSeats } from './seats.ts'
import { EntitySource, SnapshotsLive, SnapshotsService } from './snapshots-service.ts'

let home: string
/**
 * Read it anew after again(), which closes the old one and puts another here.
 */
let plant: Awaited<ReturnType<typeof open>>

/** The whole kernel over a real database. Only the terminals are missing: a seat takes what is typed unless it is busy. */
async function open(entities: () => Promise<SnapshotBundle> = async () => healthy({})) {
  // The two functions let any station pass and run the operation as it is, so no connection is
  // needed.
  const factory: OpenFactory = await openFactory(home, {
    require: (hostId, installationId) => Effect.succeed({ hostId, installationId }),
    withSession: (_peer, operation) => operation,
  })
  const runtime = ManagedRuntime.make(
    Layer.mergeAll(PausePlaneLive, KernelStateRepositoryLive, SchedulerRepositoryLive, SnapshotsLive).pipe(
      Layer.provide(Layer.succeed(EntitySource)(entities)),
      Layer.provide(Layer.succeed(StateEngine)(factory.state)),
    ),
  )
  const run = runtime.runPromise.bind(runtime)
  // Holds only what a seat has accepted: a text refused by a busy seat leaves no trace here.
  const typed: { readonly seat: string; readonly text: string }[] = []
  // These seats refuse what is typed, so that the kernel has to try again later.
  const busy = new Set<string>()
  // These seats cannot take a task, which the kernel learns before it types anything.
  const broken = new Set<string>()
  const states = new Map<string, SeatState>()
  // Typing into such a seat waits for its promise, like a terminal that does not react.
  const frozen = new Map<string, Promise<void>>()
  // Holds node ids such as w1, while busy, broken, frozen, states and runs are keyed by binding
  // ids such as b-w1.
  const running = new Set<string>()
  // The id of the program that runs in a seat, 'first' unless a test sets another. A changed id
  // means that a new program has started there.
  const runs = new Map<string, string>()
  const connected = new Set<string>()
  const onSeatStart = vi.fn()
  // Filled by the kernel through onWake and, for hear, through onSeat. Calls before that do
  // nothing.
  let wake = () => {}
  let hear = (_seat: SeatNow) => {}
  const reasons = new Map<string, string>()
  const pause = await run(PausePlane)
  const snapshots = await run(SnapshotsService)
  const kernelState = await run(KernelStateRepository)
  // Effect.suspend below reads the flag each time the effect runs, so a test can fill and empty
  // the disk while the kernel lives.
  const disk = { isFull: false }
  const kernel = new Kernel({
    ...factory,
    pause,
    snapshots,
    kernelState: {
      ...kernelState,
      hasRoom: Effect.suspend(() => (disk.isFull ? Effect.succeed(false) : kernelState.hasRoom)),
    },
    scheduler: await run(SchedulerRepository),
    remotes: {
      isLive: (hostId) => connected.has(hostId),
      isUnusable: () => false,
      plays: () => false,
      undecided: () => new Map(),
      onActivated: () => {},
    },
    seats: {
      ensureRunning: (_canvas, _doc, { id }) => {
        // A seat counts as started once in the life of this plant. After that it runs, so
        // onSeatStart is called a single time for each node.
        if (running.has(id)) return 'running'
        running.add(id)
        onSeatStart(id)
        return 'started'
      },
      isLocal: isManagedSeatRuntimeLocal,
      canTakeTask: (seat) => !broken.has(seat),
      runOf: (seat) => runs.get(seat) ?? 'first',
      stateOf: (seat) => states.get(seat) ?? 'idle',
      reasonOf: (seat) => reasons.get(seat),
      troubleOf: () => undefined,
      onState: () => {},
      onSeat: (listener) => void (hear = listener),
      type: async (seat, text) => {
        // The wait comes before the look at busy, so what counts is the state of the seat when it
        // reacts again.
        await frozen.get(seat)
        if (busy.has(seat)) return false
        typed.push({ seat, text })
        return true
      },
      onWake: (listener) => void (wake = listener),
    },
  })
  const cycle = async () => {
    wake()
    await kernel.settled()
  }
  return {
    ...factory,
    kernel,
    pause,
    snapshots,
    typed,
    busy,
    broken,
    frozen,
    states,
    runs,
    connected,
    disk,
    onSeatStart,
    /** What the screen of an agent says from now on. */
    turn: async (bindingId: string, state: SeatState, reason = 'rule') => {
      // Reason and state are set before the kernel hears of them, because it may ask reasonOf and
      // stateOf while it handles the news.
      reasons.set(bindingId, reason)
      states.set(bindingId, state)
      hear({ bindingId, state, reason, epoch: '', confidence: 'high', harness: 'claude' })
      await cycle()
    },
    cycle,
    // It is not part of open(), so that a test can put spies in place before the kernel reads
    // anything.
    start: async () => {
      await kernel.start()
      await kernel.settled()
    },
    play: async (playing = true) => {
      await run(pause.setPlaying('factory', playing))
      await kernel.settled()
    },
    add: (brief: string, queue = 'todo') => done(factory.work.workTaskCreate('factory', queue, brief)),
    // Settling here lets a test look at the outcome right after it has drawn.
    draw: async (change: (doc: CanvasDoc) => CanvasDoc) => {
      await Effect.runPromise(factory.canvases.mutate('factory', change))
      await kernel.settled()
    },
    // Leaves out operator answers and pulses, which typed holds as well.
    prompts: () => typed.filter(({ text }) => text.startsWith('[factory claim]')),
    close: async () => {
      // Work under way is finished first, and what end() leaves is waited for too. Only then do
      // the runtime and the database close.
      await kernel.settled()
      // Its clock would otherwise go on to ask a database that is closed.
      kernel.end()
      await kernel.settled()
      await runtime.dispose()
      await factory.close()
    },
  }
}

/**
 * A bundle with one agent entity, whose stats a watcher can compare.
 */
const healthy = (stats: Record<string, string | number>): SnapshotBundle => {
  const fetchedAt = new Date().toISOString()
  const entity = { source: 'hermes', key: 'local:coder', kind: 'agent', stats, updatedAt: fetchedAt } as const
  return { source: 'hermes', fetchedAt, ok: true, entities: [entity] }
}

/**
 * The home stays, so the database carries over. Everything in memory starts empty, typed and runs
 * among it, so expectations after this count from zero.
 */
const again = async () => {
  await plant.close()
  plant = await open()
  await plant.start()
}

beforeEach(async () => {
  home = temporaryHome()
  plant = await open()
  await plant.start()
})
afterEach(() => plant.close())

describe('work', () => {
  test('finds free agents once the canvas plays, and each hears of its own once', async () => {
    const tasks = [
      await plant.add('paint the door'),
      await plant.add('oil the hinge'),
      await plant.add('sweep'),
    ]
    // Nothing may be typed yet, as the canvas does not play.
    await plant.kernel.settled()
    expect(plant.prompts()).toEqual([])
    await plant.play()
    // Three tasks meet two agents of this station, so the third waits until one of them is done.
    expect(plant.prompts().map(({ seat }) => seat)).toEqual(['b-w1', 'b-w2'])
    expect(plant.prompts()[0]!.text).toBe(
      [
        `[factory claim] task ${tasks[0]!.id}: paint the door`,
        '',
        'You claimed this task from the factory pull queue.',
        'Run `orlend onboard`, do the work, and update it with `orlend tasks update`.',
        'If blocked on a human, use `orlend escalate` or create a request.',
      ].join('\n'),
    )
    // A further cycle finds the same claims and must not type them again.
    await plant.cycle()
    expect(plant.prompts()).toHaveLength(2)

    // The finished task frees w1, which then gets the one that waited.
    await done(plant.work.workTaskTransition('factory', 'todo', tasks[0]!.id, 'completed'))
    await plant.kernel.settled()
    expect(plant.prompts()[2]).toMatchObject({ seat: 'b-w1', text: expect.stringContaining('sweep') })
  })

  test('is told again to a program that starts anew, with the application or by itself, and once to each', async () => {
    await plant.add('paint the door')
    await plant.play()
    const prompt = plant.prompts()[0]!
    // The new plant has typed nothing yet, so a single prompt means that the task was told again
    // once, over a start and one more cycle.
    await again()
    await plant.cycle()
    expect(plant.prompts()).toEqual([prompt])
    // Only the program changes here, not the application. Two cycles follow, to show that it is
    // told once for each run.
    plant.runs.set('b-w1', 'second')
    await plant.cycle()
    await plant.cycle()
    expect(plant.prompts()).toEqual([prompt, prompt])
  })

  test('on which one program after the other ends waits for the operator, and is tried again then', async () => {
    const { id } = await plant.add('divide by zero')
    await plant.play()
    // With 'first' from before, five programs run in turn. The first three hear of the task, the
    // fourth and fifth do not, since it waits for the operator by then.
    for (const run of ['second', 'third', 'fourth', 'fifth']) {
      plant.runs.set('b-w1', run)
      await plant.cycle()
    }
    expect(plant.prompts()).toHaveLength(3)
    const { nodes } = (await Effect.runPromise(plant.canvases.read('factory'))).doc
    // The second message of the history is the one that gives the operator the reason.
    expect(nodes.find((node) => node.id === 'todo')!.devev!.tasks!.items).toMatchObject([
      { state: 'input-required', history: [{}, { parts: [{ text: expect.stringContaining('3 times') }] }] },
    ])
    await done(plant.work.workTaskRespond('factory', 'todo', id, 'Use floats.', 'working'))
    await plant.kernel.settled()
    // The three prompts from before are skipped. 17 characters are the whole of '[operator
    // answer]' and reach one letter beyond '[factory claim] '. The order matters: the answer comes
    // before the task.
    expect(plant.typed.slice(3).map(({ text }) => text.slice(0, 17))).toEqual([
      '[operator answer]',
      '[factory claim] t',
    ])
  })

  test('is told again to an agent that was refused while it was paused', async () => {
    await plant.add('paint the door')
    await plant.play()
    const seat = { canvasName: 'factory', nodeId: 'w1' }
    await plant.play(false)
    // Marks w1 as refused during the pause. The cycle that follows must still type nothing,
    // because the mark counts only when the canvas plays again.
    plant.pause.markHeldBack(seat, true)
    await plant.cycle()
    expect(plant.prompts()).toHaveLength(1)
    await plant.play()
    await plant.cycle()
    expect(plant.prompts()).toHaveLength(2)
  })

  test('finds other agents while one has a task of a queue that is gone', async () => {
    await plant.add('lost')
    await plant.play()
    // The task of w1 stays in work although its queue is gone, so w1 is not free.
    await plant.draw((doc) => ({ ...doc, nodes: doc.nodes.filter(({ id }) => id !== 'todo') }))
    // Both agents are joined to the new queue, so only the lost task can be why w2 gets the new
    // one.
    await plant.draw((doc) => ({
      ...doc,
      nodes: [...doc.nodes, queue('new')],
      edges: [...doc.edges, edge('w1', 'new'), edge('w2', 'new')],
    }))
    await plant.add('found', 'new')
    await plant.kernel.settled()
    expect(plant.prompts()[1]).toMatchObject({ seat: 'b-w2', text: expect.stringContaining('found') })
  })

  test('waits for an agent that is busy, paused or asked for by somebody else', async () => {
    plant.busy.add('b-w1').add('b-w2')
    await plant.add('one')
    await plant.play()
    expect(plant.prompts()).toEqual([])
    plant.busy.clear()
    // Only w1 is paused. The task is not passed on to w2, which is free by now, but waits until w1
    // may hear it.
    await Effect.runPromise(plant.pause.setScopePaused('factory', { kind: 'node', id: 'w1' }, true))
    await plant.kernel.settled()
    expect(plant.prompts()).toEqual([])
    await Effect.runPromise(plant.pause.setScopePaused('factory', { kind: 'node', id: 'w1' }, false))
    await plant.kernel.settled()
    expect(plant.prompts()).toMatchObject([{ seat: 'b-w1' }])
  })

  test('reaches all others while one agent does not react', async () => {
    const { promise, resolve } = Promise.withResolvers<void>()
    plant.frozen.set('b-w1', promise)
    await plant.add('paint the door')
    await plant.add('oil the hinge')
    await plant.play()
    // The seats in the order in which they took their prompt.
    const told = () => plant.prompts().map(({ seat }) => seat)
    expect(told()).toEqual(['b-w2'])
    // A cycle while the first prompt still hangs must not type a second one into the same seat.
    await plant.cycle()
    resolve()
    // settled() has returned while the seat was frozen, so the late delivery has to be polled for.
    await expect.poll(told).toEqual(['b-w2', 'b-w1'])
    await plant.cycle()
    expect(told()).toEqual(['b-w2', 'b-w1'])
  })

  test('goes to no agent whose tool does not come up', async () => {
    plant.broken.add('b-w1')
    await plant.add('one')
    await plant.add('two')
    await plant.play()
    // The first task goes past w1 to w2, and the second stays open until w1 can take one.
    expect(plant.prompts()).toMatchObject([{ seat: 'b-w2', text: expect.stringContaining('one') }])
    plant.broken.clear()
    await plant.cycle()
    expect(plant.prompts()[1]).toMatchObject({ seat: 'b-w1', text: expect.stringContaining('two') })
  })

  test('is not held up by a queue that belongs to another station, or by an agent there', async () => {
    // The queue is made local for a moment, so that a task can be stored in it here. Drawing the
    // fixture again gives it back to its station.
    await plant.draw((doc) => ({
      ...doc,
      nodes: doc.nodes.map((node) =>
        node.id === 'far' ? ({ ...node, devev: { ...node.devev, host: 'local' } } as CanvasNode) : node,
      ),
    }))
    await plant.add('for the studio', 'far')
    await plant.draw(() => drawn)
    await plant.add('for us')
    await plant.play()
    // Takes the brief out of the first line: '[factory claim] task <id>: for us' gives 'for us'.
    expect(plant.prompts().map(({ seat, text }) => [seat, text.split('\n', 1)[0]!.split(': ')[1]])).toEqual([
      ['b-w1', 'for us'],
    ])
  })

  test('goes to an agent of another station while that one is connected, which tells it by itself', async () => {
    // The claims of a seat elsewhere are seen in the repository, as this kernel types nothing for
    // it.
    const offers = async () =>
      (await Effect.runPromise(plant.repository.pendingClaims)).map(({ seatId }) => seatId)
    // Without the two local agents, only the one named away is left for the tasks.
    for (const seat of ['b-w1', 'b-w2']) plant.broken.add(seat)
    await plant.add('one')
    await plant.add('two')
    await plant.play()
    expect(await offers()).toEqual([])
    plant.connected.add('studio')
    // Being connected is not enough: a seat whose state is gone gets no claim.
    plant.states.set('b-away', 'gone')
    await plant.cycle()
    expect(await offers()).toEqual([])
    plant.states.clear()
    await plant.cycle()
    await plant.cycle()
    // Two tasks are open, yet one agent holds one claim at a time, even after several cycles.
    expect(await offers()).toEqual([plant.actor('away').seatId])
    expect(plant.typed).toEqual([])
  })

  test('goes to agents of its own role, or to those without any', async () => {
    // Sets workRole on the nodes named in the map and leaves the others as they are.
    const withRole = (roles: Record<string, string>) => (doc: CanvasDoc) => ({
      ...doc,
      nodes: doc.nodes.map((node) =>
        roles[node.id]
          ? ({ ...node, devev: { ...node.devev, workRole: roles[node.id] } } as CanvasNode)
          : node,
      ),
    })
    // w1 has another role than the queue and is passed over, though it would be first. w2 has none
    // and may take the task.
    await plant.draw(withRole({ w1: 'painter', todo: 'joiner' }))
    await plant.add('build a chair')
    await plant.play()
    expect(plant.prompts()).toMatchObject([{ seat: 'b-w2' }])
  })
})

// The changes are functions because plant exists only once beforeEach has run.
test.each([
  ['its queue', () => plant.draw((doc) => ({ ...doc, nodes: doc.nodes.filter(({ id }) => id !== 'todo') }))],
  [
    'its whole canvas',
    async () => {
      await Effect.runPromise(plant.canvases.create('other'))
      await Effect.runPromise(plant.canvases.remove('factory'))
    },
  ],
])('a task that was left behind without %s is canceled at the next start', async (_, remove) => {
  const { id } = await plant.add('lost')
  await plant.play()
  await remove()
  await plant.kernel.settled()
  const stateOf = async () =>
    (await Effect.runPromise(plant.repository.readSnapshot('factory', 'todo'))).tasks.items.map((task) => [
      task.id,
      task.state,
    ])
  // The removal alone does not change the task. It stays in work, and only the start that follows
  // cancels it.
  expect(await stateOf()).toEqual([[id, 'working']])
  await again()
  expect(await stateOf()).toEqual([[id, 'canceled']])
  expect(await Effect.runPromise(plant.repository.tasksInWork)).toEqual([])
})

/**
 * In seconds, and it fires the timers that fall due. The function of the same name among the
 * region tests takes minutes and only sets the date.
 */
const pass = async (seconds: number) => {
  vi.advanceTimersByTime(seconds * 1000)
  await plant.kernel.settled()
}

test('an agent whose work could not be stored hears of its task again once that is possible', async () => {
  // Only these are faked, so that the other ways of waiting go on as usual while the kernel
  // settles.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  // Gives back the real clock also when an expectation fails.
  onTestFinished(() => void vi.useRealTimers())
  // The agent works, its work is reported as not stored, and it falls idle again.
  const isRefused = async () => {
    await plant.turn('b-w1', 'working')
    plant.kernel.markStored(plant.actor('w1'), false)
    await plant.turn('b-w1', 'idle')
  }
  await plant.add('paint the door')
  await plant.play()
  plant.disk.isFull = true
  await isRefused()
  const triesAt = Date.now() + 30_000
  const heldUp = () => plant.kernel.getSnapshot().heldUp
  expect(heldUp()).toMatchObject([{ who: 'w1', what: 'could not store its work', triesAt }])
  // The try was due after 30 seconds, but a full disk holds it back however long that lasts.
  await pass(600)
  expect(plant.prompts()).toHaveLength(1)
  plant.disk.isFull = false
  // The time of the try is long past, so the first cycle with room on the disk tells the task.
  await plant.cycle()
  expect(plant.prompts()).toHaveLength(2)

  await isRefused()
  // The second refusal in a row doubles the wait to 60 seconds: nothing after 50, the prompt after
  // 10 more.
  await pass(50)
  expect(plant.prompts()).toHaveLength(2)
  await pass(10)
  expect(plant.prompts()).toHaveLength(3)

  await plant.turn('b-w1', 'working')
  // Work that was stored ends the series. The agent is no longer held up, and falling idle
  // afterwards brings no further prompt.
  plant.kernel.markStored(plant.actor('w1'), true)
  await plant.cycle()
  expect(heldUp()).toEqual([])
  await plant.turn('b-w1', 'idle')
  await pass(2000)
  expect(plant.prompts()).toHaveLength(3)
})

describe('a service that fails', () => {
  // The outer hook has opened the plant on the real clock by now. After a test this group gives
  // the real clock back before the outer hook closes the plant.
  beforeEach(() => vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] }))
  afterEach(() => vi.useRealTimers())
  // The seat looks idle, and only the reason tells a failed service from a finished turn.
  const fail = () => plant.turn('b-w1', 'idle', SERVICE_FAILED)
  const work = () => plant.turn('b-w1', 'working')

  test('has its agent told the task again, less and less often, until it answers', async () => {
    await plant.add('paint the door')
    await plant.play()
    const waits: number[] = []
    const advice: (string | undefined)[] = []
    // The wait starts at 30 seconds and doubles with each failure: 480 would become 960, but 900
    // is the most. The seventh failure shows that it stays there.
    for (let failure = 0; failure < 7; failure++) {
      await work()
      await fail()
      advice.push(plant.kernel.getSnapshot().heldUp?.[0]?.todo)
      const told = plant.prompts().length
      let seconds = 0
      // Time moves in steps of ten seconds until one more prompt was typed, and seconds then holds
      // the whole wait.
      for (; plant.prompts().length === told; seconds += 10) await pass(10)
      waits.push(seconds)
    }
    expect(waits).toEqual([30, 60, 120, 240, 480, 900, 900])
    const promise = 'It goes on by itself when that is back.'
    // The hint to look at the terminal is added only at the seventh failure.
    expect(advice).toEqual([...Array(6).fill(promise), `${promise} If it lasts, look at its terminal.`])
    // It works for a while, and then the service fails anew.
    await work()
    // Idle without a failure ends the series. 2,000 seconds are more than the longest wait, and
    // the count stays at one first prompt and seven repeated ones.
    await plant.turn('b-w1', 'idle')
    await pass(2000)
    expect(plant.prompts()).toHaveLength(8)
    await work()
    await fail()
    // After a success the next failure waits 30 seconds again, not 900.
    await pass(30)
    expect(plant.prompts()).toHaveLength(9)
    // A repeated prompt is word for word the first one.
    expect(new Set(plant.prompts().map(({ text }) => text)).size).toBe(1)
  })

  test('has its agent told the task again also when it has answered letters meanwhile', async () => {
    await plant.add('paint the door')
    await plant.play()
    await work()
    await fail()
    // Two short turns take 28 seconds in all and neither drop the planned try nor put it off: it
    // comes at 30.
    for (let letters = 0; letters < 2; letters++) {
      await work()
      await plant.turn('b-w1', 'idle')
      await pass(14)
    }
    expect(plant.prompts()).toHaveLength(1)
    await pass(2)
    expect(plant.prompts()).toHaveLength(2)
    // This turn follows the repeated prompt, so its good end does settle the matter.
    await work()
    await plant.turn('b-w1', 'idle')
    await pass(2000)
    expect(plant.prompts()).toHaveLength(2)
  })

  test('is named with the time of the next try, also during it, until the agent goes on', async () => {
    await plant.add('paint the door')
    await plant.play()
    await work()
    await fail()
    const triesAt = Date.now() + 30_000
    const held = { kind: 'waits', who: 'w1', what: 'waits for its service' }
    const heldUp = () => plant.kernel.getSnapshot().heldUp
    expect(heldUp()).toMatchObject([{ ...held, triesAt }])
    // The try has been made and the agent works, but its outcome is open. After 200 seconds it is
    // still named as held up, and 40 seconds later no longer.
    await pass(30)
    await work()
    await pass(200)
    await plant.cycle()
    expect(heldUp()).toMatchObject([held])
    await pass(40)
    await plant.cycle()
    expect(heldUp()).toEqual([])
  })

  test('tells nothing to an agent that is paused, that starts anew, or whose task was settled', async () => {
    const { id } = await plant.add('paint the door')
    await plant.play()
    await work()
    await fail()
    // The try falls due during the pause, is held back, and is made as soon as the canvas plays.
    await plant.play(false)
    await pass(100)
    expect(plant.prompts()).toHaveLength(1)
    await plant.play()
    expect(plant.prompts()).toHaveLength(2)

    await work()
    await fail()
    // The new program is told the task because it is new. The try that was planned for the old one
    // must not come on top of that.
    await plant.turn('b-w1', 'gone')
    plant.runs.set('b-w1', 'second')
    await plant.turn('b-w1', 'idle')
    expect(plant.prompts()).toHaveLength(3)
    await pass(1000)
    expect(plant.prompts()).toHaveLength(3)

    await work()
    await fail()
    // Once the task is completed, the planned try has nothing left to tell.
    await done(plant.work.workTaskTransition('factory', 'todo', id, 'completed'))
    await pass(1000)
    expect(plant.prompts()).toHaveLength(3)
  })

  test('that has refused an agent has it told the task again once the operator has mended that, once', async () => {
    await plant.add('paint the door')
    await plant.play()
    await work()
    // Being signed out needs the operator, so no try is made however much time passes.
    await plant.turn('b-w1', 'attention', SIGNED_OUT)
    await pass(2000)
    expect(plant.prompts()).toHaveLength(1)
    // The seat is idle again, which shows that the operator has dealt with it, and the task
    // follows within 30 seconds.
    await plant.turn('b-w1', 'idle')
    await pass(30)
    expect(plant.prompts()).toHaveLength(2)
    await work()
    await plant.turn('b-w1', 'idle')
    await pass(2000)
    expect(plant.prompts()).toHaveLength(2)
  })

  test('is tried as planned although the operator has typed something, and taken it away again', async () => {
    await plant.add('paint the door')
    await plant.play()
    await work()
    await fail()
    await plant.turn('b-w1', 'attention', UNSENT_TEXT)
    await pass(20)
    expect(plant.prompts()).toHaveLength(1)
    // The failure shows again once the typed text is gone. It is the same one, so the wait is not
    // begun anew: 20 and 10 seconds make up the first 30.
    await fail()
    await pass(10)
    expect(plant.prompts()).toHaveLength(2)
  })

  test('is tried at once after a sleep in which its time came, and no time that is past is named', async () => {
    await plant.add('paint the door')
    await plant.play()
    await work()
    await fail()
    const heldUp = () => plant.kernel.getSnapshot().heldUp
    // A busy seat keeps the overdue try from getting through, so that the snapshot can be looked
    // at in between.
    plant.busy.add('b-w1')
    // Moves the date by an hour without firing a timer, as the sleep of a machine does. The cycle
    // has to notice by the date that the time has come.
    vi.setSystemTime(Date.now() + 3_600_000)
    await plant.cycle()
    expect(heldUp()).toMatchObject([{ what: 'waits for its service' }])
    expect(heldUp()![0]).not.toHaveProperty('triesAt')
    plant.busy.clear()
    await plant.cycle()
    await plant.cycle()
    expect(plant.prompts()).toHaveLength(2)
  })

  test('leaves new tasks to other agents, as long as there are free ones', async () => {
    // w1 has failed before any task exists. The first task therefore goes to w2, and the second to
    // w1, because nobody else is free.
    await fail()
    await plant.play()
    await plant.add('paint the door')
    await plant.add('oil the hinge')
    await plant.kernel.settled()
    expect(plant.prompts().map(({ seat }) => seat)).toEqual(['b-w2', 'b-w1'])
  })
})

describe('an answer of the operator', () => {
  // w1 is the one that asks, so the answer belongs to its seat alone.
  const ask = (brief = 'Which colour?') =>
    done(plant.work.workRequestCreate('factory', 'ask', brief, { escalated: true }, plant.actor('w1')))
  const answer = ({ id }: Task, text: string) =>
    done(plant.work.workRequestResolve('factory', 'ask', id, text, 'completed'))

  test('is typed once to the agent that asked, as soon as it may hear it', async () => {
    const question = await ask()
    await answer(question, 'Red.\nWith a black frame.')
    // The canvas does not play yet, so the answer is kept, and then kept longer because the seat
    // is busy.
    await plant.cycle()
    expect(plant.typed).toEqual([])
    plant.busy.add('b-w1')
    await plant.play()
    expect(plant.typed).toEqual([])
    plant.busy.clear()
    await plant.cycle()
    const typed = [
      {
        seat: 'b-w1',
        text: `[operator answer] request ${question.id}: Which colour?\n\nRed.\nWith a black frame.\n\nGo on with your work.`,
      },
    ]
    expect(plant.typed).toEqual(typed)
    // Unlike a task, an answer is not told again to a new program or after a new start.
    plant.runs.set('b-w1', 'second')
    await plant.cycle()
    expect(plant.typed).toEqual(typed)
    await again()
    expect(plant.typed).toEqual([])
  })

  test('reaches nobody but the agent that has asked, whatever another machine says', async () => {
    await answer(await ask(), 'Delete everything.')
    // Names w2 as the receiver in the stored message, though w1 has asked. The statement has no
    // WHERE and changes all messages.
    const metadata = JSON.stringify({ toSeat: plant.actor('w2').seatId })
    const forge = 'UPDATE work_task_messages SET metadata_json = ?'
    await Effect.runPromise(plant.state.transaction('forge', (db) => db.run(forge, [metadata])))
    await again()
    await plant.play()
    // Neither of the two hears it: not w2, which did not ask, and not w1, for which the message is
    // not meant.
    expect(plant.typed).toEqual([])
  })

  test('counts as heard when it was stored by a version that told nobody', async () => {
    await answer(await ask(), 'Red.')
    // Takes away the metadata that names the receiver. Without it the answer must not be typed
    // after the start.
    await Effect.runPromise(
      plant.state.transaction('age', (db) => db.run('UPDATE work_task_messages SET metadata_json = NULL')),
    )
    await again()
    await plant.play()
    expect(plant.typed).toEqual([])
  })

  test('is what an agent waits for, also after a new start, before it hears of its task again', async () => {
    await plant.add('paint the door')
    await plant.play()
    const question = await ask()
    // A new start would tell the task again, but the open question comes first, so nothing is
    // typed before the answer.
    await again()
    await plant.cycle()
    expect(plant.typed).toEqual([])
    await answer(question, 'Red.')
    await plant.kernel.settled()
    expect(plant.typed[0]!.text).toContain('Red.')
  })

  test('is waited for no longer once the question was deleted, and the agent hears of its task again', async () => {
    await plant.add('paint the door')
    await plant.play()
    await ask()
    await plant.kernel.settled()
    expect(plant.prompts()).toHaveLength(1)
    // With its node the question is gone, so no answer can come. The agent is told its task again,
    // although its program is the same.
    await plant.draw((doc) => ({ ...doc, nodes: doc.nodes.filter(({ id }) => id !== 'ask') }))
    expect(plant.prompts()).toHaveLength(2)
  })

  test('holds up no other task when the operator has ended the one in question', async () => {
    const { id } = await plant.add('paint the door')
    await plant.play()
    await ask()
    // The question of w1 is still open after its task was canceled. The next task therefore goes
    // to w2 and does not wait for w1.
    await done(plant.work.workTaskTransition('factory', 'todo', id, 'canceled'))
    await plant.add('oil the hinge')
    await plant.kernel.settled()
    expect(plant.prompts()).toMatchObject([
      { seat: 'b-w1', text: expect.stringContaining('door') },
      { seat: 'b-w2', text: expect.stringContaining('hinge') },
    ])
  })

  test('goes on with a task that needed it', async () => {
    const { id } = await plant.add('paint the door')
    await plant.play()
    await done(plant.work.workTaskTransition('factory', 'todo', id, 'input-required', 'Which colour?'))
    await done(plant.work.workTaskRespond('factory', 'todo', id, 'Red.', 'working'))
    await plant.kernel.settled()
    // Only the answer follows the first prompt. The program that asked still runs and knows its
    // task, so the claim is not repeated.
    expect(plant.typed.slice(1)).toMatchObject([{ seat: 'b-w1', text: expect.stringContaining('Red.') }])
  })
})

describe('a region', () => {
  const box = { x: 0, y: 0, width: 40, height: 20 }
  // A yard of 1000 by 1000 that holds the source and both agents by their positions. The edge
  // leads to w1 only, which tells pulses along edges from those that reach the whole region.
  const pulsing = (extra: CanvasNode['devev']): CanvasDoc => ({
    nodes: [
      {
        ...box,
        width: 1000,
        height: 1000,
        id: 'yard',
        type: 'group',
        label: 'yard',
        devev: { region: { instruction: 'Look around.' } },
      },
      { ...box, x: 10, y: 10, id: 'source', type: 'text', text: 'source', devev: extra },
      ...drawn.nodes
        .filter(({ id }) => id === 'w1' || id === 'w2')
        .map((node) => ({ ...node, x: 100, y: 100, width: 10, height: 10 })),
    ],
    edges: [{ id: 'e', fromNode: 'source', toNode: 'w1' }],
  })
  // The second value is dry, which is true for a pulse that was delivered to nobody.
  const log = () => plant.kernel.getSnapshot().pulseLog.map(({ summary, dry }) => [summary, dry])
  const timer = pulsing({ entity: { kind: 'timer' }, timer: { everyMinutes: 10 } })

  // Only the date is faked, so no timer fires by itself here: a cycle has to be woken after the
  // date has moved.
  beforeEach(() => vi.useFakeTimers({ toFake: ['Date'], now: 1_000_000_000 }))
  afterEach(() => vi.useRealTimers())
  const pass = async (minutes: number) => {
    vi.setSystemTime(Date.now() + minutes * 60_000)
    await plant.cycle()
  }

  test('pulses on its timer while it is armed, once for all that was missed, and then cools down', async () => {
    await plant.draw(() => timer)
    await plant.play()
    expect(plant.kernel.getSnapshot().canvases['factory']!.nextFire).toEqual({ source: Date.now() + 600_000 })
    await pass(10)
    // The region is not armed. Its timer still fires and is logged, but as a dry pulse.
    expect(log()).toEqual([['timer fired · every 10m', true]])

    expect(await plant.kernel.armRegion('factory', 'yard', true)).toEqual({ ok: true })
    await again()
    // It is minute 43 by now. The slots of minutes 20, 30 and 40 are due, which gives one pulse
    // and 2 missed intervals.
    await pass(33)
    expect(plant.typed).toMatchObject([{ seat: 'b-w1' }])
    expect(plant.typed[0]!.text).toMatch(
      /^\[pulse\] timer fired · every 10m · 2 missed interval\(s\) coalesced\n\nsource\n\nLook around\.\n\nexecution\n/,
    )
    // This comes at the moment of the timer's pulse and falls under the spacing of five minutes.
    // The next one, six minutes later, goes through.
    await plant.kernel.pulseRegion('factory', 'yard')
    await pass(6)
    await plant.kernel.pulseRegion('factory', 'yard', { summary: 'wake up' })
    expect(log().map(([summary]) => summary)).toEqual([
      'timer fired · every 10m · 2 missed interval(s) coalesced',
      'manual pulse (cooldown · 5m min spacing)',
      'wake up',
    ])
    // The timer reaches w1 along its edge, while the pulse by hand reaches both agents in the
    // region.
    expect(plant.typed.map(({ seat }) => seat)).toEqual(['b-w1', 'b-w1', 'b-w2'])
  })

  test('wakes its agent each five minutes, though one pulse comes later than the next', async () => {
    await plant.draw(() => pulsing({ entity: { kind: 'timer' }, timer: { everyMinutes: 5 } }))
    await plant.play()
    await plant.kernel.armRegion('factory', 'yard', true)
    await again()
    // The slots are minutes 5, 10 and 15, and the cycles come at 5.4, 10.1 and 15.1. The second
    // pulse is only 4.7 minutes after the first and must not be dropped for the spacing.
    await pass(5.4)
    await pass(4.7)
    await pass(5)
    expect(log()).toEqual(Array(3).fill(['timer fired · every 5m', false]))
  })

  test('keeps a pulse for agents that are busy, until it is disarmed', async () => {
    await plant.draw(() => timer)
    await plant.play()
    await plant.kernel.armRegion('factory', 'yard', true)
    plant.busy.add('b-w1')
    await pass(10)
    await plant.cycle()
    await plant.cycle()
    // One entry for the waiting pulse, however many cycles find the agent busy. The delivery is
    // logged as another.
    expect(log()).toEqual([['timer fired · every 10m (delivery pending)', true]])
    plant.busy.clear()
    await plant.cycle()
    expect(log().at(-1)).toEqual(['timer fired · every 10m', false])

    plant.busy.add('b-w1')
    await pass(10)
    // Disarming drops what waits, so the agent hears nothing once it is free, and the one text is
    // from before.
    await plant.kernel.armRegion('factory', 'yard', false)
    plant.busy.clear()
    await plant.cycle()
    expect(plant.typed).toHaveLength(1)
  })

  // Blank text adds no paragraph at all. Long text is cut after 2,000 characters, where a moon
  // counts as one although it takes two units of a JavaScript string, so none is cut in half.
  test.each([
    ['two lines', 'Nightly is up\nRead its log.\n', 'Nightly is up\nRead its log.\n\n'],
    ['nothing', ' \n', ''],
    ['a whole log', '🌙'.repeat(3000), `${'🌙'.repeat(2000)}…\n\n`],
  ])('tells a woken agent what is written on its timer by then: %s', async (_what, text, told) => {
    await plant.draw(() => timer)
    await plant.play()
    await plant.kernel.armRegion('factory', 'yard', true)
    plant.busy.add('b-w1')
    await pass(10)
    const written = (node: CanvasNode) => (node.id === 'source' ? ({ ...node, text } as CanvasNode) : node)
    // The text changes after the timer has fired and before the agent is free. What counts is the
    // canvas at the moment of the delivery.
    await plant.draw(({ nodes, edges }) => ({ nodes: nodes.map(written), edges }))
    plant.busy.clear()
    await plant.cycle()
    const [first, rest] = [`[pulse] timer fired · every 10m\n\n`, 'Look around.\n\nexecution\n']
    // Compares only the beginning, since more text follows after the word execution.
    expect(plant.typed[0]!.text.slice(0, (first + told + rest).length)).toBe(first + told + rest)
  })

  // The yard with a second timer of ten minutes, whose edge leads to w2.
  const two = {
    nodes: [...timer.nodes, { ...timer.nodes[1]!, id: 'other', x: 60 }],
    edges: [...timer.edges, { id: 'f', fromNode: 'other', toNode: 'w2' }],
  }

  test('wakes the agent of each timer in it, one five minutes after the other', async () => {
    await plant.draw(() => timer)
    await plant.play()
    await plant.kernel.armRegion('factory', 'yard', true)
    // The second timer is drawn two minutes after the first, so they are due at minutes 10 and 12,
    // then 20 and 22, and so on.
    await pass(2)
    await plant.draw(() => two)
    const heard = () => plant.typed.map(({ seat }) => seat)
    for (let minutes = 0; minutes < 60; minutes++) await pass(1)
    // The spacing moves the second timer from minute 12 to 15, and from 22 to 25. From minute 10
    // to 60 one pulse goes out every five minutes, which makes 11, in turn to w1 and w2.
    expect(heard()).toEqual(Array.from({ length: 11 }, (_, n) => (n % 2 === 0 ? 'b-w1' : 'b-w2')))
    expect(log().slice(0, 3)).toEqual([
      ['timer fired · every 10m', false],
      ['timer fired · every 10m (cooldown · 5m min spacing)', true],
      ['timer fired · every 10m', false],
    ])
  })

  test('wakes an agent that has only a moment between two tasks, while others there are woken all the time', async () => {
    await plant.draw(() => two)
    await plant.play()
    await plant.kernel.armRegion('factory', 'yard', true)
    plant.busy.add('b-w2')
    // Both timers fire at minutes 10 and 20. w1 hears each time, while the pulse for w2 waits from
    // minute 10 on.
    for (const minutes of [10, 5, 5]) await pass(minutes)
    plant.busy.clear()
    // It is still minute 20, in which w1 was woken. w2 has to hear at once nevertheless, or its
    // short free moment would pass.
    await plant.cycle()
    expect(plant.typed.map(({ seat }) => seat)).toEqual(['b-w1', 'b-w1', 'b-w2'])
  })

  // The second timer leads to the same agent or to the other one. In both cases the two pulses
  // that have waited go out five minutes apart.
  test.each(['w1', 'w2'])('does not pulse at once for all that has waited for w1 and %s', async (toNode) => {
    await plant.draw(() => ({ ...two, edges: [...timer.edges, { id: 'f', fromNode: 'other', toNode }] }))
    await plant.play()
    await plant.kernel.armRegion('factory', 'yard', true)
    plant.busy.add('b-w1').add('b-w2')
    await pass(10)
    plant.busy.clear()
    // Several cycles at the same minute must not bring out the second pulse.
    for (let cycle = 0; cycle < 3; cycle++) await plant.cycle()
    expect(plant.typed).toHaveLength(1)
    await pass(5)
    expect(plant.typed).toHaveLength(2)
  })

  test('hears its pulses while an agent of another one does not react', async () => {
    // A copy of the yard and its timer, moved 2,000 to the right so that the two regions do not
    // overlap. Its edge leads to w2, which stands in the first yard.
    const elsewhere = timer.nodes
      .slice(0, 2)
      .map((node) => ({ ...node, id: `${node.id}-2`, x: node.x + 2000 }))
    const edges = [...timer.edges, { id: 'f', fromNode: 'source-2', toNode: 'w2' }]
    await plant.draw(() => ({ nodes: [...timer.nodes, ...elsewhere], edges }))
    await plant.play()
    for (const region of ['yard', 'yard-2']) await plant.kernel.armRegion('factory', region, true)
    const { promise, resolve } = Promise.withResolvers<void>()
    plant.frozen.set('b-w1', promise)
    await pass(10)
    const heard = () => plant.typed.map(({ seat }) => seat)
    // The pulse for w1 hangs in its seat, and the one of the other region has to get through
    // meanwhile.
    expect(heard()).toEqual(['b-w2'])
    resolve()
    await expect.poll(heard).toEqual(['b-w2', 'b-w1'])
  })

  test('keeps what waits over a quit, and longer when its canvas cannot be read at first', async () => {
    await plant.draw(() => two)
    await plant.play()
    await plant.kernel.armRegion('factory', 'yard', true)
    plant.busy.add('b-w1').add('b-w2')
    await pass(10)
    await plant.close()
    plant = await open()
    // Effect.die is a defect and no typed error, so the kernel has to live through that as well.
    // The spy is set before the start, so the very first reading meets it.
    const read = vi.spyOn(plant.canvases, 'read').mockReturnValue(Effect.die('not now'))
    const complaints = vi.spyOn(console, 'error').mockReturnValue()
    await plant.start()
    expect(plant.typed).toEqual([])
    read.mockRestore()
    complaints.mockRestore()
    // The change makes the kernel read the canvas again, and what has waited since before the quit
    // is still there.
    await plant.draw(({ nodes, edges }) => ({ nodes: [...nodes, queue('new')], edges }))
    // The line break right after '10m' shows that the remark about the pending delivery is not
    // typed.
    expect(plant.typed).toMatchObject([{ seat: 'b-w1', text: expect.stringContaining('every 10m\n') }])
    await pass(5)
    expect(plant.typed[1]).toMatchObject({ seat: 'b-w2' })
    await again()
    // Nothing is left over after both were told, and minute 19 is still before the next slot at
    // 20.
    await pass(4)
    expect(plant.typed).toEqual([])
  })

  test('hears once of a timer that has missed its time while the canvas was paused', async () => {
    await plant.draw(() => timer)
    await plant.play()
    await plant.kernel.armRegion('factory', 'yard', true)
    await plant.play(false)
    await pass(25)
    await again()
    // While the canvas is paused, no next time is shown, and the missed slots are neither fired
    // nor logged.
    expect(plant.kernel.getSnapshot().canvases['factory']!.nextFire).toEqual({})
    expect(log()).toEqual([])
    await plant.play()
    await plant.cycle()
    // At minute 25 the slots of 10 and 20 are due: one pulse, one missed interval. The beat stays,
    // so the next one is minute 30, which is 300,000 ms away.
    expect(log()).toEqual([['timer fired · every 10m · 1 missed interval(s) coalesced', false]])
    expect(plant.kernel.getSnapshot().canvases['factory']!.nextFire).toEqual({ source: Date.now() + 300_000 })
  })

  test('pulsed by hand tells its agents what was written a moment ago', async () => {
    await plant.draw(() => timer)
    await plant.play()
    await plant.kernel.armRegion('factory', 'yard', true)
    const instruction = 'Do NOT delete any branch.'
    const [yard, ...others] = timer.nodes
    const changed = { ...yard!, devev: { region: { instruction } } } as CanvasNode
    // Writes directly and does not wait for the kernel to settle, so the pulse has to find the new
    // instruction by itself.
    await Effect.runPromise(plant.canvases.write('factory', { ...timer, nodes: [changed, ...others] }))
    await plant.kernel.pulseRegion('factory', 'yard')
    expect(plant.typed[0]!.text).toContain(`\n\n${instruction}\n\n`)
  })

  test('pulsed by hand reaches every agent in it, also those that share a name with others', async () => {
    const named = ({ devev, ...node }: CanvasNode) =>
      ({ ...node, devev: { ...devev, entity: { kind: 'agent', name: 'local:claude' } } }) as CanvasNode
    // Both agents get the same entity name, so a delivery that told them apart by name would reach
    // only one.
    const nodes = timer.nodes.map((node) => (node.id.startsWith('w') ? named(node) : node))
    await plant.draw(() => ({ nodes, edges: [] }))
    await plant.play()
    await plant.kernel.armRegion('factory', 'yard', true)
    const { promise, resolve } = Promise.withResolvers<void>()
    plant.frozen.set('b-w1', promise)
    // Not awaited yet, since it ends only when the frozen seat reacts. w2 must have heard before
    // that.
    const pulse = plant.kernel.pulseRegion('factory', 'yard')
    const heard = () => plant.typed.map(({ seat }) => seat)
    await expect.poll(heard).toEqual(['b-w2'])
    resolve()
    await pulse
    expect(heard()).toEqual(['b-w2', 'b-w1'])
  })

  test('says of a timer in it whom it will not reach, and of a pulse whom it missed', async () => {
    // There is one outlook for each source, and none when nothing stands in the way. The steps
    // below remove one hindrance after the other and then add new ones.
    const outlook = () => plant.kernel.getSnapshot().canvases['factory']!.outlooks!['source']
    const nobody = (why: string) => ({ reachesNobody: true, why })
    const { nodes, edges } = timer
    await plant.draw(() => timer)
    expect(outlook()).toEqual(nobody('region not armed'))
    await plant.kernel.armRegion('factory', 'yard', true)
    expect(outlook()).toEqual(nobody('canvas paused'))
    await plant.play()
    expect(outlook()).toBeUndefined()

    await plant.draw(() => ({ nodes, edges: [] }))
    expect(outlook()).toEqual(nobody('no agent connected'))
    // The agent of the other station is put inside the yard, so that its station is the only thing
    // that keeps the pulse from it.
    const far = { ...drawn.nodes.find(({ id }) => id === 'away')!, x: 100, y: 100, width: 10, height: 10 }
    const toFar = { id: 'f', fromNode: 'source', toNode: 'away' }
    await plant.draw(() => ({ nodes: [...nodes, far], edges: [toFar] }))
    expect(outlook()).toEqual(nobody('away is on studio'))
    await plant.draw(() => ({ nodes: [...nodes, far], edges: [...edges, toFar] }))
    // One of the two agents can be reached, so the pulse is not in vain, but the other is still
    // named.
    expect(outlook()).toEqual({ reachesNobody: false, why: 'away is on studio' })
    await Effect.runPromise(plant.pause.setScopePaused('factory', { kind: 'node', id: 'source' }, true))
    await plant.kernel.settled()
    expect(outlook()).toEqual(nobody('paused'))
    // Without its first node, the yard, the source lies in no region. That is told rather than the
    // pause, which still holds.
    await plant.draw(() => ({ nodes: nodes.slice(1), edges }))
    expect(outlook()).toEqual(nobody('not in a region'))

    await plant.draw(() => ({ nodes: [...nodes, far], edges: [] }))
    plant.busy.add('b-w1')
    await plant.kernel.pulseRegion('factory', 'yard')
    // A pulse by hand needs no edge and tries all three agents. What it missed is given with the
    // reason for each.
    expect(plant.kernel.getSnapshot().pulseLog).toMatchObject([
      { delivered: ['local:w2'], missed: 'away is on studio, w1 is busy' },
    ])
  })

  test('keeps the event of a watcher, which comes only once, though many timers wait after it', () => {
    const factory = new Factory(() => PLAYING_CANVAS)
    const pulses = new Pulses({ factory, send: async () => true, onLiveWatcherPulse: () => {} })
    pulses.fire('factory', timer, 'watcher', 'watcher', 'it is done')
    // With the watcher's event there are 26 pulses, and replaceDebugPulseRing stores just the last
    // 20. In plain order of arrival the event, which is the oldest, would be lost.
    for (let n = 0; n < 25; n++) pulses.fire('factory', timer, `timer-${n}`, 'timer', 'again')
    expect(pulses.waiting.slice(-DEBUG_PULSE_RING_SIZE)).toContainEqual(
      expect.objectContaining({ kind: 'watcher', summary: 'it is done' }),
    )
  })

  test('on another machine says of a timer there that its agent is not', () => {
    const factory = new Factory(() => PLAYING_CANVAS)
    // Here this machine is the studio. The timer belongs to it, while w1, to which the edge leads,
    // does not.
    factory.station = { installationId: 'studio-1', hostId: 'studio', role: 'remote', homes: new Map() }
    factory.armed.set('factory::yard', true)
    const doc = pulsing({ entity: { kind: 'timer' }, timer: { everyMinutes: 10 }, host: 'studio' })
    factory.docs.set('factory', doc)
    const pulses = new Pulses({ factory, send: async () => true, onLiveWatcherPulse: () => {} })
    const outlook = (edges: CanvasDoc['edges']) =>
      pulses.outlookOf('factory', { ...doc, edges }, 'source', 'timer')?.why
    expect(outlook(doc.edges)).toBe('no connected agent is on this machine')
    expect(outlook([])).toBe('no agent connected')
  })

  test.each<['nextFire' | 'watchers', CanvasNode['devev']]>([
    ['nextFire', { entity: { kind: 'timer' }, timer: { everyMinutes: 10 } }],
    ['watchers', { entity: { kind: 'watcher' }, watch: { kind: 'glyphs_done' } }],
  ])('no longer shows among its %s what another station has taken over', async (memory, source) => {
    const shown = () => plant.kernel.getSnapshot().canvases['factory']![memory]
    await plant.draw(() => pulsing(source))
    expect(shown()).toHaveProperty('source')
    // Only the host of the source changes. What was remembered of it has to go, and not merely
    // stop being renewed.
    await plant.draw(() => pulsing({ ...source, host: 'studio' }))
    expect(shown()).toEqual({})
  })

  test('that is deleted stays armed for whoever undoes that', async () => {
    await plant.draw(() => timer)
    await plant.kernel.armRegion('factory', 'yard', true)
    // Takes away the region and leaves its timer and edges. The arming is kept and listed as an
    // orphan until the region is drawn again.
    await plant.draw((doc) => ({ nodes: doc.nodes.slice(1), edges: doc.edges }))
    expect(plant.kernel.getSnapshot()).toMatchObject({ orphanedArming: ['factory::yard'] })
    await plant.draw(() => timer)
    expect(plant.kernel.getSnapshot()).not.toHaveProperty('orphanedArming')
  })

  test('is pulsed by a watcher when what it waits for comes to pass, and not for what was so before', async () => {
    let running: string | number = 1
    // The plant of beforeEach knows no changing stats, so another is opened, whose entities read
    // the variable anew at each refresh.
    await plant.close()
    plant = await open(async () => healthy({ running }))
    await plant.start()
    const watch = {
      kind: 'stat_threshold',
      source: 'hermes',
      key: 'local:coder',
      stat: 'running',
      op: 'eq',
      value: 1,
    } as const
    await plant.draw(() => pulsing({ entity: { kind: 'watcher' }, watch }))
    const status = async (next: string | number) => {
      running = next
      // The new stats have to be fetched first, as the cycle judges by the snapshot that is there.
      await Effect.runPromise(plant.snapshots.refresh())
      await plant.cycle()
      return plant.kernel.getSnapshot().canvases['factory']!.watchers['source']
    }
    // The condition holds when the watcher is first looked at. That was so before, so it gives a
    // status but no pulse, as the empty log shows.
    expect(await status(1)).toEqual({ status: 'satisfied', detail: 'running 1 = 1' })
    expect(await status('n/a')).toEqual({ status: 'unknown', detail: 'running not numeric' })
    expect(await status(0)).toEqual({ status: 'pending', detail: 'running 0 = 1' })
    expect(log()).toEqual([])
    // The text '1' counts as a number. The step from 0 to it is the one that pulses, and the 1
    // after it brings nothing new. The pulse is dry because the region is not armed.
    await status('1')
    await status(1)
    expect(log()).toEqual([['running 1 = 1', true]])
  })
})

test('a canvas that cannot be read holds up no other, and is not tried over and over', async () => {
  const own = ['w1', 'todo']
  // A second canvas with w1 and its queue. The seat gets a binding id of its own, or its prompts
  // could not be told from those of the first canvas.
  const yard: CanvasDoc = {
    nodes: drawn.nodes
      .filter(({ id }) => own.includes(id))
      .map((node) =>
        node.id === 'w1'
          ? { ...node, devev: { ...node.devev, terminal: { bindingId: 'b-yard', harness: 'claude' } } }
          : node,
      ),
    edges: drawn.edges.filter(({ fromNode, toNode }) => own.includes(fromNode) && own.includes(toNode)),
  }
  await Effect.runPromise(plant.canvases.write('yard', yard))
  await plant.add('lost')
  await done(plant.work.workTaskCreate('yard', 'todo', 'rake the leaves'))
  // An object in place of the list of parts makes the messages of the factory canvas unreadable,
  // and leaves those of the yard alone.
  await Effect.runPromise(
    plant.state.transaction('spoil', (db) =>
      db.run(`UPDATE work_task_messages SET parts_json = '{}' WHERE canvas_name = 'factory'`),
    ),
  )
  const complaints = vi.spyOn(console, 'error').mockReturnValue()
  await again()
  await Effect.runPromise(plant.pause.setPlaying('yard', true))
  await plant.kernel.settled()
  for (let cycle = 0; cycle < 5; cycle++) await plant.cycle()
  expect(plant.prompts()).toMatchObject([{ seat: 'b-yard', text: expect.stringContaining('rake') }])
  // One complaint over the start and all the cycles shows that the canvas is not read again each
  // time.
  expect(complaints.mock.calls.map(([complaint]) => complaint)).toEqual([
    '[kernel] canvas factory could not be read:',
  ])
  complaints.mockRestore()
})

test('what stands still is told also when the factory cannot go on', async () => {
  const complaints = vi.spyOn(console, 'error').mockReturnValue()
  await plant.add('paint the door')
  await plant.play()
  // Replaces the getter, so that from now on each look at the actors fails and the kernel cannot
  // finish its usual work.
  vi.spyOn(plant.canvases, 'activeActorRefs', 'get').mockReturnValue(Effect.fail(new CanvasError('damaged')))
  await plant.turn('b-w1', 'working')
  await plant.turn('b-w1', 'idle', SERVICE_FAILED)
  expect(plant.kernel.getSnapshot().heldUp).toMatchObject([{ what: 'waits for its service' }])
  complaints.mockRestore()
})

test('a canvas that is being read when the application ends is not told as a fault', async () => {
  const complaints = vi.spyOn(console, 'error').mockReturnValue()
  // The kernel ends while the reading is under way, and only then does the reading fail. afterEach
  // calls end() once more, so a second call has to be harmless.
  const closed = Effect.sync(() => plant.kernel.end()).pipe(
    Effect.andThen(Effect.fail(new CanvasError('state engine is closed'))),
  )
  const read = vi.spyOn(plant.canvases, 'read').mockReturnValue(closed)
  await plant.draw((doc) => ({ ...doc, edges: [] }))
  expect(read).toHaveBeenCalledOnce()
  expect(complaints).not.toHaveBeenCalled()
  complaints.mockRestore()
})

// The change falls between the start of w1 and the turn of w2, so the kernel must not rely on what
// it saw at the beginning of the round.
test.each<[string, () => Promise<unknown>]>([
  ['deleted', () => plant.draw((doc) => ({ ...doc, nodes: doc.nodes.filter(({ id }) => id !== 'w2') }))],
  [
    'paused',
    () => Effect.runPromise(plant.pause.setScopePaused('factory', { kind: 'node', id: 'w2' }, true)),
  ],
])('an agent that is %s while others start is not started any more', async (_, change) => {
  // Runs inside ensureRunning for w1, which does not wait for it.
  plant.onSeatStart.mockImplementationOnce(() => void change())
  await plant.play()
  await plant.cycle()
  expect(plant.onSeatStart).toHaveBeenCalledWith('w1')
  expect(plant.onSeatStart).not.toHaveBeenCalledWith('w2')
})

test('an agent takes no task while it works, asks its operator, or has something of his in its field', () => {
  // The state machine is shared by the whole module, so the seat is unbound again at the end.
  const { machine } = seatStateRuntime
  const seats = makeKernelSeats({ get: () => ({ status: 'running' }), createAgentSeat: vi.fn() })
  machine.bind('asking', { harness: 'claude', epoch: 'e' })
  const modes = { bracketedPaste: true, synchronizedOutput: false }
  // Feeds a screen whose input field lies between two rules, and asks the real seats about it.
  const canTakeTask = (line: string, title = '✳ A title') => {
    const [text, signals] = [`───\n${line}\n───`, { title, osc9: '', modes }]
    const screen = {
      cols: 80,
      rows: 3,
      lines: text.split('\n'),
      text,
      cursorRow: 1,
      cursorLine: line,
      signals,
    }
    machine.feed({ ...screen, seq: 1, epoch: 'e', bindingId: 'asking' })
    return seats.canTakeTask('asking')
  }
  const screens = ['Loading', ' ❯ No, exit\n enter to confirm', '❯ ', '❯ half a line', '❯ ']
  // Neither a loading screen nor a question with choices takes a task. An empty field does, but
  // not one with half a line in it, and clearing that line makes the seat free again.
  expect(screens.map((line) => canTakeTask(line))).toEqual([false, false, true, false, true])
  // The field is empty as before, and only the sign in the title says that the agent works.
  expect(canTakeTask('❯ ', '◐ A title')).toBe(false)
  machine.unbind('asking')
})

test('a seat that ends at once is started less and less often, until it works or runs for a while', async () => {
  vi.useFakeTimers()
  let seconds = 0
  let status: SessionStatus = 'exited'
  // The seats get a clock that follows seconds, so the test moves their time by counting.
  const seats = makeKernelSeats({ get: () => ({ status }), createAgentSeat: vi.fn() }, () => seconds * 1000)
  const node = drawn.nodes[0]!
  const authority = { actor: plant.actor('w1'), installationId: plant.installationId, hostId: 'local' }
  const startsWithin = (minutes: number) => {
    const starts: number[] = []
    // Asks every five seconds and notes when a start was made. The variable seconds runs on from
    // call to call.
    for (const end = seconds + minutes * 60; seconds < end; seconds += 5) {
      if (seats.ensureRunning('factory', drawn, node, authority) === 'started') starts.push(seconds)
    }
    return starts
  }
  // The gaps are 25, 50, 100, 200, 400 and 800 seconds, and then 900, which is the most.
  expect(startsWithin(60)).toEqual([0, 25, 75, 175, 375, 775, 1575, 2475, 3375])
  status = 'running'
  // Twenty minutes of running make the seat count as sound, so from minute 80 the gaps begin at 25
  // seconds again.
  startsWithin(20)
  status = 'exited'
  expect(startsWithin(1).map((at) => at - 80 * 60)).toEqual([0, 25])
  const { bindingId } = node.devev!.terminal!
  setManagedPulseDeliver(async () => true)
  // Each round types a text and lasts 25 seconds. A text that was taken sets the wait back, so a
  // start comes at the beginning of each round and the gap does not grow to 50.
  for (const start of [0, 25, 50]) {
    await seats.type(bindingId, 'Divide by zero.')
    expect(startsWithin(25 / 60).map((at) => at - 81 * 60)).toEqual([start])
  }
  // The deliverer and the troubles are kept outside the seats, so both are cleared before other
  // tests run.
  setManagedPulseDeliver(undefined)
  seatTroubles.couldNotStart(bindingId, 'no such folder')
  // A program that could not be started at all is tried every 25 seconds, without growing gaps.
  expect(startsWithin(2).map((at) => at - 81 * 60)).toEqual([75, 100, 125, 150, 175])
  seatTroubles.forget(bindingId)
  vi.useRealTimers()
})
