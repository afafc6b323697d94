import { beforeEach, expect, test, vi } from 'vitest'
import type { DesktopWindow, MessageBoxOptions } from '../../platform/index.ts'
import { setTrustedMainWebContents } from '../ipc/trusted-sender.ts'
import { isPrivateAddress, makeLinkOpener } from './open-link.ts'

process.env.ORLEND_E2E = '1'
process.env.ORLEND_E2E_HOSTS = 'site.com=93.184.216.34>127.0.0.1,box.tail1.ts.net=100.100.1.2>127.0.0.1'

const PAGE = 'app://ours/'
const contents = { isDestroyed: () => false, url: () => PAGE } as DesktopWindow['contents']
const window = { contents } as DesktopWindow
const openExternal = vi.fn(async (_url: string) => {})
const messageBox = vi.fn(async (_window: unknown, _box: MessageBoxOptions) => ({ response: 1 }))
const openLink = makeLinkOpener({ openExternal, dialogs: { messageBox } })
const questions = () => messageBox.mock.calls.map(([, { message }]) => message)

beforeEach(() => {
  vi.clearAllMocks()
  setTrustedMainWebContents(contents, { allows: (url) => url === PAGE })
})

test.each([
  ['https://site.com/a', undefined, 'https://site.com/a'],
  ['http://localhost:3000', 'http://localhost:3000', 'http://localhost:3000/'],
  ['http://2130706433/a?b', 'http://127.0.0.1/a?b', 'http://127.0.0.1/a?b'],
  ['https://site.com@192.168.0.1/', 'https://site.com@192.168.0.1', 'https://site.com@192.168.0.1/'],
  ['https://box.tail1.ts.net/', 'https://box.tail1.ts.net', 'https://box.tail1.ts.net/'],
])('%s opens in the operator’s browser, after the question for %s', async (url, asked, opened) => {
  await openLink(window, { url, isPressed: true })
  expect(questions()).toEqual(asked ? [`Open ${asked} in your browser?`] : [])
  expect(openExternal.mock.calls).toEqual([[opened]])
})

test('a name before the host is not taken for the host', async () => {
  await openLink(window, { url: 'http://localhost:3000@192.168.0.1:8080/', isPressed: true })
  expect(messageBox.mock.calls[0]![1].detail).toBe('It leads to 192.168.0.1:8080.')
})

test('nothing opens after a no, without a press, for another page or another scheme', async () => {
  messageBox.mockResolvedValueOnce({ response: 0 })
  await openLink(window, { url: 'http://localhost:3000', isPressed: true })
  expect(messageBox).toHaveBeenCalledOnce()
  await openLink(window, { url: 'http://localhost:3000', isPressed: false })
  for (const url of ['file:///etc/passwd', 'smb://192.168.0.1/', 'javascript:alert(1)', 'no address']) {
    await openLink(window, { url, isPressed: true })
  }
  setTrustedMainWebContents()
  for (const url of ['http://localhost:3000', 'https://site.com'])
    await openLink(window, { url, isPressed: true })
  expect([messageBox.mock.calls.length, openExternal.mock.calls.length]).toEqual([1, 0])
})

test('two presses ask once, and a browser that does not open is no secret', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  openExternal.mockRejectedValueOnce(new Error('xdg-open found nothing'))
  const request = { url: 'http://localhost:3000', isPressed: true }
  await Promise.all([openLink(window, request), openLink(window, request)])
  expect(questions()).toEqual([
    'Open http://localhost:3000 in your browser?',
    'Your browser could not be opened.',
  ])
})

test('a name that nobody knows is no private one', async () => {
  expect(await isPrivateAddress('https://nobody.has-this-name-98123.com/')).toBe(false)
})
