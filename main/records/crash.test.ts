/*
 * Starts the writer as a process of its own, kills it at a random moment and then opens the same
 * database to check what was left. The writer tells a number only after its commit, so the last
 * number told is the least that the log must hold. All rounds share one database, so each writer
 * goes on from what the last kill left.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { Readable } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { isTerminalTaskState } from '../../shared/work/task-states.ts'
import { temporaryHome } from '../state/home.fixture.ts'
import { isWhole, openWork, storedRecords } from './work.fixture.ts'

const KILLS = 5

test('a kill in the middle of a write leaves whole records, without a gap', async () => {
  const path = join(temporaryHome(), 'state', 'orlend.db')
  let acknowledged = 0
  for (let kill = 0; kill < KILLS; kill++) {
    const last = await killedWriter(path)
    // Sequences go on across the rounds and every writer tells at least one record before its
    // kill, so the number must grow.
    expect(last).toBeGreaterThan(acknowledged)
    acknowledged = last

    const installation = openWork(path)
    const records = storedRecords(installation)
    const { tasks } = installation.run(installation.work.readSnapshot('factory', 'queue'))
    installation.close()
    // The kill can fall between a commit and its telling: the log may hold more than was told,
    // never less.
    expect(records.length).toBeGreaterThanOrEqual(acknowledged)
    expect(records.map(({ id }) => Number(id.seq))).toEqual(records.map((_, index) => index + 1))
    expect(records.every(isWhole)).toBe(true)
    // The rows say what the last fact of each task says, and when it ended.
    const told = records.flatMap(({ body }) => ('task' in body ? [[body.task!.id, body.task] as const] : []))
    // A repeated key in a Map keeps its first place but takes the last value: a task that was
    // created, claimed and completed stays where it was created, as completed.
    const latest = [...new Map(told).values()]
    expect(tasks.items).toEqual(
      latest.map((task) =>
        isTerminalTaskState(task.state) ? { ...task, endedAt: expect.any(String) } : task,
      ),
    )
  }
})

/** Answers the number of the last record that the writer told. */
async function killedWriter(path: string): Promise<number> {
  const program = join(import.meta.dirname, 'crash-writer.fixture.ts')
  const writer = spawn(process.execPath, [program, path], {
    stdio: ['ignore', 'inherit', 'inherit', 'pipe'],
  })
  // Listens before the lines are read, since an exit that nobody awaited yet would be missed and
  // the wait would never end.
  const exit = once(writer, 'exit')
  let last = 0
  let lines = 0
  const killAfter = 1 + Math.floor(Math.random() * 60)
  for await (const line of createInterface({ input: writer.stdio[3] as Readable })) {
    last = Number(line)
    // True for one line only, so the kill comes once. The loop then still reads what the pipe
    // holds, until it closes.
    if (++lines !== killAfter) continue
    await sleep(Math.random() * 3)
    writer.kill('SIGKILL')
  }
  // The second argument of the event is the signal. A writer that ended by itself fails here.
  expect((await exit)[1]).toBe('SIGKILL')
  return last
}
