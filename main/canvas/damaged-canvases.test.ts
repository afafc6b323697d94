/*
 * Spoils rows of a canvas database and checks what the canvas service still shows, refuses,
 * carries along and restores. The tests share the variable `canvases`: it is opened before each
 * test, replaced by `restart` and discarded at the end. Damage done inside `restart` falls between
 * closing and reopening the same home, so the service meets it when it starts; damage done outside
 * meets a running service. The helpers write and read through the service, while `headRow` and
 * `changeWord` go to the stored rows directly.
 */
import { writeFileSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { Effect } from 'effect'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CanvasDoc, TextNode } from '../../shared/canvas/types.ts'
import { StateEngine } from '../state/index.ts'
import { openCanvases } from './canvases.fixture.ts'
import { revisionOf } from './generations.ts'

let canvases: Awaited<ReturnType<typeof openCanvases>>
beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  canvases = await openCanvases()
})
afterEach(async () => {
  vi.restoreAllMocks()
  await canvases.discard()
})

/**
 * The single node makes its text all that differs between two states, so `said` can tell them
 * apart by one word.
 */
const saying = (text: string): CanvasDoc => ({
  nodes: [{ id: 'n', type: 'text', x: 0, y: 0, width: 10, height: 10, text }],
  edges: [],
})
/**
 * With a `revision` the write holds only while the canvas still has that revision; otherwise it is
 * rejected as a conflict.
 */
const write = (name: string, text: string, revision?: string) =>
  canvases.run(canvases.service.write(name, saying(text), revision))
const said = async (name: string) =>
  ((await canvases.run(canvases.service.read(name))).doc.nodes[0] as TextNode | undefined)?.text
/**
 * A whole canvas has the value undefined, a damaged one "whole before" or "in parts". The keys
 * keep the order of the service's list.
 */
const listed = async () =>
  Object.fromEntries((await canvases.run(canvases.service.list)).map((one) => [one.name, one.damaged]))

/**
 * `meanwhile` has to run after the close and before the reopening, so that no running service can
 * answer from memory or repair the row first. A caller must take `run` and `service` from
 * `canvases` after this, as the old object is closed.
 */
async function restart(meanwhile = (): unknown => undefined): Promise<void> {
  await canvases.close()
  meanwhile()
  canvases = await openCanvases(canvases.home)
  await canvases.run(canvases.service.start)
}

/**
 * SQL looks the head up each time a statement runs, so the same condition follows the head to
 * later generations.
 */
const HEAD = 'generation = (SELECT generation FROM canvas_head)'
/** As a bad disk would do it, or somebody with an editor. */
const changeWord = (name: string, where = HEAD) =>
  canvases.tamper(
    `UPDATE canvas_generation_documents SET body = replace(body, 'second', 'spoilt') WHERE name = '${name}' AND ${where}`,
  )
/**
 * Gives the row as stored, unchecked, or undefined when the head has none for this name.
 */
const headRow = (name: string) =>
  canvases.tamper(
    `SELECT body, sha256 FROM canvas_generation_documents WHERE name = '${name}' AND ${HEAD}`,
  )[0]

test('it locks no other canvas, is carried on unread, and comes back as it last was whole', async () => {
  await write('plan', 'first')
  const { revision } = await write('plan', 'second')
  // Only the body changes and the stored hash stays, so the hash check fails for generation 2.
  // Generation 1 still holds "first" whole.
  await restart(() => changeWord('plan'))
  const spoilt = headRow('plan')
  const { run, service } = canvases

  expect(await listed()).toEqual({ plan: 'whole before' })
  await write('other', 'more')
  await run(service.remove('other'))
  await write('other', 'again')
  // Each of the three commits made a new head, so an equal row there means that the damaged body
  // and hash were copied and not replaced by the readable "first".
  expect(headRow('plan')).toEqual(spoilt)
  expect(await said('plan')).toBe('first')
  const { documents } = await run(service.authoritySnapshot)
  expect(documents.get('plan')).toEqual(saying('first'))
  const refusal = 'canvas "plan" is damaged; restore it first'
  await expect(write('plan', 'third')).rejects.toThrow(refusal)
  await expect(run(service.mutate('plan', (doc) => doc))).rejects.toThrow(refusal)
  expect(await run(service.doctor)).toMatchObject({ status: 'error', detail: refusal })

  await run(service.restore('plan'))
  expect(await said('plan')).toBe('first')
  await restart()
  expect(await listed()).toEqual({ other: undefined, plan: undefined })
  expect(await said('plan')).toBe('first')
  // This revision belongs to "second", but the restored canvas stands at "first". The same write
  // without a revision goes through.
  await expect(write('plan', 'third', revision)).rejects.toThrow('revision conflict')
  await write('plan', 'third')
})

test('what only a newer version understands is told as such, and waits for it', async () => {
  await write('plan', 'first')
  await write('plan', 'second')
  await write('other', 'second')
  // The additional field makes decoding fail although the hash fits the body. That pair is what
  // `isOfNewerVersion` looks for.
  const newer = `${JSON.stringify({ ...saying('second'), layers: 2 })}\n`
  await restart(() => {
    canvases.tamper(
      `UPDATE canvas_generation_documents SET body = '${newer}', sha256 = '${revisionOf(newer)}' WHERE name = 'plan' AND ${HEAD}`,
    )
    // Here the hash no longer fits the body, so this one counts as plain damage.
    changeWord('other')
  })
  expect(await canvases.run(canvases.service.list)).toMatchObject([
    { name: 'other', isOfNewerVersion: false },
    { name: 'plan', isOfNewerVersion: true },
  ])
  await write('third', 'more')
  expect(headRow('plan')).toEqual({ body: newer, sha256: revisionOf(newer) })
})

test('what was stored again since its last change is restored without a loss', async () => {
  await write('plan', 'second')
  // This commit stores "plan" a second time, in generation 2. Spoiling the head therefore leaves
  // the same text whole in generation 1.
  await write('other', 'more')
  await restart(() => changeWord('plan'))
  expect(await said('plan')).toBe('second')
  await canvases.run(canvases.service.restore('plan'))
  await restart()
  expect(await listed()).toEqual({ other: undefined, plan: undefined })
  expect(await said('plan')).toBe('second')
})

test('what another program damages while this one runs is stored anew from memory', async () => {
  await write('other', 'more')
  await write('plan', 'second')
  // First one word in the head's row is changed, then all rows of the head are deleted. Reading
  // must give "second" at once in both cases; the stored row may follow later, hence the polling.
  for (const damage of [
    () => changeWord('plan'),
    () => canvases.tamper(`DELETE FROM canvas_generation_documents WHERE ${HEAD}`),
  ]) {
    damage()
    expect(await said('plan')).toBe('second')
    await vi.waitFor(() => expect(headRow('plan')?.['body']).toContain('second'), 10_000)
  }
  await restart()
  expect(await listed()).toEqual({ other: undefined, plan: undefined })
  expect(await said('plan')).toBe('second')
})

test.each([[[]], [['first']]])(
  'a state that only a backup has whole comes from there, not %j',
  async (older) => {
    // The new, empty canvas is a whole state as well. With no older text it is the only one left
    // here after the damage, and it must not win over the backup's "second".
    await canvases.run(canvases.service.create('plan'))
    for (const text of older) await write('plan', text)
    await write('plan', 'second')
    // Three backups are made: the first stays whole, the second is overwritten with plain text,
    // and the third has "second" spoilt in all its generations. Only the first can help, so the
    // search has to get past the others.
    const backUp = () => canvases.run(StateEngine.use((state) => state.backup()))
    await backUp()
    writeFileSync((await backUp()).path, 'A backup may be damaged, too.')
    const { path } = await backUp()
    {
      // `using` closes the database at the end of the block, before the service goes on.
      using late = new DatabaseSync(path)
      late.exec(`UPDATE canvas_generation_documents SET body = replace(body, 'second', 'spoilt')`)
    }
    await write('other', 'more')
    // The condition "true" spoils each generation of "plan" that says "second", not just the head,
    // so no local state has that text whole.
    await restart(() => changeWord('plan', 'true'))
    expect(await listed()).toEqual({ other: undefined, plan: 'whole before' })
    await canvases.run(canvases.service.restore('plan'))
    await restart()
    expect(await said('plan')).toBe('second')
  },
)

test.each([
  ['a changed word', `replace(body, 'second', 'spoilt')`, 'spoilt'],
  ['no canvas any more', `'{'`, undefined],
])('without a whole state that holds anything it shows what can be made out: %s', async (_, body, text) => {
  // Changing the word leaves this empty generation whole, yet the legible "spoilt" is preferred to
  // it. The body "{" spoils this generation too, and what remains is a canvas without nodes, whose
  // text is undefined.
  await canvases.run(canvases.service.create('plan'))
  await write('plan', 'second')
  await restart(() => canvases.tamper(`UPDATE canvas_generation_documents SET body = ${body}`))
  expect(await listed()).toEqual({ plan: 'in parts' })
  await canvases.run(canvases.service.restore('plan'))
  await restart()
  expect(await listed()).toEqual({ plan: undefined })
  expect(await said('plan')).toBe(text)
})

test('its last whole state stays, however many generations come after it', async () => {
  await write('plan', 'first')
  await write('plan', 'second')
  await restart(() => changeWord('plan'))
  // The writes bring the head from generation 2 to 207. The newest 200 are then 8 to 207, and
  // generation 1 stays besides them because "plan" is whole there.
  for (let time = 0; time < 205; time++) await write('other', String(time))
  const oldest = () =>
    canvases.tamper(
      'SELECT generation + 0 AS generation, name FROM canvas_generation_documents ORDER BY generation + 0 LIMIT 2',
    )
  const left = [
    { generation: 1, name: 'plan' },
    { generation: 8, name: 'other' },
  ]
  await vi.waitFor(() => expect(oldest()).toEqual(left), 20_000)
  await restart()
  // Gives a cleanup after the start time to run, so that the next check would notice if it took
  // generation 1.
  await canvases.run(Effect.sleep(50))
  expect(oldest()).toEqual(left)
  await canvases.run(canvases.service.restore('plan'))
  expect(await said('plan')).toBe('first')
})

test.each([
  ['its row', `DELETE FROM canvas_generation_documents WHERE name = 'plan' AND ${HEAD}`, []],
  [
    'its name',
    `UPDATE canvas_generation_documents SET name = 'plant' WHERE name = 'plan' AND ${HEAD}`,
    ['plant'],
  ],
  ['its place in the count', `UPDATE canvas_generations SET document_count = 9 WHERE ${HEAD}`, []],
  [
    'all of its name',
    `UPDATE canvas_generation_documents SET name = 'Plan!' WHERE name = 'plan' AND ${HEAD}`,
    [],
  ],
])('a canvas that has lost %s is there again', async (_, damage, others) => {
  await write('plan', 'first')
  await write('other', 'more')
  await restart(() => canvases.tamper(damage))
  // Comparing the keys as a list checks their order too. A row renamed to "plant" stays as a
  // canvas of its own, while "Plan!" is no canonical name and is passed over.
  expect(Object.keys(await listed())).toEqual(['other', 'plan', ...others])
  expect(await said('plan')).toBe('first')
  // As every start does.
  await canvases.run(canvases.service.ensureSeed)
  expect(headRow('plan')).toBeDefined()
  await restart()
  expect(Object.keys(await listed())).toEqual(['other', 'plan', ...others])
  expect(await said('plan')).toBe('first')
})
