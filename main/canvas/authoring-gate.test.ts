/*
 * Checks the gate from its public side: the tests create a gate of their own, start operations or
 * final writes against it, and read the outcome from receipts, snapshots and error messages. The
 * first closure of a gate has epoch 1, which is why the calls name it as a literal. The order of
 * steps matters, since commit and recover refuse for different reasons depending on what was
 * revoked or drained before. The last test runs the role check alone, against settings made up for
 * it.
 */
import { Effect, Exit } from 'effect'
import { describe, expect, test } from 'vitest'
import { SettingsService } from '../state/settings-service.ts'
import { createMainAuthoringGate } from './authoring-gate.ts'
import type { MainAuthoringGate } from './authoring-gate.ts'
import { denyUnlessCommandCenterAuthorial } from './authorial-role.ts'

const window = { senderId: 7, requestId: 'flush-1' }
const write = (gate: MainAuthoringGate, operation = async () => 'saved', binding = window) =>
  gate.runFinalWrite(binding, 'canvas.write', 'ipc.canvas.write', operation)

test('admits while open and hands back what the operation gives', async () => {
  const gate = createMainAuthoringGate()
  await expect(gate.run('a', async () => 1)).resolves.toBe(1)
  await expect(gate.run('a', () => Promise.reject(new Error('full disk')))).rejects.toThrow('full disk')
  const throwing = () => {
    throw new Error('at once')
  }
  await expect(gate.run('a', throwing)).rejects.toThrow('at once')
  // Even a synchronous throw leaves nothing behind: the gate removes its entry before the awaiting
  // caller goes on, so no extra wait is needed here.
  expect(gate.snapshot().activeLabels).toEqual([])
})

test('refuses once closed, without starting the operation', async () => {
  const gate = createMainAuthoringGate()
  gate.beginPrecommit()
  let started = false
  const refused = gate.run('ipc.canvas.write', async () => {
    started = true
  })
  await expect(refused).rejects.toMatchObject({
    _tag: 'MainAuthoringRefused',
    code: 'main_authoring_closed',
    message: 'main authoring is precommit-closed for epoch 1; refused ipc.canvas.write',
  })
  expect(started).toBe(false)
  expect(() => gate.beginPrecommit()).toThrow('main authoring precommit epoch 1 is already active')
})

test('the drain waits for what ran at the closure, and for final writes that come meanwhile', async () => {
  const gate = createMainAuthoringGate()
  const early = Promise.withResolvers<void>()
  // The handler is there because this promise is rejected on purpose later; without one, the
  // rejection would count as unhandled.
  gate.run('early', () => early.promise).catch(() => {})
  expect(gate.beginPrecommit().activeLabels).toEqual(['early'])
  gate.mintFinalWritePermit(1, window)
  const drain = gate.drain(1)
  // A second caller for the same epoch joins the drain under way instead of starting another.
  expect(gate.drain(1)).toBe(drain)

  const late = Promise.withResolvers<string>()
  // The drain is already waiting for `early` alone, so this write is found in a second round.
  const lateWrite = write(gate, () => late.promise)
  expect(() => gate.commit(1)).toThrow(
    'cannot commit main authoring epoch 1 with active operations: early, ipc.canvas.write',
  )
  early.reject(new Error('lost'))
  // The delay keeps the write running after `early` has failed, so a drain that stopped after its
  // first round would report one operation, not two.
  setTimeout(() => late.resolve('saved'), 5)
  await expect(drain).resolves.toMatchObject({
    labels: ['early', 'ipc.canvas.write'],
    fulfilled: 1,
    rejected: 1,
    finalPermitsActive: 1,
    clean: false,
  })
  await expect(lateWrite).resolves.toBe('saved')

  gate.revokeFinalWritePermit(1, window)
  // Nothing runs and no permit is left, yet the last drain ended with one permit active and was
  // not clean, so a further drain is due.
  expect(() => gate.commit(1)).toThrow('before its current admissions are drained')
  await expect(gate.drain(1)).resolves.toMatchObject({ clean: true })
  expect(gate.commit(1)).toMatchObject({ phase: 'committed-closed' })
  expect(() => gate.beginPrecommit()).toThrow('main authoring is irreversibly closed at epoch 1')
  expect(() => gate.recover(1)).toThrow('main authoring epoch 1 is irreversibly committed')
})

test('an abandoned quit reopens the gate, also after a final write', async () => {
  const gate = createMainAuthoringGate()
  gate.beginPrecommit()
  gate.mintFinalWritePermit(1, window)
  await write(gate)
  await write(gate)
  expect(() => gate.recover(1)).toThrow('with active final-write permits')
  gate.revokeFinalWritePermit(1, window)
  expect(() => gate.recover(1)).toThrow('after a final-write permit was used')
  await gate.drain(1)
  expect(gate.recover(1)).toMatchObject({ epoch: 1, phase: 'open' })

  await expect(gate.run('ipc.canvas.write', async () => 'saved')).resolves.toBe('saved')
  expect(() => gate.drain(1)).toThrow('main authoring epoch 1 does not own closed epoch 1')
  expect(gate.beginPrecommit().epoch).toBe(2)
  // No permit was used in epoch 2, so the refusal is the plain one about the missing drain; the
  // clean drain of epoch 1 doesn't carry over.
  expect(() => gate.recover(2)).toThrow('before its current admissions are drained')
})

describe('final writes', () => {
  // The first two fail on kind and label, which are checked before the permit; the third has a
  // proper pair, but nothing was minted.
  test.each([
    ['canvas.delete', 'ipc.canvas.delete', 'unsupported final-write operation canvas.delete'],
    ['canvas.write', 'ipc.canvas.create', 'canvas.write does not match ipc.canvas.create'],
    ['canvas.create', 'ipc.canvas.create', 'does not match an active main-minted permit'],
  ])('%s under %s is refused', async (kind, label, message) => {
    const gate = createMainAuthoringGate()
    gate.beginPrecommit()
    await expect(gate.runFinalWrite(window, kind, label, async () => {})).rejects.toThrow(message)
  })

  test('need a closed gate', async () => {
    await expect(write(createMainAuthoringGate())).rejects.toThrow('current phase is open')
  })

  // The edges are 256 characters for the request and 2 ** 53 - 1 for the sender; 2 ** 53 is the
  // first integer past the safe range.
  test.each([
    [{ senderId: 1, requestId: 'x'.repeat(256) }, true],
    [{ senderId: 1, requestId: 'x'.repeat(257) }, false],
    [{ senderId: 1, requestId: '' }, false],
    [{ senderId: 1, requestId: 'a\tb' }, false],
    [{ senderId: 1, requestId: 'a\u007f' }, false],
    [{ senderId: 0, requestId: 'x' }, false],
    [{ senderId: 1.5, requestId: 'x' }, false],
    [{ senderId: 2 ** 53, requestId: 'x' }, false],
  ])('a permit for %j: %s', (binding, valid) => {
    const gate = createMainAuthoringGate()
    gate.beginPrecommit()
    const mint = () => gate.mintFinalWritePermit(1, binding)
    if (!valid) return expect(mint).toThrow(/permit (senderId|requestId) must be/)
    mint()
    expect(mint).toThrow('a final-write permit already exists for this sender and request')
  })
})

test.each([
  ['command-center', undefined],
  ['remote', "A Remote can't edit the canvas — author on the Ruvoded Center."],
  ['', expect.stringContaining('Station role is unset')],
] as const)('role "%s" may author: refusal %s', async (role, refusal) => {
  // Only `get` is supplied because the check reads nothing else of the service.
  const settings = { get: Effect.succeed({ station: { role } }) } as unknown as SettingsService['Service']
  const exit = await Effect.runPromiseExit(
    denyUnlessCommandCenterAuthorial.pipe(Effect.provideService(SettingsService, settings)),
  )
  if (refusal === undefined) expect(Exit.isSuccess(exit)).toBe(true)
  else expect(Exit.findErrorOption(exit)).toMatchObject({ value: { message: refusal } })
})
