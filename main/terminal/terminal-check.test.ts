import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createAppProcessPlane } from '../process/app-process-plane.ts'
import { probeNativeTerminalReadiness } from '../process/native-terminal.ts'
import { termControlSocketPath } from './control-protocol.ts'
import { assessNativeTerminalDoctor } from './terminal-check.ts'

test('a terminal is tried for real, and the control socket must be there', async () => {
  const home = mkdtempSync(join(tmpdir(), 'term-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  expect(await assessNativeTerminalDoctor(2, home)).toMatchObject({
    status: 'warning',
    detail: expect.stringContaining('(2 running) but control socket is missing'),
  })
  mkdirSync(dirname(termControlSocketPath(home)), { recursive: true })
  writeFileSync(termControlSocketPath(home), '')
  expect(await assessNativeTerminalDoctor(2, home)).toMatchObject({ status: 'ok' })
})

test('says what is wrong with terminals', async () => {
  const plane = createAppProcessPlane()
  const sleeping = { ...plane, spawnTerminal: running(['-c', 'trap "" TERM; sleep 60']) }
  const started = performance.now()
  expect(await probeNativeTerminalReadiness(sleeping)).toMatchObject({ code: 'native_probe_timeout' })
  expect(performance.now() - started).toBeLessThan(30_000)
  const failing = { ...plane, spawnTerminal: running(['-c', 'exit 3']) }
  expect(await probeNativeTerminalReadiness(failing)).toMatchObject({
    code: 'native_probe_exit',
    detail: 'native PTY probe exited code=3 signal=0',
  })
  expect(await plane.drainOnQuit()).toMatchObject({ clean: true })
  expect(await assessNativeTerminalDoctor(0, '/', () => probeNativeTerminalReadiness(plane))).toMatchObject({
    status: 'error',
    detail: 'native PTY load/spawn failed (native_spawn_failed): app process plane is shutting down',
  })

  function running(args: readonly string[]): typeof plane.spawnTerminal {
    return (spec) => plane.spawnTerminal({ ...spec, args })
  }
})
