import { expect, test } from 'vitest'
import { canvas, startPage, taskQueue } from '../../app/document/test-page.ts'

test('a queue that was drawn a moment ago is stored before it gets a task', async () => {
  const page = await startPage({ factory: canvas() })
  const { runWorkCanvasMutation } = await import('./work-calls.ts')
  page.addNode(taskQueue('queue'), { focus: false })
  const answer = await runWorkCanvasMutation('factory', async () => {
    const ids = page.store.doc('factory').nodes.map(({ id }) => id)
    return { ok: false, code: 'invalid', message: `stored: ${ids}` }
  })
  expect(answer).toMatchObject({ message: 'stored: queue' })
})

test('what the database says of itself is told in plain words', async () => {
  await startPage({ factory: canvas() })
  const { runWorkCanvasMutation } = await import('./work-calls.ts')
  const answer = { ok: false, code: 'invalid', message: 'database is locked' } as const
  expect(await runWorkCanvasMutation('factory', async () => answer)).toMatchObject({
    message: 'Another program is using the database. Try again in a moment.',
  })
})
