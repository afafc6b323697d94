/*
 * Checks the readiness probe in three ways: verdicts from the facts alone, a trial with a page of
 * a real desktop, and a browser that never finishes. The shared facts describe a Remote on which
 * everything is in order, and each case changes only what it is about.
 */
import { afterAll, expect, test } from 'vitest'
import { startDesktop } from '../../../platform/testing/desktop.ts'
import type { RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import { fakeViews } from '../testing/fake-view.ts'
import type { BrowserViewAdapter } from '../types.ts'
import { makeShellBrowserViewAttachmentTarget } from '../view/attachment-target.ts'
import { makeBrowserProductPathProbe, type ReadinessFacts } from './readiness-probe.ts'

const desktop = startDesktop()
afterAll(() => desktop.end())
const { adapter } = makeShellBrowserViewAttachmentTarget(desktop.platform.views)

const host: RemoteHost = { id: 'box', label: 'Box', kind: 'remote', capabilities: ['browser'] }
const remote: ReadinessFacts = {
  station: { role: 'remote', hostId: 'box' },
  host,
  isOpen: true,
  hasDisplay: true,
  hasSandbox: true,
}
/**
 * A probe that gets as far as the trial fails to open its page, which shows as a failed
 * composition and not as a thrown error.
 */
const noView: BrowserViewAdapter = () => {
  throw new Error('no browser')
}
const probe = (facts: Partial<ReadinessFacts>, views: BrowserViewAdapter = noView) =>
  makeBrowserProductPathProbe({
    readFacts: () => ({ ...remote, ...facts }),
    adapter: views,
    // A browser that has just started takes a busy machine long.
    timeoutMs: 30_000,
  }).probe()

// The states stand in the order transport, composition, display, sandbox, capability, with a dash
// for unsupported. Only the last row reaches the trial; the others are settled by their facts.
test.each<[string, Partial<ReadinessFacts>, states: string]>([
  ['a Ruvoded Center', { station: { role: 'command-center', hostId: 'local' } }, '- - - - -'],
  ['a Remote without web pages', { host: { ...host, capabilities: [] } }, '- - - - failed'],
  ['one that lets nobody in', { isOpen: false }, 'failed failed failed failed ready'],
  ['one without a sandbox', { hasSandbox: false }, 'ready failed ready failed ready'],
  ['one without a browser', {}, 'ready failed ready ready ready'],
])('%s', async (_what, facts, states) => {
  const { transport, composition, display, sandbox, capability } = await probe(facts)
  const all = [transport, composition, display, sandbox, capability].join(' ')
  expect(all.replaceAll('unsupported', '-')).toBe(states)
})

test('a page of our own tells whether those of agents would work', async () => {
  expect(await probe({}, adapter)).toMatchObject({ version: 1, hostId: 'box', transport: 'ready' })
  const blind: BrowserViewAdapter = (...asked) => ({
    ...adapter(...asked),
    // No bytes cannot equal the eight of the PNG signature. The page did open, so transport fails
    // while composition stays ready.
    capturePagePng: async () => new Uint8Array(0),
  })
  expect(await probe({}, blind)).toMatchObject({ transport: 'failed', composition: 'ready' })
})

test('a browser that hangs keeps nobody waiting, nor the next trial', async () => {
  const { adapter: open } = fakeViews()
  const hangs: BrowserViewAdapter = (...asked) => Object.assign(open(...asked), { endsAtOnce: false })
  const { probe: ask } = makeBrowserProductPathProbe({
    readFacts: () => remote,
    adapter: hangs,
    timeoutMs: 20,
  })
  // The second call starts a trial of its own, because the first answer has cleared the shared
  // promise. If ending a hanging page had no time limit, the first call would never return.
  for (let time = 0; time < 2; time++) expect(await ask()).toMatchObject({ transport: 'failed' })
})
