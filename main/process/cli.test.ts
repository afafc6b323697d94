/*
 * Runs real shell scripts through the modules that start programs, and checks what each caller
 * gets back and that nothing is left running. The cases go through runOwnedFile, runProcess,
 * service children and the login shell lookup, and end with the shutdown of the adapter runs.
 * State is shared across the file: one marker, the stubbed environment and the process planes.
 * Order therefore matters: once terminateAdapterChildrenOnQuit has been called, further runs are
 * refused, so that test has to stay last.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, describe, expect, it, vi } from 'vitest'
import { appProcessPlane } from './app-process-plane.ts'
import { parseJson, runCli } from './cli.ts'
import { runOwnedFile, terminateAdapterChildrenOnQuit } from './owned-file-run.ts'
import { runProcess } from './run-process.ts'
import { quiesceServiceChildren, spawnServiceChild } from './service-child.ts'
import { mergePath, queryLoginShellPath, startProgramsAfter } from './spawn-environment.ts'
import { makeMarker, runningWith, until } from './testing/running.ts'

/**
 * Goes to `sleep` as its duration, so it has to be something `sleep` accepts, and it makes the
 * process recognisable by its arguments.
 */
const marker = makeMarker()
/**
 * An empty trap makes the shell ignore SIGTERM, and an ignored signal stays ignored in the `sleep`
 * it starts. Only something like SIGKILL ends the two.
 */
const deaf = `trap "" TERM; sleep ${marker} & wait; wait`

afterAll(async () => {
  // Draining comes first, since a child still being ended would otherwise be counted as left over.
  await appProcessPlane.drainOnQuit()
  expect(runningWith(marker)).toEqual([])
})

describe('runOwnedFile', () => {
  // The small buffer lets short scripts go past it: `seq 1000` prints 3893 bytes, while `seq 1
  // 100` with its 292 fits.
  const sh = (script: string, timeoutMs = 5000) =>
    runOwnedFile('/bin/sh', ['-c', script], { timeoutMs, maxBuffer: 1000 })

  // Octal 351 is é in Latin-1 but an unfinished sequence in UTF-8, hence the replacement
  // character. `cat` returns only if its input is already at its end. In the last row the
  // background `sleep` inherits stdout and holds the pipe open after the shell has gone.
  it.each([
    ['its output', 'printf "0123456789"', { ok: true, stdout: '0123456789' }],
    ['text of another encoding', "printf 'caf\\351'", { ok: true, stdout: 'caf\ufffd' }],
    ['no input to wait for', 'cat; echo end', { ok: true, stdout: 'end\n' }],
    [
      'what it complained about',
      'echo a; echo " no way " >&2; exit 3',
      { ok: false, stdout: 'a\n', error: 'no way' },
    ],
    ['its exit code', 'exit 3', { error: 'adapter command exited with code 3' }],
    ['its signal', 'kill -9 $$', { error: 'adapter command terminated by SIGKILL' }],
    ['too much output', 'seq 1000 >&2; sleep 60', { error: 'adapter command exceeded the output limit' }],
    [
      'that its pipes stayed open',
      `sleep ${marker} & echo out`,
      { ok: false, stdout: 'out\n', error: expect.stringContaining('leader exited while output streams') },
    ],
  ])('answers %s', async (_, script, answer) => {
    expect(await sh(script)).toMatchObject(answer)
  })

  it('kills what runs too long, and keeps what it had said', async () => {
    // The shell prints before it turns deaf, so the text must survive the kill. Whether the
    // `sleep` is really gone is checked by the marker in afterAll.
    expect(await sh(`echo so far; ${deaf}`, 2000)).toEqual({
      ok: false,
      stdout: 'so far\n',
      error: 'adapter command timed out after 2000ms',
    })
  })

  it('is not mistaken when the main process is busy at the end of a tool', async () => {
    let isBusy = true
    // Blocks the event loop for 150 ms at a time and lets it turn only once in between. The exit
    // of the tool and its last output are then noticed late and close together, which must not
    // pass for pipes left open.
    const work = () => {
      const end = performance.now() + 150
      while (performance.now() < end);
      if (isBusy) setImmediate(work)
    }
    work()
    expect(await sh('seq 1 100')).toMatchObject({ ok: true, stdout: expect.stringMatching(/\n100\n$/) })
    // Without this the loop would go on blocking the tests that follow.
    isBusy = false
  })

  it('answers for a tool that is not there', async () => {
    // A failed spawn comes back as an answer here, whereas runProcess rejects with the same text.
    const result = await runOwnedFile('no-such-tool', [], { timeoutMs: 5000, maxBuffer: 1000 })
    expect(result).toMatchObject({ ok: false, error: 'spawn no-such-tool ENOENT' })
  })
})

describe('runProcess', () => {
  const sh = (script: string, options = {}) => runProcess('/bin/sh', ['-c', script], options)

  it('answers whatever the exit code is', async () => {
    expect(await sh('echo out; echo err >&2; exit 2')).toEqual({ code: 2, stdout: 'out\n', stderr: 'err\n' })
    // A process ended by a signal has no exit code, so the run still resolves, with null.
    expect(await sh('kill -9 $$')).toMatchObject({ code: null })
  })

  it('keeps characters whole that arrive in two pieces', async () => {
    // The euro sign is the three bytes 342 202 254 in octal. The pause makes the last one arrive
    // by itself, and decoding each piece alone would give replacement characters.
    expect(await sh(String.raw`printf '\342\202'; sleep 0.1; printf '\254'`)).toMatchObject({ stdout: '€' })
  })

  it('takes exactly as much output as allowed', async () => {
    // The limit is inclusive: five bytes pass, the sixth rejects without waiting for the `sleep`.
    expect(await sh('printf 12345', { maxOutputBytes: 5 })).toMatchObject({ stdout: '12345' })
    await expect(sh('printf 123456; sleep 60', { maxOutputBytes: 5 })).rejects.toThrow(
      '/bin/sh stdout exceeded 5 bytes',
    )
    await expect(sh('true', { maxOutputBytes: 1.5 })).rejects.toThrow('must be a positive safe integer')
  })

  it('ends a wrapper together with the program in it', async () => {
    // A marker of its own, because a `sleep` of another test may still carry the shared one. The
    // trailing `true` keeps the shell from replacing itself with `sleep`, so there are two
    // processes to end.
    const own = makeMarker()
    await expect(sh(`sleep ${own}; true`, { timeoutMs: 100 })).rejects.toThrow(
      '/bin/sh timed out after 100ms',
    )
    await until(() => runningWith(own).length === 0)
  })

  it('tells of a missing tool and of a missing folder', async () => {
    await expect(runProcess('no-such-tool', [])).rejects.toThrow('spawn no-such-tool ENOENT')
    await expect(sh('true', { cwd: `${tmpdir()}/no/such/folder` })).rejects.toThrow('ENOENT')
  })
})

it('fails open runs at once when the application ends', async () => {
  const run = runProcess('/bin/sh', ['-c', `echo up; exec sleep ${makeMarker()}`])
  // The expectation is attached before the shutdown, so the rejection finds a handler.
  const refused = expect(run).rejects.toThrow('service process plane is shutting down')
  quiesceServiceChildren()
  await refused
})

it('refuses a second service child while the first is being torn down', async () => {
  const spec = { source: 'one at a time', command: '/bin/sh', args: ['-c', `echo up; ${deaf}`] }
  const first = spawnServiceChild(spec)
  // The first output proves that the shell is running its script before the teardown begins.
  await new Promise((resolve) => first.io.stdout.once('data', resolve))
  const closed = first.terminateAndWaitForClose()
  // Has to come before `closed` is awaited, as the refusal holds only while the teardown is
  // pending.
  expect(() => spawnServiceChild(spec)).toThrow('service process teardown is still pending')
  expect(await closed).toBe(true)
  await spawnServiceChild({ ...spec, args: ['-c', 'true'] }).io.closed
})

describe('the spawn environment', () => {
  it('puts the login shell first and names every directory once', () => {
    // The second `/b` and the blank entry are dropped, `/c` is kept, and the directories under
    // home and the fixed ones follow.
    expect(mergePath({ loginShellPath: '/a:/b', currentPath: '/b: :/c', home: '/h' })).toBe(
      '/a:/b:/c:/h/.local/bin:/h/.local/share/mise/shims:/opt/homebrew/bin:/usr/local/bin:/usr/bin:/bin:/usr/sbin:/sbin',
    )
  })

  // The scripts stand in for the shell and see its arguments. The last two print a path only when
  // the first argument is `-lc`, so a lookup that gets nothing useful from another form of call
  // must still arrive at this one.
  it.each([
    ['greets the user and starts a daemon', `echo Welcome; sleep ${marker} & echo /tools:/bin`],
    ['puts blanks between the directories', 'echo /tools /bin'],
    ['fails at the keyboard', '[ "$1" = -lc ] && echo /tools:/bin'],
    ['ends at the keyboard after a greeting', '[ "$1" = -lc ] && echo /tools:/bin || echo Welcome'],
  ])('takes the path of a login shell that %s', async (_, script) => {
    const shell = join(mkdtempSync(join(tmpdir(), 'shell-')), 'shell')
    writeFileSync(shell, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
    vi.stubEnv('SHELL', shell)
    expect(await queryLoginShellPath()).toBe('/tools:/bin')
    rmSync(dirname(shell), { recursive: true })
  })

  it('takes the path that only a shell at the keyboard has', async () => {
    const home = mkdtempSync(join(tmpdir(), 'home-'))
    // Returns early unless bash is interactive and has a prompt, so the path below is seen by no
    // other kind of start.
    const onlyAtTheKeyboard = 'case $- in *i*) ;; *) return ;; esac; [ -z "$PS1" ] && return'
    writeFileSync(join(home, '.bashrc'), `${onlyAtTheKeyboard}\necho Hello\nexport PATH=/nvm/bin:$PATH\n`)
    vi.stubEnv('SHELL', '/bin/bash')
    vi.stubEnv('HOME', home)
    expect(await queryLoginShellPath()).toMatch(/^\/nvm\/bin:.*\/usr\/bin/)
    rmSync(home, { recursive: true })
  })

  it('finds tools of which only the login shell knows, and lets the page come before they start', async () => {
    vi.stubEnv('SHELL', '/bin/sh')
    vi.stubEnv('HOME', tmpdir())
    // Stands for the page: programs are held back until this promise resolves.
    const page = Promise.withResolvers<void>()
    startProgramsAfter(page.promise)
    const result = runCli('sh', ['-c', 'echo $PATH'])
    // The window may need it to find its browser.
    await vi.waitUntil(() => process.env.PATH?.includes(`${tmpdir()}/.local/bin`))
    // The path is already merged at this point, yet the tool must not have answered within 200 ms.
    expect(await Promise.race([result, sleep(200, 'waits')])).toBe('waits')
    page.resolve()
    expect(await result).toMatchObject({ ok: true, stdout: `${process.env.PATH}\n` })
  })
})

it('parses JSON or answers nothing', () => {
  expect(parseJson('{"a":1}')).toEqual({ a: 1 })
  expect(parseJson('a: 1')).toBeUndefined()
})

it('answers open runs at once when the application quits, and starts no more', async () => {
  const run = runOwnedFile('/bin/sh', ['-c', deaf], { timeoutMs: 60_000, maxBuffer: 1000 })
  expect(await terminateAdapterChildrenOnQuit()).toEqual({
    scope: 'adapter-operations',
    settled: true,
    pending: 0,
  })
  // The open run and the one asked for afterwards get the same answer, and neither rejects.
  const refusal = { ok: false, stdout: '', error: 'adapter process plane is shutting down' }
  expect(await run).toEqual(refusal)
  expect(await runCli('true', [])).toEqual(refusal)
})
