import { connect, createServer } from 'node:net'
import type { AddressInfo, Socket } from 'node:net'

/** A line to a port of this machine that is as long as a test wants it, and can be cut. */
export async function startLine(port: number) {
  const ends = new Set<Socket>()
  let delayMs = 0
  let isCut = false
  const server = createServer({ allowHalfOpen: true }, (near) => {
    if (isCut) return void near.destroy()
    const far = connect({ port, host: '127.0.0.1', allowHalfOpen: true })
    join(near, far, delayMs)
    join(far, near, delayMs)
    for (const end of [near, far]) {
      ends.add(end.setNoDelay())
      end.once('close', () => ends.delete(end))
    }
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const cut = () => {
    isCut = true
    ends.forEach((end) => end.destroy())
  }
  return {
    port: (server.address() as AddressInfo).port,
    cut,
    mend: () => void (isCut = false),
    /** How long a byte takes in each direction, on connections that are made from now on. */
    slowDown: (milliseconds: number) => void (delayMs = milliseconds),
    close: () => {
      server.close()
      cut()
    },
  }
}

function join(from: Socket, to: Socket, delayMs: number): void {
  const later = (step: () => void) => (delayMs === 0 ? step() : void setTimeout(step, delayMs))
  from.on('data', (bytes) => later(() => to.destroyed || to.write(bytes)))
  from.on('end', () => later(() => to.end()))
  from.on('error', () => {})
  from.on('close', () => later(() => to.destroy()))
}
