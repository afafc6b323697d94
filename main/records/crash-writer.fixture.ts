import { writeSync } from 'node:fs'
import { seatOf } from '../../shared/canvas/fixtures.ts'
import type { Committed } from './work-repository.ts'
import { newTask, openWork, sinkOf } from './work.fixture.ts'

// Takes task after task through its life and tells the number of each record once it is committed, until it is killed.
// It waits when nobody reads: that would fail on the usual output as soon as a thread has started.
const { work, run, basis } = openWork(process.argv[2]!)
const at = { sink: sinkOf('queue'), basis: basis() }
const tell = ({ record }: Committed<unknown>) => writeSync(3, `${record.id.seq}\n`)

const { items } = run(work.readSnapshot(at.sink.canvasName, at.sink.nodeId)).tasks
for (const { id, state } of items) {
  if (state === 'working') tell(run(work.transitionTask({ ...at, taskId: id, state: 'failed' })))
}
for (let number = items.length; ; number++) {
  const taskId = `task-${String(number).padStart(6, '0')}`
  tell(run(work.createTask({ ...at, task: newTask(taskId) })))
  tell(run(work.claimLocalTask({ ...at, taskId, actor: seatOf('agent') })))
  tell(run(work.transitionTask({ ...at, taskId, state: 'completed' })))
}
