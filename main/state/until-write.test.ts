/*
 * Checks when a remembered query is run again, by counting the calls of the wrapped function while
 * rows are added in two different ways.
 */
import { Effect } from 'effect'
import { expect, test, vi } from 'vitest'
import { openTemporaryState, tamper, write } from './home.fixture.ts'
import type { StateReader } from './state-engine.ts'
import { untilWrite } from './until-write.ts'

test('reads again after each write, whoever made it', () => {
  const state = openTemporaryState()
  const count = vi.fn((db: StateReader) => db.all('SELECT * FROM kernel_armed_regions').length)
  const remembered = untilWrite(count)
  const read = () => Effect.runSync(state.engine.read('test', remembered))
  const arm = (region: string) =>
    `INSERT INTO kernel_armed_regions (canvas_name, region_id, armed_at) VALUES ('factory', '${region}', 'now')`

  // Reads come in pairs: the first may have to query, the second has to be answered from memory.
  expect([read(), read()]).toEqual([0, 0])
  write(state.engine, arm('a'))
  expect([read(), read()]).toEqual([1, 1])
  tamper(state.path, (database) => database.exec(arm('b')))
  expect([read(), read()]).toEqual([2, 2])
  // Six reads, but three queries: one at the start and one after each of the two writes.
  expect(count).toHaveBeenCalledTimes(3)
})
