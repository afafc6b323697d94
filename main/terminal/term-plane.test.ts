/*
 * Runs the terminal plane against real processes and a real control socket in a temporary home.
 * The tests cover start and quit in their possible orders, sessions that refuse to end, a stuck
 * remote line and the suspension of automation. Each test gets a new plane, because a plane that
 * has begun to shut down refuses to start again. The process plane and the home are shared and go
 * away after the last test.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, it, vi } from 'vitest'
import { createAppProcessPlane } from '../process/app-process-plane.ts'
import { until } from '../process/testing/running.ts'
import { LocalSessionHost } from './session-host.ts'
import { TermPlane, termPlaneBlocksAppExit } from './term-plane.ts'

const processes = createAppProcessPlane({ termGraceMs: 300 })
/**
 * Unix socket paths may be only about a hundred bytes long, so the directory is kept short.
 */
const home = mkdtempSync('/tmp/tp-')
const socketPath = join(home, '.orlend/term/control.sock')
let plane: TermPlane

// Opening the control socket logs its path, which would clutter the test output.
vi.spyOn(console, 'info').mockImplementation(() => {})
beforeEach(() => {
  plane = new TermPlane(new LocalSessionHost({ processes, killGraceMs: 50 }))
})
afterAll(async () => {
  await processes.drainOnQuit()
  rmSync(home, { recursive: true })
})

it('serves from its start to the quit, which ends every session', async () => {
  // The two calls at once share one pending start, and the third returns at once because the
  // control server is there.
  await Promise.all([plane.start({ home }), plane.start({ home })])
  await plane.start({ home })
  expect(existsSync(socketPath)).toBe(true)
  // The shell ignores TERM and waits for input, so a polite stop alone does not end it.
  const launch = { kind: 'command', argv: ['/bin/sh', '-c', 'trap "" TERM; read x'] } as const
  // The spaces around the host show that the name is trimmed before it is compared.
  const { pid } = await plane.router.create({ bindingId: 'b', launch, hostId: ' local ' })
  expect(plane.runningCount()).toBe(1)

  // The second call joins the drain that is under way, hence the identical receipt; its reason is
  // dropped.
  const [receipt, same] = await Promise.all([plane.drainOnQuit('one'), plane.drainOnQuit('two')])
  expect(receipt).toMatchObject({ clean: true, local: { clean: true }, control: { clean: true } })
  expect(same).toBe(receipt)
  expect(termPlaneBlocksAppExit(receipt)).toBe(false)
  // Signal 0 delivers nothing and only asks whether the process exists; ESRCH means that it is
  // gone.
  expect(() => process.kill(pid!, 0)).toThrow('ESRCH')
  expect(existsSync(socketPath)).toBe(false)
  await expect(plane.start({ home })).rejects.toThrow('terminal plane is stopping')
  await expect(plane.router.create({ bindingId: 'b' })).rejects.toThrow('terminal router is stopping')
  // Unlike create, attach answers with a refusal and does not throw.
  expect(await plane.router.attach({ bindingId: 'b', mode: 'observe' })).toMatchObject({
    message: 'terminal router is stopping',
  })
})

it('closes a control socket that opens only after the quit has begun', async () => {
  // Not awaited, so the quit begins while the socket is still opening. The start then shuts its
  // new server down, and the drain waits for the start before it drains that server.
  const starting = plane.start({ home })
  expect(await plane.drainOnQuit()).toMatchObject({ clean: true, control: { clean: true } })
  await starting
  expect(existsSync(socketPath)).toBe(false)
})

it('can start again when another instance had the socket', async () => {
  const other = new TermPlane(new LocalSessionHost({ processes }))
  await other.start({ home })
  // The failed start clears the pending promise, which is what lets the same plane try again
  // below.
  await expect(plane.start({ home })).rejects.toThrow('control listener lease unavailable')
  const late = new TermPlane(new LocalSessionHost({ processes }))
  // The start rejects while the drain waits for it, so its error turns up in the receipt as a
  // diagnostic. Settling both keeps that rejection from failing the test.
  const [, receipt] = await Promise.allSettled([late.start({ home }), late.drainOnQuit()])
  expect(receipt).toMatchObject({
    value: { diagnostics: [expect.stringMatching(/^control-start: control /)] },
  })
  await other.drainOnQuit()
  await plane.start({ home })
  expect(await plane.drainOnQuit()).toMatchObject({ clean: true })
})

it('keeps the application from quitting over a session that does not end', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  // Neither signal reaches the program, so it outlives both the grace and the forced end.
  const refuses = { ...processes, terminate: vi.fn(), forceTerminate: vi.fn() }
  // Short graces let the host give up long before the plane's deadline of five seconds.
  const graces = { killGraceMs: 10, shutdownGraceMs: 20, lateExitGraceMs: 20 }
  const host = new LocalSessionHost({ processes: refuses, ...graces })
  plane = new TermPlane(host)
  const { epoch, pid } = host.create({ bindingId: 'b', launch: { kind: 'command', argv: ['cat'] } })
  const receipt = await plane.drainOnQuit('test')
  expect(receipt.local?.stragglers).toMatchObject([{ bindingId: 'b', epoch, pid, status: 'running' }])
  expect(termPlaneBlocksAppExit(receipt)).toBe(true)
  expect(log).toHaveBeenCalledWith(
    `[term] test retained 1 local terminal generation(s): b@${epoch} pid=${pid}`,
  )
  expect(refuses.forceTerminate).toHaveBeenCalled()
  // Sent directly, since the stubbed process plane would not end it.
  process.kill(pid!, 'SIGKILL')
  await until(() => plane.runningCount() === 0)
  // The first drain has finished, so this call makes a new one, which finds nothing left.
  expect(await plane.drainOnQuit()).toMatchObject({ clean: true })
  log.mockRestore()
})

it('ends by itself, and says what it could not end', async () => {
  const launch = { kind: 'command', argv: ['cat'] } as const
  plane = new TermPlane(new LocalSessionHost({ processes }))
  // A session with a place on a canvas does not count as detached, so only the other one is
  // listed.
  plane.host.create({ bindingId: 'shown', launch, canvasName: 'factory', nodeId: 'n1' })
  plane.host.create({ bindingId: 'left', launch })
  expect(plane.host.detachedRunning()).toMatchObject([{ bindingId: 'left' }])
  expect(plane.host.phaseOf('left')).toMatchObject({ _tag: 'Live' })
  // A line with just enough of a client to be listed, whose closing fails.
  plane.router.reachOthers(async () => ({
    client: {
      subscribe: () => () => {},
      whenClosed: () => new Promise(() => {}),
      list: async () => [],
    } as never,
    close: () => Promise.reject(new Error('the line is stuck')),
  }))
  // Makes the router open the line, so that there is one to close.
  await plane.router.list('elsewhere')
  await expect(plane.router.closeRemotes()).rejects.toThrow('shutdown retained: the line is stuck')
  // The plane's receipt covers local sessions and the control socket, so the stuck line does not
  // make this fail.
  await plane.stop()
  expect(plane.host.phaseOf('left')).toMatchObject({ _tag: 'Closed' })
  expect(await plane.router.shutdownAllLocal('again')).toMatchObject({ clean: true })
})

it('stops whatever types on its own, also when that comes late', async () => {
  const [early, late] = [{ suspend: vi.fn() }, { suspend: vi.fn() }]
  plane.bindProductAutomationSuspension(early)
  expect(() => plane.bindProductAutomationSuspension(late)).toThrow('suspension is already bound')
  expect(early.suspend).not.toHaveBeenCalled()
  plane.beginShutdown()
  expect(early.suspend).toHaveBeenCalledOnce()
  const other = new TermPlane(new LocalSessionHost({ processes }))
  other.beginShutdown()
  // Bound after the shutdown began, it is suspended at once.
  other.bindProductAutomationSuspension(late)
  expect(late.suspend).toHaveBeenCalledOnce()
})

it('knows no other host yet', async () => {
  // Nothing was given to reachOthers here: list and kill answer emptily, create throws, and attach
  // returns the refusal.
  expect(await plane.router.list('elsewhere')).toEqual([])
  expect(await plane.router.kill('b', 'elsewhere')).toBe(false)
  const refused = 'host elsewhere is not a remote SSH endpoint'
  await expect(plane.router.create({ bindingId: 'b', hostId: 'elsewhere' })).rejects.toThrow(refused)
  expect(await plane.router.attach({ bindingId: 'b', mode: 'control', hostId: 'elsewhere' })).toEqual({
    ok: false,
    message: refused,
  })
})
