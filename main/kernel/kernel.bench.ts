/*
 * Measures the CPU time of one kernel cycle over a large factory that plays, with a real database
 * in a temporary folder. The canvases, tasks and services are set up first, then the kernel is
 * started and settles, and only after that are 30 woken cycles timed one by one. Seats and remote
 * stations are plain objects with fixed answers, so that the load is the same in each round. The
 * median is returned together with the budget.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Effect, Layer, ManagedRuntime } from 'effect'
import { agent, canvas, edge, queue } from '../../shared/canvas/fixtures.ts'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import { type Benchmark, median } from '../../test/benchmark.ts'
import { isManagedSeatRuntimeLocal } from '../harness/managed-spawn.ts'
import { StateEngine } from '../state/state-engine.ts'
import { openFactory } from '../work/factory.fixture.ts'
import { Kernel } from './kernel.ts'
import { KernelStateRepository, KernelStateRepositoryLive } from './kernel-state.ts'
import { PausePlane, PausePlaneLive } from './pause-plane.ts'
import { SchedulerRepository, SchedulerRepositoryLive } from './timer-storage.ts'
import { SnapshotsLive, SnapshotsService } from './snapshots-service.ts'

const CANVASES = 20
const AGENTS = 50
const TASKS = 50
/**
 * In milliseconds of CPU time. It is returned as the yardstick for the median.
 */
const BUDGET_MS = 20

/** A playing factory in which all agents have work, and more waits. */
async function measureCycle() {
  const home = mkdtempSync(join(tmpdir(), 'orlend-bench-'))
  const factory = await openFactory(home)
  const runtime = ManagedRuntime.make(
    Layer.mergeAll(PausePlaneLive, KernelStateRepositoryLive, SchedulerRepositoryLive, SnapshotsLive).pipe(
      Layer.provide(Layer.succeed(StateEngine)(factory.state)),
    ),
  )
  const run = runtime.runPromise.bind(runtime)
  const pause = await run(PausePlane)
  for (let n = 0; n < CANVASES; n++) {
    const name = `plant-${n}`
    await run(factory.canvases.write(name, plant(n)))
    await run(pause.setPlaying(name, true))
    for (let task = 0; task < TASKS; task++) {
      await run(factory.work.workTaskCreate(name, 'q', `task ${task} of ${name}`))
    }
  }
  // The kernel puts its own listener here through onWake; until then a call does nothing.
  let wake = () => {}
  const kernel = new Kernel({
    ...factory,
    pause,
    snapshots: await run(SnapshotsService),
    kernelState: await run(KernelStateRepository),
    scheduler: await run(SchedulerRepository),
    remotes: {
      isLive: () => false,
      isUnusable: () => false,
      plays: () => false,
      undecided: () => new Map(),
      onActivated: () => {},
    },
    seats: {
      // All seats run already, so no round spends time on starts.
      ensureRunning: () => 'running',
      isLocal: isManagedSeatRuntimeLocal,
      canTakeTask: () => true,
      runOf: () => 'run',
      reasonOf: () => undefined,
      onSeat: () => {},
      stateOf: () => 'idle',
      troubleOf: () => undefined,
      onState: () => {},
      // Nobody takes a prompt: every task stays open or undelivered, which is the most that a cycle can find.
      type: async () => false,
      onWake: (listener) => void (wake = listener),
    },
    work: {
      ...factory.work,
      // A refused claim leaves the tasks open, so the last round meets the same 1,000 tasks as the
      // first.
      workTaskClaim: () => Effect.succeed({ ok: false, code: 'claim_contention', message: '' }),
    },
  })
  // What is done only at the start is over before the first measurement.
  await kernel.start()
  await kernel.settled()
  const times: number[] = []
  for (let round = 0; round < 30; round++) {
    // CPU time rather than elapsed time, so waiting does not count. The values are microseconds:
    // 12,000 of user and 3,000 of system time give 15 ms.
    const before = process.cpuUsage()
    wake()
    await kernel.settled()
    const { user, system } = process.cpuUsage(before)
    times.push((user + system) / 1000)
  }
  // The services of the runtime use the database of the factory, so they go first, and the folder
  // goes last.
  await runtime.dispose()
  await factory.close()
  rmSync(home, { recursive: true })
  return { ours: median(times), yardstick: BUDGET_MS, unit: 'ms' }
}

const plant = (n: number): CanvasDoc => {
  // Node ids repeat from canvas to canvas, but a binding id holds the number of its canvas: a0 is
  // 3-a0 on one and 4-a0 on another.
  const agents = Array.from({ length: AGENTS }, (_, index) => `a${index}`)
  return canvas(
    [
      queue('q'),
      ...agents.map((id) => agent(id, { terminal: { bindingId: `${n}-${id}`, harness: 'claude' } })),
    ],
    agents.map((id) => edge('q', id)),
  )
}

export default [
  {
    name: `kernel cycle over ${CANVASES * AGENTS} agents and ${CANVASES * TASKS} tasks`,
    limit: 1,
    measure: measureCycle,
  },
] satisfies readonly Benchmark[]
