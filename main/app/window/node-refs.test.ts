/*
 * Checks which node reference reaches the page, and when, by running the ingress and its delivery
 * to a window on a fake desktop. The delivery tests queue addresses, open the ingress and simulate
 * page loads in varying order, because a reference has to wait for both the canvases and a trusted
 * page. They then read what was sent to the page, what was logged and what the operator was told.
 * Trust is state outside the test's own objects, so it is cleared after each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { NodeRef } from '../../../shared/canvas/types.ts'
import { IPC_CHANNELS } from '../../../shared/ipc/channels.ts'
import { setTrustedMainWebContents } from '../../ipc/trusted-sender.ts'
import { FakeDesktop } from './desktop.fixture.ts'
import { deliverNodeRefs, latestNodeRefUri, makeNodeRefIngress, type NodeRefOpened } from './node-refs.ts'

const uri = (nodeId: string) => `orlend://canvas/factory?node=${nodeId}`
/**
 * `setImmediate` fires after the pending promise callbacks, so a lookup that settles at once has
 * been through `activate` and its result sent by then.
 */
const settle = () => new Promise((resolve) => setImmediate(resolve))

let log: string[]
beforeEach(() => {
  log = []
  vi.spyOn(console, 'error').mockImplementation((line: string) => void log.push(line))
})
afterEach(() => {
  vi.restoreAllMocks()
  setTrustedMainWebContents()
})

/**
 * The default lookup answers with the reference's own address as key. The ingress compares the two
 * and treats a different key as not found.
 */
function application(resolve = async ({ nodeId }: NodeRef) => ({ key: uri(nodeId) })) {
  const tell = vi.fn()
  const ingress = makeNodeRefIngress(resolve, tell)
  const desktop = new FakeDesktop()
  const window = desktop.openWindow()
  const { contents } = window
  const present = vi.fn()
  deliverNodeRefs(window, ingress, desktop.channels, present)
  return {
    ingress,
    desktop,
    window,
    contents,
    present,
    tell,
    async load() {
      contents.emit('did-start-loading')
      // Trust has to be set before `did-finish-load`, since the handler of that event connects no
      // untrusted page.
      setTrustedMainWebContents(contents, { allows: () => true })
      contents.emit('did-finish-load')
      await settle()
    },
    opened: () => contents.sentOn(IPC_CHANNELS.nodeRefOpened) as NodeRefOpened[],
    acknowledge: (id: string) => desktop.receive(contents, IPC_CHANNELS.nodeRefOpenedAck, id),
  }
}

test('the last reference before start-up is shown once the canvases and the page are there', async () => {
  const { ingress, load, opened, present } = application()
  ingress.queueNodeRefUri(uri('a'))
  ingress.queueNodeRefUri(uri('b'))
  await load()
  // The ingress already holds `b`, which replaced `a`, but looks nothing up before `open`.
  expect(opened()).toEqual([])
  ingress.open()
  await settle()
  expect(opened()).toEqual([
    { ref: uri('b'), canvasName: 'factory', nodeId: 'b', deliveryId: expect.any(String) },
  ])
  expect(present).toHaveBeenCalledOnce()
})

test('a reload sends it again under a new id, until that id is acknowledged', async () => {
  const { ingress, load, opened, acknowledge } = application()
  ingress.open()
  ingress.queueNodeRefUri(uri('a'))
  await load()
  await load()
  const [first, second, ...more] = opened()
  expect(more).toEqual([])
  expect(second!.deliveryId).not.toBe(first!.deliveryId)
  // The second load gave the reference a new id, so the first one matches nothing any more and the
  // third load sends again.
  acknowledge(first!.deliveryId)
  await load()
  expect(opened()).toHaveLength(3)
  acknowledge(opened()[2]!.deliveryId)
  await load()
  expect(opened()).toHaveLength(3)
})

test('a newer reference wins over one that is still being looked up, without a word', async () => {
  const slow = Promise.withResolvers<{ key: string }>()
  const { ingress, load, opened } = application(async ({ nodeId }) =>
    nodeId === 'slow' ? slow.promise : { key: uri(nodeId) },
  )
  ingress.open()
  await load()
  ingress.queueNodeRefUri(uri('slow'))
  ingress.queueNodeRefUri(uri('b'))
  await settle()
  // By now `b` is the active delivery, so the failed lookup returns before it logs or tells
  // anything.
  slow.reject(new Error('gone'))
  await settle()
  expect(opened().map(({ nodeId }) => nodeId)).toEqual(['b'])
  expect(log).toEqual([])
})

// The first address is refused by the parser and never looked up. The other two parse, but one
// lookup throws and the other answers with the key of `other`, which differs from the address
// asked for.
test.each<[string, string, 'invalid' | 'unresolved']>([
  ['another spelling', 'orlend://canvas/factory?node=%61', 'invalid'],
  ['a missing node', uri('missing'), 'unresolved'],
  ['a node found under another name', uri('renamed'), 'unresolved'],
])('%s is refused, and nothing older is shown in its place', async (_name, refused, code) => {
  const { ingress, load, opened, tell } = application(async ({ nodeId }) => {
    if (nodeId === 'missing') throw new Error('no such node')
    return { key: uri(nodeId === 'renamed' ? 'other' : nodeId) }
  })
  ingress.open()
  ingress.queueNodeRefUri(uri('a'))
  ingress.queueNodeRefUri(refused)
  await settle()
  await load()
  expect(opened()).toEqual([])
  expect(log).toEqual([`[node-ref] locator rejected (${code})`])
  // A failed lookup is shown to the operator, a malformed address is merely logged.
  expect(tell).toHaveBeenCalledTimes(code === 'unresolved' ? 1 : 0)
})

test('nothing is delivered after the end of deliveries', async () => {
  const { ingress, load, opened } = application()
  ingress.open()
  ingress.queueNodeRefUri(uri('a'))
  ingress.close()
  // This load connects a page again, yet `close` has dropped `a`, and `b` stops at the readiness
  // check.
  await load()
  ingress.queueNodeRefUri(uri('b'))
  await settle()
  expect(opened()).toEqual([])
})

test('the last reference of a command line counts', () => {
  // The last argument does not parse as a reference, so the search from the end goes on to `b`.
  expect(latestNodeRefUri(['--flag', uri('a'), uri('b'), 'orlend://canvas/Factory?node=c'])).toBe(uri('b'))
  expect(latestNodeRefUri(['--flag'])).toBeUndefined()
})
