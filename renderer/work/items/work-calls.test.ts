/*
 * Checks that runWorkCanvasMutation saves a pending change of the canvas before it makes the work
 * call.
 */
import { expect, test } from 'vitest'
import { canvas, startPage, taskQueue } from '../../app/document/page.fixture.ts'

test('a queue that was drawn a moment ago is stored before it gets a task', async () => {
  const page = await startPage({ factory: canvas() })
  const { runWorkCanvasMutation } = await import('./work-calls.ts')
  page.addNode(taskQueue('queue'), { focus: false })
  // The operation reports which nodes are stored at the moment it runs. Its refusal ends the call
  // there, before any reload of the canvas.
  const answer = await runWorkCanvasMutation('factory', async () => {
    const ids = page.store.doc('factory').nodes.map(({ id }) => id)
    return { ok: false, code: 'invalid', message: `stored: ${ids}` }
  })
  expect(answer).toMatchObject({ message: 'stored: queue' })
})
