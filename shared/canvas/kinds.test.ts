/*
 * Checks what a card's kind makes of it, and how port grants shrink and apply. A kind leads to a
 * role and the ports it offers; a grant then needs both its own ports and that offer to let a call
 * through.
 */
import { expect, it } from 'vitest'
import { isExecutableEntityKind, offersOf, resolveSpec, roleOf } from './kinds.ts'
import { PortGrant, portSet } from './ports.ts'

// The group flag outranks the kind, and kinds are case-sensitive. Unknown kinds, even names that
// objects inherit, fall back to geography.
it.each([
  [{ isGroup: false, kind: 'agent' }, 'actor', ['msg.list', 'msg.send']],
  [{ isGroup: true, kind: 'agent' }, 'geography', []],
  [{ isGroup: false, kind: 'Agent' }, 'geography', []],
  [{ isGroup: false, kind: 'constructor' }, 'geography', []],
  [{ isGroup: false }, 'geography', []],
  [{ isGroup: false, kind: 'timer' }, 'scheduler', []],
  [{ isGroup: false, kind: 'page' }, 'sink', ['browser.automate']],
])('%j is %s', (node, role, offers) => {
  const spec = resolveSpec(node)
  expect([roleOf(spec), [...offersOf(spec)]]).toEqual([role, offers])
})

it('runs agents, pages and schedulers on stations', () => {
  // A page is a sink by role and still executable, so the role does not settle this.
  expect(['agent', 'page', 'watcher', 'timer', 'task', 42].map(isExecutableEntityKind)).toEqual([
    true,
    true,
    true,
    true,
    false,
    false,
  ])
})

it('only ever narrows a grant', () => {
  const messages = PortGrant.of('msg.list', 'msg.send')
  // Identity is compared here, not just content: a grant with nothing left has to be the shared
  // empty one.
  expect(PortGrant.full.attenuate(portSet())).toBe(PortGrant.empty)
  expect(PortGrant.full.attenuate(portSet('msg.send'))).toEqual(PortGrant.of('msg.send'))
  // The mask names tasks.list too, but cannot add what the grant lacked.
  expect(messages.attenuate(portSet('msg.send', 'tasks.list'))).toEqual(PortGrant.of('msg.send'))
  expect(messages.attenuate(portSet('tasks.list'))).toBe(PortGrant.empty)
  expect(PortGrant.empty.attenuate(portSet('msg.send'))).toBe(PortGrant.empty)
})

it('lets a grant reach only what the target offers', () => {
  const page = portSet('browser.automate')
  expect(PortGrant.full.allows('browser.automate', portSet('tasks.list'))).toBe(false)
  expect(PortGrant.full.allows('browser.automate', page)).toBe(true)
  expect(PortGrant.of('browser.automate').allows('browser.automate', page)).toBe(true)
  expect(PortGrant.of('msg.list').allows('browser.automate', page)).toBe(false)
  expect(PortGrant.empty.allows('browser.automate', page)).toBe(false)
})
