/*
 * Tests the page's terminal calls with fake windows but a real plane and real programs. Each test
 * opens a page and asks for session b, which runs cat; the events pushed to a page are collected
 * in an array. The tests follow a lease as it is used, taken over, released and lost with its
 * page.
 */
import { afterAll, beforeEach, expect, it, vi } from 'vitest'
import type { PageContents } from '../../platform/index.ts'
import type { TerminalAttachResult, TermHostEvent } from '../../shared/ipc/records/terminal.ts'
import { FakeDesktop } from '../app/window/desktop.fixture.ts'
import { createAppProcessPlane } from '../process/app-process-plane.ts'
import { until } from '../process/testing/running.ts'
import { LocalSessionHost } from './session-host.ts'
import { TermPlane } from './term-plane.ts'
import { terminalCalls } from './terminal-calls.ts'

const processes = createAppProcessPlane({ termGraceMs: 300 })
const desktop = new FakeDesktop()
const plane = new TermPlane(new LocalSessionHost({ processes, killGraceMs: 50 }))
const calls = terminalCalls({ messages: desktop.channels, plane })
afterAll(async () => {
  await plane.drainOnQuit()
  await processes.drainOnQuit()
})

type Call = keyof typeof calls
/** Also with what no page of ours would send. */
const call = async (page: PageContents, key: Call, ...args: unknown[]): Promise<any> =>
  (calls[key] as (page: PageContents, ...args: unknown[]) => unknown)(page, ...args)

function openPage() {
  const { contents } = desktop.openWindow()
  const events: TermHostEvent[] = []
  // Takes the place of delivery to a page, so events can be read back in the order sent.
  vi.spyOn(contents, 'send').mockImplementation((_channel, event) => void events.push(event as TermHostEvent))
  return {
    contents,
    events,
    call: (key: Call, ...args: unknown[]) => call(contents, key, ...args),
    attach: async (mode: 'control' | 'observe', takeover = false) => {
      const result: TerminalAttachResult = await call(contents, 'terminalAttach', {
        bindingId: 'b',
        mode,
        takeover,
      })
      // A refusal becomes an exception, so callers can go straight on with the lease id.
      if (!result.ok) throw new Error(result.message)
      return result.lease.leaseId
    },
  }
}

let page: ReturnType<typeof openPage>
beforeEach(async () => {
  page = openPage()
  await page.call('terminalCreate', { bindingId: 'b', launch: { kind: 'command', argv: ['cat'] } })
})

it('sends each event once to each page that watches, and takes input from the owner of the lease alone', async () => {
  const other = openPage()
  const lease = await page.attach('control')
  // The second lease joins the stream of the first, so the output below must not appear twice.
  await page.attach('observe')
  expect(await other.call('terminalWrite', lease, 'x')).toBe(false)
  expect(await other.call('terminalRelease', lease)).toBe(false)
  expect(await page.call('terminalWrite', lease, Buffer.from('é\r').toString('base64'), 'base64')).toBe(true)
  const output = () => page.events.map((event) => (event.type === 'output' ? event.data : '')).join('')
  // Six characters are é, CR and LF, twice: the terminal echoes the typed line, turning the return
  // into a line end, and cat prints it again.
  await until(() => output().length >= 6)
  expect(output()).toBe('é\r\né\r\n')
  expect(other.events).toEqual([])

  const taken = await other.attach('control', true)
  // The takeover removed this lease from the attachments, so the write is refused before it
  // reaches the router.
  expect(await page.call('terminalWrite', lease, 'x')).toBe(false)
  expect(await other.call('terminalRelease', taken)).toBe(true)
  // Control was given back, so no takeover is needed.
  expect(await page.attach('control')).toMatch(/^ls_/)
})

it.each(['did-start-loading', 'render-process-gone', 'destroyed'] as const)(
  'releases what a page has attached to on %s, and the session runs on',
  async (end) => {
    const lease = await page.attach('control')
    page.contents.emit(end as 'destroyed')
    // The attachment is dropped while the event is being emitted, so no waiting is needed.
    expect(await page.call('terminalWrite', lease, 'x')).toBe(false)
    expect(await openPage().attach('control')).toMatch(/^ls_/)
    // Losing the viewer releases the lease but does not stop the program.
    expect(plane.host.get('b')?.status).toBe('running')
  },
)
