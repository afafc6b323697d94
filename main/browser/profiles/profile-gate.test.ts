/*
 * Leads one profile through the gate's states, from open to quiescing and back, then to deleted
 * and open again, and checks its tickets and blocks on the way.
 */
import { expect, test } from 'vitest'
import { makeBrowserProfileGate } from './profile-gate.ts'

test('whatever was admitted before a wipe is out, however the wipe ends', () => {
  const gate = makeBrowserProfileGate()
  const early = gate.snapshot('work')!
  const begun = gate.begin('work')
  if (!begun.ok) throw new Error(begun.code)
  expect([gate.isCurrent(early), gate.snapshot('work'), gate.disposition('work')]).toEqual([
    false,
    undefined,
    'quiescing',
  ])
  expect([gate.begin('work'), gate.markCreated('work')]).toEqual([
    { ok: false, code: 'busy' },
    { ok: false, code: 'busy' },
  ])
  // A copy with equal fields is not the block that was handed out, so it ends nothing.
  expect(gate.commitDeleted({ ...begun.data })).toBe(false)
  expect(gate.cancelBeforeMutation(begun.data)).toBe(true)
  expect([gate.isCurrent(early), gate.snapshot('work')]).toEqual([false, { profile: 'work', epoch: 1n }])

  const again = gate.begin('work')
  expect(again.ok && [gate.commitDeleted(again.data), gate.commitDeleted(again.data)]).toEqual([true, false])
  expect(gate.begin('work')).toEqual({ ok: false, code: 'deleted' })
  // The first begin made the epoch 1, the second 2, and the new creation makes it 3.
  expect(gate.markCreated('work')).toEqual({ ok: true, data: { profile: 'work', epoch: 3n } })
  // A profile the gate has not met yet counts as open at epoch 0.
  expect(gate.isCurrent({ profile: 'personal', epoch: 0n })).toBe(true)
})
