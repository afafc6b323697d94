/*
 * Runs shell scripts in terminals of one process plane and checks what comes back: output, exit,
 * input, size, signals and descriptors. A helper starts a script and collects its output; the
 * tests then mostly wait for the exit or for a word in that output. The plane is shared, so tests
 * end the scripts that would run on for long, and the plane is drained once after the last of
 * them.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isatty } from 'node:tty'
import { afterAll, describe, expect, it, vi } from 'vitest'
import { createAppProcessPlane } from './app-process-plane.ts'
import type { TerminalSpec } from './leases.ts'
import { until } from './testing/running.ts'

const plane = createAppProcessPlane({ termGraceMs: 100 })
afterAll(() => plane.drainOnQuit())

function start(script: string, spec: Partial<TerminalSpec> = {}) {
  const lease = plane.spawnTerminal({
    source: 'test',
    purpose: 'test',
    command: '/bin/sh',
    args: ['-c', script],
    cwd: '/',
    cols: 91,
    rows: 33,
    ...spec,
  })
  let output = ''
  // Added in the same turn as the spawn, so no output event can come before it.
  lease.io.onData((data) => {
    output += data
  })
  // A function, because the text goes on growing after the return.
  return { lease, io: lease.io, output: () => output }
}

describe('terminal', () => {
  // First, while none of the others is just closing.
  it('gives back all that it has taken of the system', async () => {
    // The descriptors of this very process; the one that reads the folder is no terminal and does
    // not count.
    const ofTerminals = () => readdirSync('/dev/fd').filter((descriptor) => isatty(Number(descriptor))).length
    const before = ofTerminals()
    // Each script waits in read, so its terminal is still open when the next line counts.
    const some = ['read line', 'read line', 'read line'].map((script) => start(script).io)
    expect(ofTerminals()).toBeGreaterThan(before)
    some.forEach((io) => io.write('\r'))
    await until(() => ofTerminals() === before)
  })

  it('runs a command of the given environment in the given folder and size', async () => {
    const env = { PATH: '/usr/bin:/bin', KEPT: 'yes', DROPPED: undefined }
    // The shell prints "unset" only if DROPPED is not there at all; an empty value or the text
    // "undefined" would show. The size comes as rows before columns, hence 33 91.
    const { io, output } = start('stty size; pwd; echo $TERM $KEPT ${DROPPED-unset}', {
      command: 'sh',
      cwd: '/usr',
      env,
    })
    expect(await io.exited).toEqual({ code: 0, signal: undefined })
    expect(output()).toBe('33 91\r\n/usr\r\nxterm-256color yes unset\r\n')
  })

  it('reports its end after all of its output, also to those who ask late', async () => {
    const { io, output } = start('seq 1 50000; exit 4')
    expect(await io.exited).toEqual({ code: 4, signal: undefined })
    expect(output().endsWith('\r\n50000\r\n')).toBe(true)
    let late: unknown
    io.onExit((exit) => {
      late = exit
    })
    // Nothing is awaited in between: a late listener has to be told within the call to onExit
    // itself.
    expect(late).toEqual({ code: 4, signal: undefined })
    expect(() => io.write('x')).toThrow('terminal process already exited')
    expect(() => io.resize(80, 24)).toThrow('terminal process already exited')
  })

  it('wakes a program that suspends itself at Ctrl+Z, since no shell does', async () => {
    // Without isig Ctrl+Z is a plain byte, and without icanon head gets it before any Enter. The
    // shell then stops itself, and "back" can only follow once a SIGCONT reaches it.
    const { io, output } = start('stty -isig -icanon; echo ready; head -c 1; kill -STOP $$; echo back')
    await until(() => output().includes('ready'))
    io.write('\x1a')
    await until(() => output().includes('back'))
  })

  it('loses no output when the main process is busy at its end', async () => {
    const { io, output } = start('seq 1 20000')
    // Blocks the event loop for 250 ms at each turn, so that output and exit pile up and are
    // handled late.
    const busy = setInterval(() => {
      const end = performance.now() + 250
      while (performance.now() < end);
    }, 1)
    await io.exited
    clearInterval(busy)
    expect(output().endsWith('\r\n20000\r\n')).toBe(true)
  })

  it('loses no output that was held at its end', async () => {
    const { io, output } = start('read line; seq 1 500')
    io.write('\r')
    // Nobody lifts this hold, yet the exit has to arrive, and the whole output before it.
    io.holdOutput(true)
    await io.exited
    expect(output().endsWith('\r\n500\r\n')).toBe(true)
  })

  // Terminals of macOS hold too little for a program to end before all of this is read.
  it.runIf(process.platform === 'linux')('loses no output that is held again after its end', async () => {
    const { io, output } = start('read line; seq 1 2000')
    // Each piece of output holds the terminal again, also a piece that is only read after the
    // program has ended.
    io.onData(() => io.holdOutput(true))
    io.write('\r')
    await io.exited
    expect(output().endsWith('\r\n2000\r\n')).toBe(true)
  })

  it('waits for nobody when a program is slow to read a large text', async () => {
    const sign = join(tmpdir(), 'it may read')
    // Without the file this lasts 300 rounds of 0.1 seconds, about 30 in all. A write that waited
    // for the reader would thus exceed the 25 seconds allowed below.
    const wait = `for n in $(seq 300); do [ -e "${sign}" ] && break; sleep 0.1; done`
    const { io, output } = start(`stty raw -echo; echo ready; ${wait}; head -c 500000 | wc -c`)
    await until(() => output().includes('ready'))
    const began = performance.now()
    io.write('x'.repeat(500_000))
    expect(performance.now() - began).toBeLessThan(25_000)
    writeFileSync(sign, '')
    await io.exited
    expect(output()).toContain('500000')
  })

  it('gives the keys that stop and resume output to a program that wants all keys', async () => {
    // od prints the bytes in hex, so "13 11" appears only if neither key was acted upon or
    // swallowed on the way.
    const { io, output } = start('stty raw -echo; echo ready; head -c 2 | od -An -tx1')
    await until(() => output().includes('ready'))
    io.write('\x13')
    io.write('\x11')
    await io.exited
    expect(output()).toContain('13 11')
  })

  it('takes input and a new size', async () => {
    const { io, output } = start('read line; echo "got $line"; stty size')
    // stty runs after read has returned, and so after this resize.
    io.resize(100, 40)
    io.write('héllo\r')
    await io.exited
    expect(output()).toContain('got héllo')
    expect(output()).toContain('40 100')
  })

  it('that its program let go of leaves the size of the next one alone', async () => {
    // The program ignores the hangup, closes its three streams to the terminal and runs on as
    // sleep: the terminal is gone while its process lives.
    const first = start('trap "" HUP; exec </dev/null >/dev/null 2>&1; exec sleep 60')
    await new Promise<void>((resolve) => first.io.onError(() => resolve()))
    await new Promise((resolve) => setTimeout(resolve, 50))
    // This terminal may get the descriptor number that the first has given up. A resize of the
    // first by number would then set 20 by 10 here instead of leaving 91 by 33.
    const next = start('read line; stty size')
    first.io.resize(20, 10)
    next.io.write('\r')
    await next.io.exited
    expect(next.output()).toContain('33 91')
    plane.forceTerminate(first.lease, 'done')
  })

  it('is asked to end once, and names the signal that ended it', async () => {
    const { lease, io } = start('exec sleep 60')
    const first = plane.terminate(lease, 'closed')
    expect(first).toMatchObject({ attempted: true, via: 'child.kill' })
    // The very same object: the second call answers with the first attempt and its reason.
    expect(plane.terminate(lease, 'again')).toBe(first)
    expect(await io.exited).toEqual({ code: 0, signal: 15 })
    expect(plane.forceTerminate(lease, 'late').decision).toEqual({
      ok: false,
      reason: 'lease-not-registered',
    })
  })

  it('hangs up on a program that takes no signals from us, as under sudo', async () => {
    // Exit code 7 can only come from the trap, which proves a hangup. The short sleeps let the
    // shell reach its trap soon.
    const { lease, io, output } = start('trap "exit 7" HUP; echo up; while :; do sleep 0.02; done')
    await until(() => output().includes('up'))
    // Stands in for another user's process. The refusal is passed on for the polite signal, while
    // SIGKILL falls back to destroying the socket.
    const kill = vi.spyOn(process, 'kill').mockImplementation(() => {
      throw Object.assign(new Error('not permitted'), { code: 'EPERM' })
    })
    const refusal = { attempted: false, decision: { reason: 'child-signal-failed' } }
    expect(plane.terminate(lease, 'closed')).toMatchObject(refusal)
    expect(plane.forceTerminate(lease, 'closed')).toMatchObject({ attempted: true })
    kill.mockRestore()
    expect(await io.exited).toEqual({ code: 7, signal: undefined })
  })

  it.runIf(process.platform === 'linux')('is out of reach for whatever is started later', async () => {
    const others = [start('exec sleep 60'), start('exec sleep 60')]
    const list = 'for fd in /proc/self/fd/*; do readlink $fd; done; true'
    const { io, output } = start(list)
    const child = plane.spawnGroup({ source: 'test', purpose: 'test', command: 'sh', args: ['-c', list] })
    const inChild = (await child.io.stdout.toArray()).join('')
    await io.exited
    // Shows that the list did work, by the script's own side of its terminal. Otherwise the
    // missing ptmx, the control side, would prove nothing.
    expect(output()).toContain('/dev/pts/')
    expect(output() + inChild).not.toContain('ptmx')
    others.forEach(({ lease }) => plane.forceTerminate(lease, 'done'))
  })

  it.each([
    [
      'a missing program',
      { command: 'no-such-shell' },
      'command not found: no-such-shell. Install it; if it is installed, start Orlend again.',
    ],
    ['a missing folder', { cwd: '/no/such/folder' }, 'working directory does not exist: /no/such/folder'],
  ])('is unavailable for %s', (_, spec, detail) => {
    expect(() => start('true', spec)).toThrow(
      expect.objectContaining({
        code: 'terminal_pty_unavailable',
        message: `native PTY backend is unavailable: ${detail}`,
      }),
    )
  })
})
