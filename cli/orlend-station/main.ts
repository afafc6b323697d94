import { connect } from 'node:net'
import { homedir } from 'node:os'
import {
  resolveStationControlHome,
  STATION_HUNG_UP,
  STATION_NOT_RUNNING,
  STATION_PROTOCOL_NEGOTIATION_ARG,
  stationControlSocketPath,
} from '../../shared/station/control-socket.ts'

/** Tells the other side that this program is too old for what it was asked. */
const UNKNOWN_ARGUMENT = 64

const args = process.argv.slice(2)
if (args.length > 0 && args.join(' ') !== STATION_PROTOCOL_NEGOTIATION_ARG) {
  console.error(`usage: orlend-station [${STATION_PROTOCOL_NEGOTIATION_ARG}]`)
  process.exitCode = UNKNOWN_ARGUMENT
} else {
  relay(stationControlSocketPath(resolveStationControlHome(homedir(), undefined, process.env)))
}

/** Lets another station speak with the one of this machine. It ends when both have said everything. */
function relay(path: string): void {
  const socket = connect(path)
  let isAskedToEnd = false
  let wasReached = false
  const fail = (message: string) => {
    console.error(message)
    process.exitCode = 1
    process.stdin.destroy()
    socket.destroy()
  }
  process.stdin.once('end', () => (isAskedToEnd = true)).pipe(socket)
  socket.pipe(process.stdout)
  socket.once('connect', () => (wasReached = true))
  socket.once('end', () => isAskedToEnd || fail(STATION_HUNG_UP))
  socket.once('error', ({ message }) =>
    fail(wasReached ? STATION_HUNG_UP : `${STATION_NOT_RUNNING}: ${message}`),
  )
  process.stdout.once('error', () => fail('Nobody listens any more.'))
}
