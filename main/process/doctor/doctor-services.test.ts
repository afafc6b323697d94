/*
 * Checks the Codex, folder and Tavik services against a temporary folder instead of the tools
 * installed on the machine. Shell scripts written by installTool play `codex` and `bun`, and each
 * test replaces them with the behaviour it needs. The services are built once per group, so their
 * state lasts from test to test. The folder is shared as well, and the Tavik dry run relies on
 * files that the test before it has created.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Effect } from 'effect'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { CodexService } from './codex-service.ts'
import { FolderService } from './folder-service.ts'
import { TavikService } from './tavik-service.ts'

const root = mkdtempSync(join(tmpdir(), 'doctor-'))

beforeAll(() => {
  mkdirSync(join(root, 'bin'))
  vi.stubEnv('SHELL', '/bin/sh')
  // The folder comes first, so the scripts in it hide real tools of the same name.
  vi.stubEnv('PATH', `${join(root, 'bin')}:${process.env.PATH}`)
})
// Nothing exists at this path until the first Tavik test creates it.
beforeEach(() => vi.stubEnv('TAVIK_ROOT', join(root, 'tavik')))
afterAll(() => rmSync(root, { recursive: true }))

function installTool(name: string, script: string): void {
  writeFileSync(join(root, 'bin', name), `#!/bin/sh\n${script}\n`)
  // writeFileSync creates files that cannot be executed, so the mode is set separately.
  chmodSync(join(root, 'bin', name), 0o755)
}

describe('codex', () => {
  // One instance for the whole group: sharing a probe works only within the same built layer.
  const codex = Effect.runSync(CodexService.pipe(Effect.provide(CodexService.layer)))

  it.each([
    ['echo " codex 1.2 "', { status: 'ok', detail: 'codex 1.2' }],
    ['exit 3', { status: 'warning', detail: 'codex exited with code 3' }],
  ])('is examined by its version: %s', async (script, answer) => {
    installTool('codex', script)
    expect(await Effect.runPromise(codex.doctor)).toMatchObject(answer)
  })

  it('shakes hands once for all who ask at the same time', async () => {
    const log = join(root, 'starts')
    // Notes each start in the log, reads both lines of the handshake and prints two lines that
    // must be passed over: one that is not JSON and one without an id. The reply then carries the
    // request back as its result, which lets the test see what was sent. `cat` keeps the process
    // alive until it is ended.
    installTool(
      'codex',
      `echo "$@" >> ${log}; read a; read b; echo noise; echo '{"method":"hello"}'; echo "{\\"id\\":0,\\"result\\":$a}"; cat`,
    )
    const probe = () => Effect.runPromise(codex.probeAppServer)
    const [, second] = await Promise.all([probe(), probe()])
    expect(JSON.parse(second.metadata!.result as string)).toEqual({
      id: 0,
      method: 'initialize',
      params: { clientInfo: { name: 'framlet', title: 'Framlet', version: '0.1.0' } },
    })
    // The next `codex` prints how many lines the log has. Two probes at the same time must have
    // left one.
    installTool('codex', `wc -l < ${log}`)
    expect(await Effect.runPromise(codex.doctor)).toMatchObject({ detail: '1' })
  })

  // The 300000 zero bytes contain no line end, so they pile up beyond the limit of 262144. The
  // other two end before answering, once with a code and a complaint on stderr, once by a signal.
  it.each([
    ['head -c 300000 /dev/zero; sleep 60', 'codex app-server unterminated JSONL exceeded 262144 bytes'],
    ['read a; echo no login >&2; exit 1', 'exited before initialize response (code 1): no login'],
    ['read a; kill -9 $$', 'exited before initialize response (signal SIGKILL)'],
  ])('says why the handshake failed: %s', async (script, message) => {
    installTool('codex', script)
    // Flip turns the expected failure into the value; a probe that succeeds would make the run
    // reject.
    const error = await Effect.runPromise(Effect.flip(codex.probeAppServer))
    expect(error).toMatchObject({ _tag: 'CodexError', message: expect.stringContaining(message) })
  })
})

describe('folder', () => {
  const folder = Effect.runSync(FolderService.pipe(Effect.provide(FolderService.layer)))

  it('lists folders first and leaves out what leads nowhere', async () => {
    const path = join(root, 'listed')
    mkdirSync(join(path, 'z'), { recursive: true })
    writeFileSync(join(path, 'b'), 'four')
    writeFileSync(join(path, 'A'), '')
    // The link has no target, so its status cannot be read and the entry has to disappear without
    // failing the listing.
    symlinkSync('/no/such/file', join(path, 'broken'))
    const entries = await Effect.runPromise(folder.readDirectory(path))
    expect(entries.map(({ name, kind }) => `${kind} ${name}`)).toEqual(['directory z', 'file A', 'file b'])
    expect(entries[2]).toMatchObject({ path: join(path, 'b'), size: 4 })
  })

  it('lists no more than 400', async () => {
    const path = join(root, 'full')
    mkdirSync(path)
    // 50 more than the listing takes.
    for (let i = 0; i < 450; i++) writeFileSync(join(path, `f${i}`), '')
    expect(await Effect.runPromise(folder.readDirectory(path))).toHaveLength(400)
  })

  it('fails for what is not a folder', async () => {
    const error = await Effect.runPromise(Effect.flip(folder.readDirectory('/no/such/folder')))
    expect(error).toMatchObject({ _tag: 'FolderError', message: expect.stringContaining('ENOENT') })
  })
})

describe('tavik', () => {
  const installation = {
    appPath: join(root, 'app'),
    homePath: root,
    isPackaged: false,
    resourcesPath: undefined,
    userDataPath: join(root, 'data'),
    version: '1.2.3',
  }
  const tavik = Effect.runSync(TavikService.pipe(Effect.provide(TavikService.layerOf(installation))))

  it('needs a checkout of the compiler and the plugin manifest', async () => {
    // With a `bun` that succeeds, the missing files are what is left to cause the warning.
    installTool('bun', 'exit 0')
    expect(await Effect.runPromise(tavik.doctor)).toMatchObject({ status: 'warning' })
    expect(await Effect.runPromise(Effect.flip(tavik.dryRunCodexCompile))).toMatchObject({
      _tag: 'TavikError',
    })
    for (const file of ['tavik/package.json', 'app/station/plugin.json']) {
      // The `..` removes the file name and leaves the folder to be created.
      mkdirSync(join(root, file, '..'), { recursive: true })
      writeFileSync(join(root, file), '{}')
    }
    expect(await Effect.runPromise(tavik.doctor)).toMatchObject({ status: 'ok' })
  })

  it.each([
    ['pwd; echo "$@"', { status: 'ok', detail: 'codex-cli dry-run compile completed' }],
    ['pwd; echo "$@"; echo " bad pack" >&2; exit 1', { status: 'error', detail: 'bad pack' }],
  ])('answers how the dry run went: %s', async (script, answer) => {
    installTool('bun', script)
    // A compile that exits with 1 is still an answer, with the status `error`; the effect itself
    // does not fail.
    const result = await Effect.runPromise(tavik.dryRunCodexCompile)
    expect(result).toMatchObject(answer)
    const args = `install ${root}/app/station --harness codex-cli --scope project --project ${root}/data/compiled --dry-run --no-validate`
    // The first line is the working directory, which has to be the checkout, and the second is the
    // exact list of arguments.
    expect(result.metadata!.stdout).toBe(`${root}/tavik\n${root}/tavik/src/cli.ts ${args}\n`)
  })
})
