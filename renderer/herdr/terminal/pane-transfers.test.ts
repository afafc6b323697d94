/*
 * Sends paste events to a bare event target and checks what `takeTransfers` passes to the stream,
 * and when it asks first.
 */
import { expect, test, vi } from 'vitest'
import { takeTransfers } from './pane-transfers.ts'

test('a pasted text cannot press keys in the program, and runs no lines unasked', async () => {
  const host = new EventTarget() as HTMLElement
  const input = vi.fn()
  const stream = { isOpen: () => true, input, pasteImage: async () => '' }
  const ask = vi.fn(async () => true)
  takeTransfers(host, { stream, onStatus: () => {}, signal: new AbortController().signal, ask })
  const paste = (text: string) => {
    const clipboardData = { getData: () => text, items: [], files: [] }
    host.dispatchEvent(Object.assign(new Event('paste'), { clipboardData }))
  }
  // Escape and \x03 are taken out while the tab stays, so the mark that ends a bracketed paste is
  // left as plain text.
  paste('ls\t\x1b[201~\x03rm -r .')
  await vi.waitFor(() => expect(input).toHaveBeenCalledWith('ls\t[201~rm -r .'))
  expect(ask).not.toHaveBeenCalled()
  paste('one\r\ntwo')
  await vi.waitFor(() => expect(input).toHaveBeenCalledWith('one\r\ntwo'))
  ask.mockResolvedValue(false)
  // A single line that ends in a break asks too, since the break would run it.
  paste('rm -r .\n')
  await vi.waitFor(() => expect(ask).toHaveBeenCalledTimes(2))
  // Still the two earlier pastes: the refused one adds nothing.
  expect(input).toHaveBeenCalledTimes(2)
})
