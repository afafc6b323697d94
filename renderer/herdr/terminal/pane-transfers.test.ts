import { expect, test, vi } from 'vitest'
import { takeTransfers } from './pane-transfers.ts'

test('a pasted text cannot press keys in the program', async () => {
  const host = new EventTarget() as HTMLElement
  const input = vi.fn()
  const stream = { isOpen: () => true, input, pasteImage: async () => '' }
  takeTransfers(host, { stream, onStatus: () => {}, signal: new AbortController().signal })
  const clipboardData = { getData: () => 'ls\t\x1b[201~\x03rm -r .\r\n', items: [], files: [] }
  host.dispatchEvent(Object.assign(new Event('paste'), { clipboardData }))
  await vi.waitFor(() => expect(input).toHaveBeenCalled())
  expect(input).toHaveBeenCalledWith('ls\t[201~rm -r .\r\n')
})
