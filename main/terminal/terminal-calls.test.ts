import { setImmediate } from 'node:timers/promises'
import { afterAll, beforeEach, expect, it, vi } from 'vitest'
import type { PageContents } from '../../platform/index.ts'
import type { TerminalAttachResult, TerminalEvent } from '../../shared/ipc/records/terminal.ts'
import { FakeDesktop } from '../app/window/fake-desktop.ts'
import { createAppProcessPlane } from '../process/app-process-plane.ts'
import { until } from '../process/testing/running.ts'
import { LocalSessionHost } from './session-host.ts'
import { TermPlane } from './term-plane.ts'
import { terminalCalls } from './terminal-calls.ts'

const processes = createAppProcessPlane({ termGraceMs: 300 })
const desktop = new FakeDesktop()
const plane = new TermPlane(new LocalSessionHost({ processes, killGraceMs: 50 }))
const readCanvas = vi.fn()
const calls = terminalCalls({ messages: desktop.channels, run: readCanvas, plane })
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
  const events: TerminalEvent[] = []
  vi.spyOn(contents, 'send').mockImplementation((_channel, event) => void events.push(event as TerminalEvent))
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
  await page.attach('observe')
  expect(await other.call('terminalWrite', lease, 'x')).toBe(false)
  expect(await other.call('terminalRelease', lease)).toBe(false)
  expect(await page.call('terminalWrite', lease, Buffer.from('é\r').toString('base64'), 'base64')).toBe(true)
  const output = () => page.events.map((event) => (event.type === 'output' ? event.data : '')).join('')
  await until(() => output().length >= 6)
  expect(output()).toBe('é\r\né\r\n')
  expect(other.events).toEqual([])

  const taken = await other.attach('control', true)
  expect(await page.call('terminalWrite', lease, 'x')).toBe(false)
  expect(await other.call('terminalRelease', taken)).toBe(true)
  expect(await page.attach('control')).toMatch(/^ls_/)
})

it.each(['did-start-loading', 'render-process-gone', 'destroyed'] as const)(
  'releases what a page has attached to on %s, and the session runs on',
  async (end) => {
    const lease = await page.attach('control')
    page.contents.emit(end as 'destroyed')
    expect(await page.call('terminalWrite', lease, 'x')).toBe(false)
    expect(await openPage().attach('control')).toMatch(/^ls_/)
    expect(plane.host.get('b')?.status).toBe('running')
  },
)

it('plans the launch of a seat anew with the canvas as it is now', async () => {
  const terminal = { bindingId: 'seat', sessionId: 'S' }
  const node = { id: 'n', type: 'text', x: 0, y: 0, width: 1, height: 1, text: '', devev: { terminal } }
  readCanvas.mockResolvedValueOnce({ doc: { nodes: [node], edges: [] } })
  const createAgentSeat = vi.spyOn(plane.router, 'createAgentSeat').mockResolvedValue({} as never)
  const launch = { kind: 'harness', argv: ['claude', '--model', 'x'] }
  const seat = {
    bindingId: 'seat',
    canvasName: 'main',
    nodeId: 'n',
    harness: 'claude',
    agentKey: 'local:claude',
  }
  await page.call('terminalCreate', { ...seat, launch })
  expect(createAgentSeat.mock.lastCall![0].launch!.argv).toEqual(
    expect.arrayContaining(['claude', '--resume', 'S', '--model', 'x']),
  )
  readCanvas.mockRejectedValueOnce(new Error('no such canvas'))
  await page.call('terminalCreate', { ...seat, launch })
  expect(createAgentSeat.mock.lastCall![0]).toMatchObject({ ...seat, launch })

  await expect(page.call('terminalCreate', { ...seat, harness: 'vi' })).rejects.toThrow(
    'terminal ipc: unknown harness template vi',
  )
  await expect(page.call('terminalCreate', { ...seat, agentKey: ' ' })).rejects.toThrow(
    'terminal ipc: agent seat requires an agent key',
  )
})

it('answers others between the starts of many agents', async () => {
  const order: string[] = []
  vi.spyOn(plane.router, 'createAgentSeat').mockImplementation(async () => void order.push('start') as never)
  const starts = ['a', 'b', 'c'].map((bindingId) =>
    page.call('terminalCreate', { bindingId, harness: 'claude', agentKey: 'local:claude' }),
  )
  let areStarting = true
  void Promise.all(starts).then(() => (areStarting = false))
  while (areStarting) {
    await setImmediate()
    order.push('other')
  }
  expect(order.join(' ')).toMatch(/start other start other start/)
})
