import { readFileSync } from 'node:fs'
import { accept, openStations } from './replication.fixture.ts'

// Takes in a report and dies with its last record.
const [home, file] = process.argv.slice(2)
const batch = JSON.parse(readFileSync(file!, 'utf8'))
const { center } = openStations(home!)
const last = batch.records.at(-1).id.seq
center.run(
  accept(center, batch, {
    authorizeFact: ({ id }) => {
      if (id.seq === last) process.kill(process.pid, 'SIGKILL')
      return { _tag: 'admitted' }
    },
  }),
)
