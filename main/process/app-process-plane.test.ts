/*
 * Runs the process plane against real shells, sleeps and terminals, to see what a drain ends, what
 * it spares and when a signal is refused. Many of the scripts carry a marker, mostly as the
 * seconds of a sleep, so that runningWith can count what is still alive and the count can be held
 * against the plane's receipt. Where a refusal is the subject, the process table is wrapped and
 * its rows are changed after the start. Planes made by makePlane are collected and drained after
 * each test.
 */
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { createAppProcessPlane } from './app-process-plane.ts'
import type { AppProcessPlane } from './leases.ts'
import { ProcessFamily } from './process-family.ts'
import { processTable } from './process-table.ts'
import type { ProcessRow } from './process-row.ts'
import { makeMarker, runningWith, until } from './testing/running.ts'

const planes: AppProcessPlane[] = []
const caller = { source: 'test', purpose: 'test' }

function makePlane(options: Parameters<typeof createAppProcessPlane>[0] = {}) {
  // A drain returns as soon as all are gone, so the long SIGKILL grace costs time only on a slow
  // machine. The short SIGTERM grace is waited out in full whenever a child is deaf to it. Options
  // given by a test come last and win.
  const plane = createAppProcessPlane({ termGraceMs: 300, killGraceMs: 20_000, ...options })
  planes.push(plane)
  return plane
}

function sh(script: string) {
  return { ...caller, command: '/bin/sh', args: ['-c', script] }
}

afterEach(async () => {
  // Taking the planes out of the list keeps a later test from draining them again.
  for (const plane of planes.splice(0)) await plane.drainOnQuit()
})

describe('drain', () => {
  // A signal that a shell ignores stays ignored in what it forks and executes, so the sleep is as
  // deaf as its shell.
  const deaf = (seconds: string) => `sh -c 'trap "" TERM HUP; sleep ${seconds} & wait; wait'`
  const children: Record<string, (seconds: string) => string> = {
    'does as asked': (seconds) => `exec sleep ${seconds}`,
    'ignores SIGTERM': (seconds) => `trap "" TERM; sleep ${seconds} & wait; wait`,
    'waits for a deaf child': (seconds) => `${deaf(seconds)}; true`,
    'forks and ends, its pipes held open': (seconds) => `${deaf(seconds)} & sleep 0.2`,
    'forks twice and ends, its pipes closed': (seconds) =>
      `(${deaf(seconds)} </dev/null >/dev/null 2>&1 &); sleep 0.2`,
    'keeps forking': (seconds) => `trap "" HUP; (while :; do sleep 0.0${seconds}; done >/dev/null 2>&1 &)`,
  }

  // Three ways to start times six scripts make 18 tests.
  describe.each(['spawnChild', 'spawnGroup', 'spawnTerminal'] as const)('%s', (operation) => {
    it.each(Object.entries(children))('leaves nothing of a child that %s', async (_, script) => {
      const plane = makePlane()
      const marker = makeMarker()
      // One spec serves all three operations: only the terminal has a use for cols and rows.
      plane[operation]({ ...sh(script(marker)), cwd: '/', cols: 80, rows: 24 })
      await until(() => runningWith(marker).length > 0)
      // The marker shows with the first process already. The pause lets the script get on with its
      // forking before the drain begins.
      await new Promise((resolve) => setTimeout(resolve, 100))

      expect(await plane.drainOnQuit()).toEqual({ clean: true, stragglers: [] })
      // The last sleep of a loop that was ended may still have its 30 ms to run.
      await until(() => runningWith(marker).length === 0)
    })
  })

  it('ends the background jobs of a shell that is gone', async () => {
    const plane = makePlane()
    const marker = makeMarker()
    const shell = plane.spawnTerminal({
      ...caller,
      command: '/bin/bash',
      args: ['--norc', '-i'],
      cwd: '/',
      cols: 80,
      rows: 24,
    })
    // An interactive bash gives a background job a process group of its own, and nohup lets it
    // outlive the hang-up. The job stays in the session of the terminal, by which the plane looks
    // for it.
    shell.io.write(`nohup sleep ${marker} >/dev/null 2>&1 &\n`)
    await until(() => runningWith(marker).length > 0)
    plane.forceTerminate(shell, 'closed by the user')
    await shell.io.exited
    expect(runningWith(marker)).toHaveLength(1)

    expect(await plane.drainOnQuit()).toMatchObject({ clean: true })
    expect(runningWith(marker)).toEqual([])
  })

  it('ends the jobs of a terminal also while the main process is busy', async () => {
    const plane = makePlane()
    const marker = makeMarker()
    const job = `trap "" HUP TERM; while :; do echo ${marker}; sleep 0.01; done`
    plane.spawnTerminal({ ...sh(`sh -c '${job}' & wait`), cwd: '/', cols: 80, rows: 24 })
    await until(() => runningWith(marker).length > 1)
    // Each tick blocks the event loop for 400 ms, longer than the SIGTERM grace of 300 ms, so ends
    // are heard late and a whole phase can pass within one tick.
    const busy = setInterval(() => {
      const end = performance.now() + 400
      while (performance.now() < end);
    }, 1)
    await plane.drainOnQuit()
    clearInterval(busy)
    expect(runningWith(marker)).toEqual([])
  })

  it('catches up with a job that lives on in ever new processes', async () => {
    // After a second without a look they could be strangers, and a busy machine may be so late.
    const { look } = ProcessFamily.prototype
    // Passes each call on to the real method of the same family with 0 as third argument, where
    // the plane gives the rows alone.
    const looks = vi.spyOn(ProcessFamily.prototype, 'look').mockImplementation(function (
      this: ProcessFamily,
      rows,
    ) {
      return look.call(this, rows, 0)
    })
    onTestFinished(() => looks.mockRestore())
    const plane = makePlane()
    const marker = makeMarker()
    // Each shell sleeps 30 ms, starts its successor in the background and ends. $0 is the script
    // itself, $1 counts down from 300 to 0, and $2 is the marker. Left alone, the chain would go
    // on for about 9 seconds.
    const next = 'sleep 0.03; [ $1 = 0 ] || sh -c "$0" "$0" $(($1 - 1)) $2 &'
    const lease = plane.spawnGroup({ ...sh(next), args: ['-c', next, next, '300', marker] })
    // The leader ends after the first step, so whatever the drain finds from here on has no leader
    // any more.
    await lease.io.exited
    await new Promise((resolve) => setTimeout(resolve, 200))
    expect(await plane.drainOnQuit()).toEqual({ clean: true, stragglers: [] })
    expect(runningWith(marker)).toEqual([])
  })

  it('spares who left the group, and does not wait for it to let go of the pipes', async () => {
    const plane = makePlane({ killGraceMs: 200 })
    const marker = makeMarker()
    // Macs have no program for it.
    const leave = `import os; os.setsid(); os.execlp("sh", "sh", "-c", "echo left; exec sleep ${marker}")`
    // The read keeps the leader alive until its stdin ends, which gives the Python process time to
    // move to a session of its own.
    const { io } = plane.spawnGroup(sh(`python3 -c '${leave}' & read x`))
    // The word is printed after setsid, so once data arrives the process has left the group.
    await new Promise((resolve) => io.stdout.once('data', resolve))
    io.stdin.end()
    await io.exited
    // Must come back clean although the one that left still holds the pipes: in the SIGKILL phase
    // the plane destroys its own ends of them, and the child can close.
    const receipt = await plane.drainOnQuit()
    const survivors = runningWith(marker)
    // Ended before the expectations, so that a failing one leaves no sleep behind.
    survivors.forEach((pid) => process.kill(pid, 'SIGKILL'))

    expect(survivors).toHaveLength(1)
    expect(receipt.clean).toBe(true)
    await io.closed
  })

  it('names whom it could not end', async () => {
    let blind = false
    const plane = makePlane({
      termGraceMs: 20,
      killGraceMs: 20,
      table: { ...processTable, row: (pid) => (blind ? undefined : processTable.row(pid)) },
    })
    const { io } = plane.spawnChild({ ...sh('read line'), source: 'hosts.deploy', purpose: 'copy' })
    blind = true
    const drain = plane.drainOnQuit()
    // The very same promise: a call during a drain joins it and starts no second one.
    expect(plane.drainOnQuit()).toBe(drain)
    expect(await drain).toMatchObject({
      clean: false,
      stragglers: [
        {
          source: 'hosts.deploy',
          purpose: 'copy',
          mode: 'child',
          state: 'refused',
          pid: io.pidForDiagnostics,
          term: { decision: { ok: false, reason: 'child-epoch-mismatch' } },
          kill: { decision: { ok: false, reason: 'child-epoch-mismatch' } },
        },
      ],
    })
    // No signal has reached the shell, so the end of its input is what lets it finish.
    io.stdin.end()
    await io.closed
  })

  it('refuses new children from its start on, and spares daemons', async () => {
    const plane = makePlane()
    const marker = makeMarker()
    await plane.spawnOutlivingDaemon({ command: 'sleep', args: [marker] }).readiness
    expect(await plane.drainOnQuit()).toEqual({ clean: true, stragglers: [] })
    // The daemon has no record in the plane, so the drain was clean with it still running.
    const daemons = runningWith(marker)
    daemons.forEach((pid) => process.kill(pid, 'SIGKILL'))
    expect(daemons).toHaveLength(1)
    expect(() => plane.spawnChild(sh('true'))).toThrow('app process plane is shutting down')
  })
})

describe('signals', () => {
  // The same pid with another start key is what the table shows once an id has passed to a new
  // process.
  const reused = (row: ProcessRow) => ({ ...row, startKey: 'another life' })
  const moved = (row: ProcessRow) => ({ ...row, processGroupId: row.processGroupId + 1 })

  it.each([
    ['spawnChild', reused, 'child-epoch-mismatch'],
    ['spawnGroup', reused, 'group-epoch-mismatch'],
    ['spawnGroup', moved, 'group-epoch-mismatch'],
  ] as const)(
    'of %s spare a process that is no longer the one it started',
    async (operation, change, reason) => {
      let changed = false
      const row = (pid: number) => {
        const real = processTable.row(pid)
        return real && changed ? change(real) : real
      }
      const plane = makePlane({ table: { ...processTable, row } })
      const lease = plane[operation](sh('read line; exit 7'))
      // Switched only after the start, so that the process is admitted with its real row and the
      // signal then meets a different one.
      changed = true
      const refusal = { attempted: false, decision: { ok: false, reason }, via: 'none' }
      expect(plane.forceTerminate(lease, 'stop')).toMatchObject(refusal)
      lease.io.stdin.end()
      // Code 7 without a signal proves that the script came to its own end.
      expect(await lease.io.exited).toEqual({ code: 7, signal: null })
    },
  )

  it('go out once, and never after the exit', async () => {
    const plane = makePlane()
    const marker = makeMarker()
    // The shell turns into cat, which ends with its input, while the sleep goes on holding stdout.
    // That opens the gap between exit and close which is tested below.
    const lease = plane.spawnChild(sh(`trap "" TERM; echo up; sleep ${marker} & exec cat`))
    await new Promise((resolve) => lease.io.stdout.once('data', resolve))
    const first = plane.terminate(lease, 'first')
    expect(first).toMatchObject({ attempted: true, reason: 'first', via: 'child.kill' })
    expect(plane.terminate(lease, 'second')).toBe(first)

    lease.io.stdin.end()
    await lease.io.exited
    expect(plane.forceTerminate(lease, 'late').decision).toEqual({
      ok: false,
      reason: 'process-already-exited',
    })
    // It has kept the pipes open.
    for (const pid of runningWith(marker)) process.kill(pid, 'SIGKILL')
    lease.io.stdout.resume()
    await lease.io.closed
    // After the close a lease still gets the stored receipt of a signal that was asked for before.
    expect(plane.terminate(lease, 'later')).toBe(first)
    expect(makePlane().terminate(lease, 'of another plane').decision).toEqual({
      ok: false,
      reason: 'lease-not-registered',
    })
  })

  it('reach the leader alone when that was asked for, and the whole group in the end', async () => {
    const plane = makePlane()
    const marker = makeMarker()
    // The trapped SIGTERM breaks off the first wait; the second keeps the shell alive.
    const script = `trap "echo asked" TERM; sleep ${marker} & echo up; wait; wait`
    const lease = plane.spawnGroup({ ...sh(script), gracefulSignalScope: 'leader' })
    const heard = () =>
      new Promise((resolve) => lease.io.stdout.once('data', (data) => resolve(String(data))))
    expect(await heard()).toBe('up\n')
    expect(plane.terminate(lease, 'stop').via).toBe('child.kill')
    expect(await heard()).toBe('asked\n')
    // These are the shell, whose command line holds the marker, and the sleep. A SIGTERM to the
    // whole group would have ended the sleep.
    expect(runningWith(marker)).toHaveLength(2)
    expect(plane.forceTerminate(lease, 'stop').via).toBe('process.kill-group')
    expect(await lease.io.closed).toEqual({ code: null, signal: 'SIGKILL' })
    await until(() => runningWith(marker).length === 0)
  })
})

describe('children', () => {
  it('tell of a missing executable as an error and a close without an exit', async () => {
    const plane = makePlane()
    const { io } = plane.spawnGroup({ ...caller, command: '/no/such/tool' })
    const heard: string[] = []
    io.onExit(() => heard.push('exit'))
    io.onError((error) => heard.push(error.message))
    io.onClose(() => heard.push('close'))
    await io.closed
    // Whoever listens too late is told of the close at once, but of no exit, since there was none.
    io.onClose(() => heard.push('late close'))
    io.onExit(() => heard.push('late exit'))
    expect(heard).toEqual(['spawn /no/such/tool ENOENT', 'close', 'late close'])
  })

  it('are refused plainly when no more files can be opened', () => {
    const script = `
      import { openSync } from 'node:fs'
      import { appProcessPlane } from ${JSON.stringify(join(import.meta.dirname, 'app-process-plane.ts'))}
      try { for (;;) openSync('/dev/null') } catch {}
      try { appProcessPlane.spawnGroup({ command: 'true' }) } catch (error) { process.exitCode = error.message === 'too many open files to start true' ? 7 : 1 }`
    // The limit holds for this shell and for the Node.js process it turns into, not for the test
    // run. $0 is the path of Node.js and $1 the script.
    const limited = 'ulimit -n 64; exec "$0" --input-type=module -e "$1"'
    expect(spawnSync('/bin/sh', ['-c', limited, process.execPath, script]).status).toBe(7)
  })

  it('can be written to after their end without harm', async () => {
    const { io } = makePlane().spawnChild(sh('exec <&-; sleep 0.1'))
    const failed = new Promise((resolve) => io.stdin.on('close', resolve))
    // One MiB is more than a pipe commonly takes at once, so the write is still under way when the
    // reader is gone.
    io.stdin.write('x'.repeat(1 << 20))
    await Promise.all([failed, io.closed])
  })
})

// Each value breaks another condition: above zero, a whole number, at most 30 000.
it.each([0, 1.5, 30_001])('refuses a grace of %s ms', (killGraceMs) => {
  expect(() => makePlane({ killGraceMs })).toThrow(
    'app process KILL grace must be a bounded positive integer',
  )
})
