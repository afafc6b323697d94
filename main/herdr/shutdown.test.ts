/*
 * Checks how the parts of herdr are ended when the application quits: failures are collected and
 * not thrown, waiting has a limit, and a second drain can end what the first left open. The clock
 * is real here, so the waits are short.
 */
import { expect, test } from 'vitest'
import {
  awaitHerdrPromiseFixedPoint,
  cleanHerdrComponentReceipt,
  makeBoundedRemoteClose,
} from './receipts.ts'
import { createHerdrRemoteScopeShutdownTracker, createHerdrShutdownController } from './shutdown.ts'

const clean = { beginShutdown: () => {}, drainOnQuit: async () => cleanHerdrComponentReceipt() }
const fail = () => {
  throw new Error('broken')
}

test('a part that fails keeps no other from ending, and is named', async () => {
  let isWell = false
  const ended: string[] = []
  const controller = createHerdrShutdownController({
    streams: { ...clean, beginShutdown: fail },
    mirrors: {
      beginShutdown: () => ended.push('mirrors'),
      drainOnQuit: async () => (isWell ? cleanHerdrComponentReceipt() : fail()),
    },
  })
  const receipt = await controller.drainOnQuit()
  expect(ended).toEqual(['mirrors'])
  // The failed drain of mirrors makes up the 1 retained. The failed cut of streams adds a cause
  // without a count, since its drain went well.
  expect(receipt).toMatchObject({
    clean: false,
    retained: 1,
    causes: [
      { component: 'streams', code: 'admission-cut-failed', message: 'broken' },
      { component: 'mirrors', code: 'component-drain-failed', message: 'broken' },
    ],
    server: { excluded: true },
  })
  isWell = true
  // The cut is not tried a second time, so its cause stays in the later receipt.
  expect(await controller.drainOnQuit()).toMatchObject({ retained: 0, causes: [{ component: 'streams' }] })
})

test('what is begun while the others are waited for is waited for too', async () => {
  const running = new Set<Promise<unknown>>()
  const begin = (then?: () => void) => {
    const operation = new Promise<void>((done) => setTimeout(done, 5))
    running.add(operation)
    // The next operation is added before this one is removed, so the set is not empty between
    // them. The chain of three takes about 15 ms.
    void operation.then(() => {
      then?.()
      running.delete(operation)
    })
  }
  begin(() => begin(() => begin()))
  expect(await awaitHerdrPromiseFixedPoint(() => [...running], 1000)).toBe(true)
  expect(running.size).toBe(0)
  expect(await awaitHerdrPromiseFixedPoint(() => [new Promise(() => {})], 5)).toBe(false)
})

test('a close is begun once, and its end is heard of however late it comes', async () => {
  const closing = Promise.withResolvers<void>()
  let closes = 0
  const close = makeBoundedRemoteClose(() => {
    closes++
    return closing.promise
  }, 5)
  // The limit ends the waiting, not the close itself, which the second call joins.
  expect(await close()).toEqual({ status: 'timed-out', timeoutMs: 5 })
  closing.resolve()
  expect(await close()).toEqual({ status: 'closed' })
  expect(closes).toBe(1)
})

test('a forward that would not close is closed again', async () => {
  const tracker = createHerdrRemoteScopeShutdownTracker(50)
  let attempts = 0
  // attempts++ gives 0 on the first call, which fails, and 1 on the second, which closes.
  tracker.registerScope(async () =>
    attempts++ ? { status: 'closed' } : { status: 'failed', message: 'no answer' },
  )
  expect(await tracker.drainOnQuit()).toMatchObject({
    retained: 1,
    causes: [{ code: 'mirror-forward-close-failed', message: 'no answer' }],
  })
  expect(await tracker.drainOnQuit()).toMatchObject({ clean: true })
})
