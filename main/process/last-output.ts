import type { Socket } from 'node:net'

const LONGEST_WAIT_MS = 2000
/** A round brings a few KB. In so many there is everything that a terminal can hold, however long each one takes. */
const LEAST_ROUNDS = 20

/**
 * The library closes a terminal a moment after its program has ended, read or not: a busy main process would lose the
 * last output. Here the close waits until nothing more arrives. A job that the program left behind may print for ever,
 * so the wait has an end.
 */
export function readBeforeClose(socket: Socket): void {
  const destroy = socket.destroy.bind(socket)
  let deadline: number | undefined
  let rounds = 0
  let arrived = false
  socket.on('data', () => (arrived = true))

  socket.destroy = (error) => {
    if (error !== undefined) return destroy(error)
    if (deadline !== undefined) return socket
    deadline = performance.now() + LONGEST_WAIT_MS
    // Each round of the event loop reads what is there before it comes to its immediates.
    const closeWhenQuiet = () => {
      const isLate = ++rounds > LEAST_ROUNDS && performance.now() > deadline!
      if (!arrived || isLate) return void destroy()
      arrived = false
      setImmediate(closeWhenQuiet)
    }
    arrived = true
    // The output may be held. Held from now on, it would be lost.
    socket.resume()
    socket.pause = () => socket
    setImmediate(closeWhenQuiet)
    return socket
  }
}
