/*
 * Runs four checks on a fake clock, two silent, one failing and one working, and expects their
 * rows in the order of the checks.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { runChecks } from './checks.ts'

test('a service that fails or stays silent gets a row, and holds up no other', async () => {
  const good = { id: 'usage', label: 'Usage', status: 'ok', detail: 'works' } as const
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const rows = vi.fn()
  void runChecks(
    [
      { name: 'kernel', run: () => new Promise(() => {}) },
      { name: 'codex', run: () => Promise.reject(new Error('spawn codex ENOENT')) },
      { name: 'settings', run: () => new Promise(() => {}) },
      { name: 'usage', run: async () => good },
    ],
    200,
  ).then(rows)
  // Both silent checks must run out within the same 200 ms; limits that ran one after the other
  // would need 400, and no rows would be there yet.
  await vi.advanceTimersByTimeAsync(200)
  expect(rows).toHaveBeenCalledWith([
    { id: 'kernel', label: 'kernel', status: 'error', detail: 'gave no answer within 0.2 seconds' },
    { id: 'codex', label: 'codex', status: 'error', detail: 'spawn codex ENOENT' },
    expect.objectContaining({ id: 'settings', status: 'error' }),
    good,
  ])
})
