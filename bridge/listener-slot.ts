/** Room for one listener, and for the one request that waits until it comes. */
export function createListenerSlot<Listener, Request>(
  deliver: (listener: Listener, request: Request) => void,
) {
  let current: Listener | undefined
  let waiting: Request | undefined

  const serve = () => {
    if (current === undefined || waiting === undefined) return
    const request = waiting
    waiting = undefined
    deliver(current, request)
  }

  return {
    /** Replaces a request that still waits. */
    offer(request: Request): void {
      waiting = request
      serve()
    },
    /** Keeps the request for the next listener, also when there is one now. */
    holdForNext(request: Request): void {
      waiting = request
    },
    waiting: () => waiting,
    register(listener: Listener): () => void {
      current = listener
      serve()
      return () => {
        if (current === listener) current = undefined
      }
    },
  }
}
