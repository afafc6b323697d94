/*
 * Drives LocalSessionHost with real shells and small sh scripts and checks what its events,
 * journal, leases and attached viewers make of them. The hooks give each test a fresh host and an
 * empty event list, while the process plane and the temporary folder serve the whole run. Most
 * tests open a program under binding `b`, wait with `until` for a text or an exit among the
 * collected events, and then compare. Programs stop at `read x` so that the test decides when they
 * go on. What a test leaves running is ended by the hook after it, which is itself a check.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import headless from '@xterm/headless'
import { afterAll, afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { JournalEntry, TerminalAttachResult, TermHostEvent } from '../../shared/ipc/records/terminal.ts'
import { createAppProcessPlane } from '../process/app-process-plane.ts'
import { getProcessIdentityMap } from '../process/identity-map.ts'
import { makeMarker, runningWith, until } from '../process/testing/running.ts'
import { terminalObserverPlane } from './screen/terminal-observer-plane.ts'
import { LocalSessionHost } from './session-host.ts'
import type { SessionOpenInput } from './session-host.ts'

const home = mkdtempSync('/tmp/th-')
const processes = createAppProcessPlane({ termGraceMs: 300 })
/**
 * Not a constant, because two tests put a host of their own here. The hook after each test shuts
 * down whichever one it finds.
 */
let host: LocalSessionHost
let events: TermHostEvent[]

beforeEach(() => {
  host = new LocalSessionHost({ processes, killGraceMs: 100 })
  events = []
  host.subscribe((event) => events.push(event))
})
afterEach(async () => expect(await host.shutdownAll()).toEqual({ clean: true, stragglers: [] }))
// The processes must be gone before the folder is removed, since scripts run with it as their
// working directory.
afterAll(async () => {
  expect(await processes.drainOnQuit()).toMatchObject({ clean: true })
  rmSync(home, { recursive: true })
})

/**
 * `input` is spread last, so that a test can replace the binding or the whole launch.
 */
const open = (script: string, input: Partial<SessionOpenInput> = {}) =>
  host.create({
    bindingId: 'b',
    launch: { kind: 'command', argv: ['/bin/sh', '-c', script], cwd: home },
    ...input,
  })
/**
 * A refusal becomes an exception, which narrows the result to the successful case and lets tests
 * expect refusals with `toThrow`.
 */
const attach = (mode: 'control' | 'observe' = 'control', takeover = false) => {
  const result = host.attach({ bindingId: 'b', mode, takeover })
  if (!result.ok) throw new Error(result.message)
  return result
}
const exited = (epoch: string) =>
  until(() => events.some((event) => event.epoch === epoch && event.type === 'exit'))
/**
 * Pieces are joined before anything is searched, because a text may arrive split over several
 * events. Events of other types count as empty.
 */
const outputOf = (list: readonly (TermHostEvent | JournalEntry)[]) =>
  list.map((entry) => (entry.type === 'output' ? entry.data : '')).join('')

/** What a viewer shows who attaches now and follows the events from here on. */
function view(attached: TerminalAttachResult & { ok: true }, since = events.length) {
  const terminal = new headless.Terminal({ cols: 120, rows: 32, scrollback: 100_000, allowProposedApi: true })
  const { screen, journal, lease } = attached
  // The screen's lines need a carriage return too, or each would start in the column where the one
  // before ended. Nothing follows the last line, as it may end with the way back to the cursor.
  terminal.write(screen ? screen.lines.join('\r\n') : outputOf(journal))
  return async () => {
    const later = events.slice(since).filter(({ epoch }) => epoch === lease.epoch)
    // The emulator parses asynchronously and in order, so this callback also waits for the screen
    // or journal written earlier. Reading the buffer sooner would miss rows.
    await new Promise<void>((resolve) => terminal.write(outputOf(later), resolve))
    const { active } = terminal.buffer
    return Array.from({ length: active.length }, (_, row) => active.getLine(row)!.translateToString(true))
  }
}

describe('a terminal', () => {
  it('runs a login shell that several look at and one types into', async () => {
    // The padded binding must come back as `b`, and the size is out of range on purpose: 10 by 500
    // becomes 20 by 120 below.
    const { epoch, pid } = host.create({
      bindingId: ' b ',
      canvasName: 'main',
      nodeId: 'n',
      cols: 10,
      rows: 500,
    })
    expect(events.slice(0, 2)).toEqual([
      { type: 'session', bindingId: 'b', epoch, status: 'starting', pid },
      { type: 'session', bindingId: 'b', epoch, status: 'running', pid },
    ])
    expect(getProcessIdentityMap().resolve(pid!)).toEqual({ bindingId: 'b', canvasName: 'main', nodeId: 'n' })
    const first = attach()
    expect(first).toMatchObject({ cols: 20, rows: 120, status: 'running' })
    expect(() => attach()).toThrow('control lease held (pass takeover)')
    const observer = attach('observe')
    // 120.9 is cut to 120, so the second call changes nothing. It still answers true, but the list
    // of resize events must have one entry.
    expect(host.resize(first.lease, 120.9, 32)).toBe(true)
    expect(host.resize(first.lease, 120, 32)).toBe(true)
    expect(events.filter(({ type }) => type === 'resize')).toMatchObject([{ cols: 120, rows: 32 }])
    expect(host.write(observer.lease, 'no\r')).toBe(false)
    // The echoed input holds `$((6*7))`, not 42, so finding `42-é` proves that the shell ran the
    // line and did not merely show it.
    expect(host.write(first.lease, 'stty size; echo $((6*7))-é\r')).toBe(true)
    await until(() => /32 120\r\n42-é/.test(outputOf(events)))
    expect(host.forget('b', { canvasName: 'main', nodeId: 'n' })).toBe(false)

    const second = attach('control', true)
    expect(host.write(first.lease, 'no\r')).toBe(false)
    // Giving back a lease that was taken over must not end the new one: the next write with
    // `second` still succeeds.
    host.release(first.lease)
    expect(host.write(second.lease, 'exit 3\r')).toBe(true)
    await exited(epoch)
    expect(events.slice(-2)).toMatchObject([{ type: 'exit', code: 3 }, { status: 'exited' }])
    expect(host.get('b')).toMatchObject({ status: 'exited', epoch })
    // Somebody who does not own the session asks, and the journal must still be there on the next
    // line.
    host.forget('b', { canvasName: 'other', nodeId: 'copy' })
    expect(outputOf(attach('observe').journal)).toContain('42-é')
    expect(getProcessIdentityMap().resolve(pid!)).toBeUndefined()
    expect(host.forget('b', { canvasName: 'main', nodeId: 'n' })).toBe(true)
    expect(host.get('b')).toBeUndefined()
  })

  it.each([
    ['a little', 'line', 400],
    ['more than the journal holds', `${'='.repeat(100)} line`, 7000],
  ])('shows everybody the same, whenever they come, of a program that prints %s', async (_, text, count) => {
    // Each round prints 100 numbered lines, so 7000 lines take 70 rounds. The longest of them has
    // 112 characters and fits into the viewer's 120 columns, which keeps one line to one row.
    const lines = `seq -f "${text} %.0f ●" $i $((i+99)); i=$((i+100))`
    open(`i=0; while [ $i -lt ${count} ]; do ${lines}; done; read x; echo end; read x`)
    const views = [view(attach('observe'))]
    for (let round = 0; round < 5; round++) {
      await sleep(5 * round)
      views.push(view(attach('observe')))
    }
    await until(() => outputOf(events).includes(`line ${count - 1} ●\r\n`))
    // Waits until the observer has parsed all that was fed to it, so that the next viewer joins
    // after the last line and not in the middle.
    await terminalObserverPlane.get('b')!.snapshot()
    views.push(view(attach('observe')))
    host.write(attach().lease, '\r')
    await until(() => outputOf(events).endsWith('end\r\n'))
    const expected = [...Array.from({ length: count }, (_line, line) => `${text} ${line} ●`), 'end']
    for (const lines of await Promise.all(views.map((show) => show()))) {
      // Enter is echoed as an empty row before `end`, and the screen may have unused rows below.
      const shown = lines.filter((line) => line !== '')
      // With 400 lines all must be there: 401 with `end`. With 7000 the last 4000 are compared,
      // and how much older text a viewer gets is left open.
      expect(shown.length).toBeGreaterThan(Math.min(count, 4000))
      expect(shown.slice(-4000)).toEqual(expected.slice(-4000))
    }
  })

  it.each([
    ['us while nobody is in control', undefined, '1'],
    ['the viewer in control', attach, '9'],
  ])('hears where its cursor is from %s, and from nobody else', async (_, control, row) => {
    const read = (count: number) => `dd bs=1 count=${count} 2>/dev/null`
    // `>` comes after echo is off, and the first `dd` holds the question back until `|` is typed.
    // `dd` prints that byte, so `>|ab` leaves the cursor in column 5, and the answer `ESC[1;5R`
    // has the six bytes that are read. The last read waits 0.3 seconds for one more byte; a bare
    // `0000000` from `od` shows that no second answer came.
    const { epoch } = open(
      `stty raw -echo; printf ">"; ${read(1)}; printf "ab\\033[6n"; ${read(6)} | od -c; stty min 0 time 3; ${read(1)} | od -c`,
    )
    await until(() => outputOf(events) === '>')
    const lease = control?.().lease
    expect(host.type('b', '|')).toBe(true)
    await until(() => outputOf(events).includes('\x1b[6n'))
    if (lease) expect(host.write(lease, '\x1b[9;3R')).toBe(true)
    await exited(epoch)
    const output = outputOf(attach('observe').journal).replaceAll(/\s+/g, ' ')
    expect(output).toBe(`>|ab0000000 033 [ ${row} ; ${control ? 3 : 5} R 0000006 0000000 `)
  })

  it('replaces the one that runs for its binding, which ends unheard', async () => {
    // It ignores the polite signals, so that old and new run side by side for a while and the
    // count reaches 2.
    const old = open('trap "" TERM HUP; echo up; while :; do sleep 0.05; done')
    await until(() => outputOf(events).includes('up'))
    const before = attach()
    const { epoch } = open('echo new; read x')
    expect(host.runningCount()).toBe(2)
    expect(host.write(before.lease, 'x')).toBe(false)
    await until(() => host.runningCount() === 1)
    expect(events.filter((event) => event.epoch === old.epoch && event.type === 'exit')).toEqual([])
    expect(host.get('b')).toMatchObject({ epoch, status: 'running' })
    await until(() => outputOf(attach('observe').journal) === 'new\r\n')
  })

  it.each([
    [
      'a command that does not exist',
      { kind: 'command', argv: ['no-such-tool'] },
      'command not found: no-such-tool',
    ],
    [
      'a folder that does not exist',
      { kind: 'command', argv: ['ls'], cwd: '/no/where' },
      'directory does not exist',
    ],
  ] as const)('says in its journal why it did not start: %s', (_, launch, reason) => {
    expect(host.create({ bindingId: 'b', launch })).toMatchObject({ status: 'exited' })
    expect(outputOf(attach('observe').journal)).toContain(`[orlend] failed to spawn: native PTY`)
    expect(outputOf(attach('observe').journal)).toContain(reason)
    // The two events are all there is: the reason stands in the journal and is not sent as output.
    expect(events).toMatchObject([{ type: 'exit', seq: 1, code: 1 }, { status: 'exited' }])
    expect(host.runningCount()).toBe(0)
  })

  it('stays when its successor names no real shell', () => {
    const { epoch } = open('read x')
    const launch = { kind: 'shell', argv: ['zsh'] } as const
    // The launch must be refused before the running session is touched.
    expect(() => host.create({ bindingId: 'b', launch })).toThrow('shell not absolute')
    expect(host.get('b')).toMatchObject({ epoch, status: 'running' })
    expect(attach().ok).toBe(true)
  })

  it('gives a shell the time to save its history', async () => {
    // Bash writes its history while it ends, which the usual 100 ms might cut short.
    host = new LocalSessionHost({ processes, killGraceMs: 30_000 })
    host.subscribe((event) => events.push(event))
    const launch = {
      kind: 'shell',
      argv: ['/bin/bash', '--norc', '-i'],
      env: { HISTFILE: join(home, 'history') },
    } as const
    const { epoch } = host.create({ bindingId: 'b', launch })
    host.write(attach().lease, 'echo kept\r')
    // In the echoed command a blank stands before the word, so this matches what was printed.
    await until(() => outputOf(events).includes('\rkept\r'))
    host.kill('b')
    await exited(epoch)
    expect(readFileSync(join(home, 'history'), 'utf8')).toBe('echo kept\n')
  })

  it('does not run on when nobody can follow it', async () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {})
    vi.spyOn(terminalObserverPlane, 'attach').mockImplementationOnce(() => {
      throw new Error('no screen')
    })
    const { epoch } = open('read x')
    // `read x` would wait for ever, so an exit means that the host stopped the program.
    await exited(epoch)
    expect(log).toHaveBeenCalledWith(`[term] setup failed for b@${epoch}; stopping lease:`, expect.any(Error))
    vi.restoreAllMocks()
  })

  it('belongs to a node or to nobody', () => {
    const { pid } = open('read x')
    host.bindCanvas('b', { canvasName: ' main ', nodeId: 'n' })
    expect(host.get('b')).toMatchObject({ detached: false, canvasName: 'main', nodeId: 'n' })
    expect(getProcessIdentityMap().resolve(pid!)).toMatchObject({ nodeId: 'n' })
    host.bindCanvas('b', null)
    expect(host.get('b')).toMatchObject({ detached: true })
    expect(getProcessIdentityMap().resolve(pid!)).toBeUndefined()
    host.kill('b')
    expect(host.attach({ bindingId: 'b', mode: 'observe' })).toEqual({
      ok: false,
      message: 'session interaction revoked during stop',
    })
    expect(host.attach({ bindingId: 'c', mode: 'observe' })).toMatchObject({ message: 'session not found' })
  })

  it('keeps nothing of what stopped programs have printed', async () => {
    // The flag must be set before the new context is made, as `gc` is looked up among that
    // context's globals.
    setFlagsFromString('--expose-gc')
    const collectGarbage = runInNewContext('gc') as () => void
    const used = () => {
      events.length = 0
      collectGarbage()
      return process.memoryUsage().heapUsed
    }
    const before = used()
    // Twelve programs print 500,000 characters each, six million together, so keeping them would
    // break the limit of three million bytes.
    for (let count = 0; count < 12; count++) {
      open('yes "line after line" | head -c 500000; echo; echo over; read x', { bindingId: `b${count}` })
      await until(() => outputOf(events.slice(-5)).includes('over'))
      host.kill(`b${count}`)
      events.length = 0
    }
    await until(() => host.runningCount() === 0)
    expect(used() - before).toBeLessThan(3_000_000)
  })
})

it('closes for maintenance only when nothing runs, and opens nothing meanwhile', async () => {
  open('read x')
  const evidence = { activeTerminalSessions: 1, observationId: expect.stringMatching(/^tm_[0-9a-f]{16}$/) }
  expect(host.acquireMaintenanceLease()).toEqual({ acquired: false, evidence, reason: 'active_sessions' })
  host.kill('b')
  await until(() => host.runningCount() === 0)
  const held = host.acquireMaintenanceLease()
  if (!held.acquired) throw new Error(held.reason)
  expect(host.acquireMaintenanceLease()).toMatchObject({ reason: 'maintenance_held' })
  expect(() => open('true')).toThrow('terminal admission closed for maintenance')
  // An object that is not the lease handed out must not open the host again.
  expect(host.releaseMaintenanceLease({} as never)).toBe(false)
  expect(host.releaseMaintenanceLease(held.lease)).toBe(true)
  expect(open('true').status).toBe('running')
})

it('leaves no process of any session alive', async () => {
  const marker = makeMarker()
  // This test drains its plane, so it takes its own and leaves the shared one to the final hook.
  const plane = createAppProcessPlane({ termGraceMs: 300 })
  host = new LocalSessionHost({ processes: plane, killGraceMs: 100 })
  open(`trap "" TERM HUP; (trap "" TERM HUP; sleep ${marker}) & while :; do sleep ${marker}; done`)
  host.create({ bindingId: 'shell' })
  const shell = host.attach({ bindingId: 'shell', mode: 'control' })
  if (shell.ok) host.write(shell.lease, `sleep ${marker} & nohup sleep ${marker} & sleep ${marker}\r`)
  await until(() => runningWith(marker).length >= 5)
  // Not awaited yet: new sessions and maintenance must be refused from the moment the shutdown
  // begins.
  const ending = host.shutdownAll()
  expect(() => open('true')).toThrow('terminal host shutting down')
  expect(host.acquireMaintenanceLease()).toMatchObject({ reason: 'shutting_down' })
  expect(await ending).toEqual({ clean: true, stragglers: [] })
  // What a shell has put into the background is nobody's session any more, and ends with the other processes.
  expect(await plane.drainOnQuit()).toMatchObject({ clean: true })
  expect(runningWith(marker)).toEqual([])
})
