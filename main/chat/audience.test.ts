/*
 * Drives an Audience with fake pages and a captured receipt listener. The hold callback is
 * mirrored in a set, so the set shows at each step which agents have to wait.
 */
import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import type { ChannelListener, PageContents } from '../../platform/index.ts'
import { Audience } from './audience.ts'

test('an agent waits until the page has taken its words; without a page nobody waits', () => {
  const held = new Set<string>()
  let receive: ChannelListener
  const audience = new Audience({ on: (_channel, listener) => (receive = listener) }, (agentKey, isHeld) =>
    isHeld ? held.add(agentKey) : held.delete(agentKey),
  )
  const newPage = () => {
    const send = vi.fn()
    const page = Object.assign(new EventEmitter(), { isDestroyed: () => false, send })
    return { page: page as unknown as PageContents, send, leave: (how: string) => page.emit(how) }
  }
  const say = (agentKey: string) => audience.tell({ agentKey, kind: 'plan', payload: {} })
  const take = (page: PageContents, agentKey: string) => receive({ sender: page }, { agentKey })

  say('a')
  const first = newPage()
  audience.join(first.page, 'a')
  // It has not opened this one: it will be told all of it then.
  say('b')
  expect(first.send).not.toHaveBeenCalled()
  say('a')
  say('a')
  // Two events are under way, so one receipt leaves a count of 1 and the agent stays held; the
  // second brings 0 and frees it.
  take(first.page, 'a')
  expect([...held]).toEqual(['a'])
  take(first.page, 'a')
  expect([...held]).toEqual([])

  say('a')
  first.leave('did-navigate')
  expect([...held]).toEqual([])
  say('a')
  expect(first.send).toHaveBeenCalledTimes(3)

  audience.join(first.page, 'a')
  say('a')
  const second = newPage()
  audience.join(second.page, 'a')
  first.leave('destroyed')
  // By now the second page is the current one. Were this late receipt counted, 'a' would stand at
  // -1, and its next event would bring 0 instead of holding it.
  take(first.page, 'a')
  expect([...held]).toEqual([])
  say('a')
  expect([...held]).toEqual(['a'])
  expect(second.send).toHaveBeenCalledOnce()
})
