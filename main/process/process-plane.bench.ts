/*
 * Measures how long the process plane keeps the main thread busy, once beside a crowd of sleeping
 * processes and once with many terminals printing. Each benchmark makes a plane of its own,
 * collects samples and drains the plane at the end. Single operations are held against a budget
 * that follows the cost of a bare start, taken in the same rounds; the event loop is held against
 * the fixed one.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer, connect } from 'node:net'
import type { Socket } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { median } from '../../test/benchmark.ts'
import type { Benchmark } from '../../test/benchmark.ts'
import { createAppProcessPlane } from './app-process-plane.ts'
import { makeProcessIdentityMap } from './identity-map.ts'
import type { AppProcessPlane } from './leases.ts'
import { processTable } from './process-table.ts'
import { readUnixPeerPid } from './unix-peer.ts'

const CROWD = 500
const BLOCKING_BUDGET_MS = 20
/**
 * An odd number, so that one sample stands in the middle.
 */
const ROUNDS = 31
const TERMINALS = 50
const PRINTING_MS = 3000
const JOURNAL_ENTRIES = 16

const caller = { source: 'bench', purpose: 'bench' }
const sleeper = { ...caller, command: '/bin/sleep', args: ['60'] }
const shell = { ...sleeper, cwd: '/', cols: 120, rows: 32 }

/**
 * The budget is meant for a machine that is otherwise idle. While others keep it busy, everything takes longer,
 * and the budget grows with what the bare platform needs for the like at that moment.
 */
function budget(barePlatformMs: number): number {
  // Bare starts of 4 ms leave the budget at 20, since twice that is less; 15 ms raise it to 30.
  return Math.max(BLOCKING_BUDGET_MS, 2 * barePlatformMs)
}

/** What each operation keeps the main process from doing anything else, in milliseconds. */
const operations: Record<string, (plane: AppProcessPlane, socket: Socket) => () => unknown> = {
  'start a child': (plane) => () => plane.spawnChild(sleeper),
  'start a group': (plane) => () => plane.spawnGroup(sleeper),
  'start a terminal': (plane) => () => plane.spawnTerminal(shell),
  'end a child': (plane) => {
    // Started while preparing, so that only the ending is timed.
    const lease = plane.spawnChild(sleeper)
    return () => plane.forceTerminate(lease, 'bench')
  },
  'end a group': (plane) => {
    const lease = plane.spawnGroup(sleeper)
    return () => plane.forceTerminate(lease, 'bench')
  },
  'ask who is at the other end of a socket': (_, socket) => () => readUnixPeerPid(socket),
  'find the terminal of a process': () => {
    const map = makeProcessIdentityMap()
    // Bound to the parent but asked for this process, so that looking up the id alone would not
    // do.
    map.bind(process.ppid, { agentKey: 'bench' })
    return () => map.resolveInTree(process.pid)
  },
}

const blocking: readonly Benchmark[] = Object.entries(operations).map(([name, prepare]) => ({
  name: `with ${CROWD} processes running, ${name}`,
  limit: 1,
  measure: async () => {
    const plane = createAppProcessPlane()
    // One shell starts the whole crowd, so a single lease covers it. Without the wait the shell
    // would end and leave the crowd without its leader.
    plane.spawnGroup({
      ...caller,
      command: '/bin/sh',
      args: ['-c', `i=0; while [ $i -lt ${CROWD} ]; do sleep 60 & i=$((i+1)); done; wait`],
    })
    await untilAllRun()
    const { socket, close } = await connectedSocket()
    const times: number[] = []
    const bareStarts: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      const run = prepare(plane, socket)
      // Gives what was just prepared a moment, so that its start does not fall into the measured
      // time.
      await sleep(5)
      const start = performance.now()
      const pending = run()
      // Read before the promise is awaited: only the part that runs until the call returns blocks
      // the thread.
      times.push(performance.now() - start)
      if (pending instanceof Promise) await pending
      bareStarts.push(await timeBareStart())
    }
    close()
    // Ends the crowd and also the processes that the rounds have started and left running.
    await plane.drainOnQuit()
    return { ours: median(times), yardstick: budget(median(bareStarts)), unit: 'ms' }
  },
}))

/** While the crowd is still being started, every start on the machine takes its turn. */
async function untilAllRun(): Promise<void> {
  let before = 0
  for (;;) {
    const { length } = (await processTable.snapshot())!
    // Both conditions are needed: the number may be reached while more are still being started,
    // and two equal counts may come before the starting has begun.
    if (length >= CROWD && length === before) return
    before = length
    await sleep(300)
  }
}

/** In processor time of the main thread, so that other work on the machine does not count. */
const responsive: Benchmark = {
  name: `with ${TERMINALS} terminals printing at full speed, 95 of 100 rounds of the event loop`,
  limit: 1,
  measure: async () => {
    const plane = createAppProcessPlane()
    const journals = Array.from({ length: TERMINALS }, (): string[] => [])
    for (const [index, journal] of journals.entries()) {
      const line = `terminal ${index} \u001B[32m${'lorem ipsum '.repeat(6)}\u001B[0m`
      const { io } = plane.spawnTerminal({ ...shell, command: 'yes', args: [line] })
      io.onData((data) => {
        // push returns the new length, so the seventeenth entry drives out the oldest and 16
        // remain.
        if (journal.push(data) > JOURNAL_ENTRIES) journal.shift()
      })
    }
    const rounds: number[] = []
    const end = performance.now() + PRINTING_MS
    while (performance.now() < end) {
      const start = process.threadCpuUsage()
      // Lets the event loop run, so that the terminals' data is handled between the two readings.
      // The waiting itself uses hardly any processor time.
      await sleep(1)
      const { user, system } = process.threadCpuUsage(start)
      // The usage comes in microseconds, the budget is in milliseconds.
      rounds.push((user + system) / 1000)
    }
    const { clean } = await plane.drainOnQuit()
    // Terminals that printed too little would make the rounds look quicker than they are under
    // full load.
    if (!clean || journals.some((journal) => journal.length < JOURNAL_ENTRIES)) {
      throw new Error('not all terminals ran')
    }
    // Of 100 rounds this takes index 95 in ascending order, so 95 were as quick or quicker.
    const slow = rounds.toSorted((a, b) => a - b)[Math.floor(rounds.length * 0.95)]!
    return { ours: slow, yardstick: BLOCKING_BUDGET_MS, unit: 'ms' }
  },
}

async function timeBareStart(): Promise<number> {
  await sleep(5)
  const start = performance.now()
  const child = spawn('/bin/true', { detached: true })
  // Taken before the child's end is awaited: the yardstick is the spawn call alone, like the times
  // it is compared with.
  const duration = performance.now() - start
  await once(child, 'close')
  return duration
}

async function connectedSocket(): Promise<{ socket: Socket; close: () => void }> {
  // The process id keeps two runs at the same time from using one path.
  const path = `/tmp/orlend-bench-${process.pid}.sock`
  const server = createServer()
  // Listens before the client connects, so that the connection cannot be missed. What is handed
  // out is the server's end.
  const accepted = new Promise<Socket>((resolve) => server.once('connection', resolve))
  await new Promise<void>((resolve) => server.listen(path, resolve))
  const client = connect(path)
  const socket = await accepted
  const close = () => {
    client.destroy()
    socket.destroy()
    server.close()
  }
  return { socket, close }
}

export default [...blocking, responsive]
