/*
 * Checks which generations keep their documents: the newest 200 and, among older ones, the last of
 * each day. The same must hold after a restart that finds surplus documents.
 */
import { expect, test, vi } from 'vitest'
import { openCanvases } from './canvases.fixture.ts'

const note = { id: 'n', type: 'text', x: 0, y: 0, width: 10, height: 10 } as const

test('old generations keep their documents for the last one of each day', async () => {
  let canvases = await openCanvases()
  const write = async (times: number) => {
    for (let time = 0; time < times; time++) {
      // A new text each time, as a write that changes nothing would make no new generation.
      const text = String(Math.random())
      await canvases.run(canvases.service.write('plan', { nodes: [{ ...note, text }], edges: [] }))
    }
  }
  const withDocuments = () =>
    canvases
      .tamper(
        'SELECT generation AS number FROM canvas_generation_documents ORDER BY length(generation), generation',
      )
      .map(({ number }) => Number(number))
  // One creation, 14 writes and 200 writes make 215 generations, so the newest 200 are 16 to 215.
  const newest = Array.from({ length: 200 }, (_, index) => 16 + index)

  await canvases.run(canvases.service.create('empty'))
  await write(14)
  // Generations 5 and 10 become the last of their days. Those from 11 to 15 share their day with
  // newer ones and lose their documents.
  canvases.tamper(`UPDATE canvas_generations SET created_at = '2026-01-01T23:59' WHERE generation + 0 <= 5`)
  canvases.tamper(
    `UPDATE canvas_generations SET created_at = '2026-01-02T00:01' WHERE generation + 0 BETWEEN 6 AND 10`,
  )
  await write(200)
  await vi.waitFor(() => expect(new Set(withDocuments())).toEqual(new Set([5, 10, ...newest])))
  // Only documents are removed; the rows of the generations themselves remain.
  expect(canvases.tamper('SELECT count(*) AS count FROM canvas_generations')).toEqual([{ count: 215 }])

  // As an application leaves them that was killed, or one that kept everything.
  canvases.tamper(`INSERT INTO canvas_generation_documents
    SELECT number.value, name, body, sha256, modified_at FROM json_each('[1, 2, 9, 11]') AS number, canvas_generation_documents
    WHERE generation = '5'`)
  await canvases.close()
  canvases = await openCanvases(canvases.home)
  await canvases.run(canvases.service.start)
  await vi.waitFor(() => expect(new Set(withDocuments())).toEqual(new Set([5, 10, ...newest])), 5000)
  await canvases.discard()
})
