import { afterAll, afterEach, beforeEach } from 'vitest'

/**
 * What `open` makes serves all tests of a file. After one that failed everything is made anew: neither its second try nor
 * the next test finds what it has left behind.
 */
export function forAllTests(open: (things: AsyncDisposableStack) => Promise<void>): void {
  let opened: AsyncDisposableStack | undefined
  const close = async () => {
    const things = opened
    opened = undefined
    await things?.disposeAsync()
  }
  beforeEach(async () => {
    if (opened) return
    await using things = new AsyncDisposableStack()
    await open(things)
    opened = things.move()
  })
  afterEach(async ({ task }) => {
    if (task.result?.state === 'fail') await close()
  })
  afterAll(close)
}
