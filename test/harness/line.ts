import { connect, createServer } from 'node:net'
import type { AddressInfo, Socket } from 'node:net'

/** A line to a port of this machine that is as long as a test wants it, and can be cut. */
export async function startLine(port: number) {
  const ends = new Set<Socket>()
  let delayMs = 0
  let isCut = false
  let silence: PromiseWithResolvers<void> | undefined
  let carried = 0
  const pass: Pass = (step) => (silence ? void silence.promise.then(step) : step())
  const server = createServer({ allowHalfOpen: true }, (near) => {
    if (isCut) return void near.destroy()
    const far = connect({ port, host: '127.0.0.1', allowHalfOpen: true })
    join(near, far, delayMs, pass)
    join(far, near, delayMs, pass)
    for (const end of [near, far]) {
      end.on('data', ({ length }: Buffer) => void (carried += length))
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
    /** In both directions, since the beginning. */
    bytesCarried: () => carried,
    /** Nothing arrives any more, and neither end is told. */
    fallSilent: () => void (silence ??= Promise.withResolvers()),
    mend: () => {
      isCut = false
      silence?.resolve()
      silence = undefined
    },
    /** How long a byte takes in each direction, on connections that are made from now on. */
    slowDown: (milliseconds: number) => void (delayMs = milliseconds),
    close: () => {
      server.close()
      cut()
    },
  }
}

type Pass = (step: () => void) => void

function join(from: Socket, to: Socket, delayMs: number, pass: Pass): void {
  const later: Pass = (step) => (delayMs === 0 ? pass(step) : void setTimeout(() => pass(step), delayMs))
  from.on('data', (bytes) => later(() => to.destroyed || to.write(bytes)))
  from.on('end', () => later(() => to.end()))
  from.on('error', () => {})
  from.on('close', () => later(() => to.destroy()))
}
