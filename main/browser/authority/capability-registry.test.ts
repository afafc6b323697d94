/*
 * Runs the capability registry through its whole life on fake timers: issue, use through leases,
 * and every kind of end that is tried here. `issued` builds a fresh registry with one principal
 * and one capability for two pages, and hands back shortcuts that work on exactly that capability.
 * Tests then change one thing, such as the clock, the health answer or the spec, and look at the
 * error thrown, at the ends reported to `onTerminate` and at the outcomes in the log. The log is
 * compared in order, so a new event in the registry shows up here.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { formatNodeRef } from '../../../shared/canvas/node-ref.ts'
import { makeBrowserProfileGate } from '../profiles/profile-gate.ts'
import { makeBrowserCapabilityRegistry } from './capability-registry.ts'
import {
  BROWSER_CAPABILITY_ACTIONS,
  type BrowserCapabilityAction,
  type CapabilitySpec,
  type CapabilityTermination,
} from './types.ts'

const refOf = (nodeId: string) => formatNodeRef({ canvasName: 'factory', nodeId })
const page = (nodeId: string) => ({
  ref: refOf(nodeId),
  hostId: 'local',
  profile: nodeId,
  exactOrigins: [`https://${nodeId}.test`, `http://${nodeId}.test:81`],
})
const [shop, news] = [page('shop'), page('news')]

let requests = 0
/**
 * Counts up across the whole file and pads to 32 hexadecimal digits, so no two calls give the same
 * id. A test that wants a replay has to pass an id of its own twice.
 */
const requestId = () => (++requests).toString(16).padStart(32, '0')

// With fake timers `Date.now()` stands still until a test moves it, so a life of 60 000 ms ends
// exactly when the test says so.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A capability for two pages, and what is told when it ends. */
function issued(changes: Partial<CapabilitySpec> = {}) {
  const ends: CapabilityTermination[] = []
  // A mock, so that a test can turn the answer to false after the capability has been issued.
  const health = vi.fn(() => true)
  const profileGate = makeBrowserProfileGate()
  const registry = makeBrowserCapabilityRegistry({
    onTerminate: (end) => ends.push(end),
    primaryCredentialHealth: health,
    profileGate,
  })
  const principal = registry.createPrincipal()
  const spec: CapabilitySpec = {
    actions: BROWSER_CAPABILITY_ACTIONS,
    targets: [shop, news],
    ttlMs: 60_000,
    maxUses: 100,
    maxInFlight: 10,
    ...changes,
  }
  const capability = registry.issue(principal, spec)
  const use = (action: BrowserCapabilityAction = 'open', id = requestId()) =>
    registry.authorize(capability.secret, { action }, { requestId: id, expectedPrincipal: principal })
  /** The agent has this session open on the page. */
  const open = (generation: string, target = shop) => {
    // The order counts: the lease has to be tied to the page before a session can be bound to it.
    // Each call costs one of the capability's uses, and the binding outlives the lease.
    const lease = use()
    lease.checkTarget(target)
    lease.bindGeneration(target.ref, generation)
    lease.release()
  }
  const outcomes = () => registry.auditSnapshot().map(({ outcome }) => outcome)
  return { registry, principal, spec, capability, use, open, ends, health, profileGate, outcomes }
}
type Issued = ReturnType<typeof issued>

describe('a use', () => {
  const otherSpelling = (secret: string) => {
    const letters = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_'
    // Where the last base64url letter has spare low bits, they are zero, and the next letter of
    // the alphabet sets one: E becomes F. A lenient decoder reads the same bytes from both, so
    // only a check of the spelling tells them apart.
    return secret.slice(0, -1) + letters[letters.indexOf(secret.at(-1)!) + 1]
  }

  // The columns are the name, what is done to a fresh capability, the coarse denial that
  // `preflight` answers, the reason that `authorize` throws, and changes to the spec. The second
  // column either changes the registry and returns nothing, or returns fields that replace those
  // of the attempt. Setting the system time runs no timer, so the row about time tests the expiry
  // that the lookup itself finds.
  test.each<[string, (at: Issued) => object | void, string, string, Partial<CapabilitySpec>?]>([
    ['a guessed secret', () => ({ secret: 'x'.repeat(43) }), 'unauthorized', 'credential'],
    [
      'another spelling of the secret',
      ({ capability }) => ({ secret: otherSpelling(capability.secret) }),
      'unauthorized',
      'credential',
    ],
    [
      'a revoked one',
      ({ registry, capability }) => void registry.revoke(capability.handle),
      'unauthorized',
      'credential',
    ],
    [
      'one of a principal that has gone',
      ({ registry, principal }) => void registry.revokePrincipal(principal),
      'unauthorized',
      'credential',
    ],
    ['one whose time is up', () => void vi.setSystemTime(Date.now() + 60_000), 'unauthorized', 'expired'],
    [
      'a runtime that is not reviewed',
      ({ health }) => void health.mockReturnValue(false),
      'unauthorized',
      'credential',
    ],
    ['an application that quits', ({ registry }) => void registry.close(), 'unauthorized', 'closed'],
    [
      'an action that was not granted',
      () => ({ action: 'eval' }),
      'forbidden',
      'scope',
      { actions: ['open'] },
    ],
    [
      'the secret of somebody else',
      ({ registry }) => ({ expectedPrincipal: registry.createPrincipal() }),
      'forbidden',
      'scope',
    ],
    [
      'a copy of the principal',
      ({ principal }) => ({ expectedPrincipal: { ...principal } }),
      'forbidden',
      'scope',
    ],
    ['one too many at once', ({ use }) => void use(), 'forbidden', 'concurrency', { maxInFlight: 1 }],
    ['one after the last', ({ use }) => void use(), 'forbidden', 'exhausted', { maxUses: 1 }],
  ])('is refused: %s', (_what, arrange, denial, reason, spec) => {
    const at = issued(spec)
    // The result of `arrange` is spread last so that it wins. Where it returns nothing, the spread
    // adds nothing and the attempt stays a proper one.
    const attempt = {
      secret: at.capability.secret,
      action: 'open',
      expectedPrincipal: at.principal,
      ...arrange(at),
    }
    const { secret, expectedPrincipal } = attempt
    const action = attempt.action as BrowserCapabilityAction
    const authorize = () =>
      at.registry.authorize(secret, { action }, { requestId: requestId(), expectedPrincipal })
    // A capability may end at the first refusal, so each question is asked of a fresh one.
    expect(authorize).toThrow(expect.objectContaining({ message: 'browser capability denied', reason }))
    const other = issued(spec)
    const again = {
      secret: other.capability.secret,
      action: 'open',
      expectedPrincipal: other.principal,
      ...arrange(other),
    }
    // The caller of `preflight` learns only the coarse denial. `expired` and `credential` both
    // arrive as `unauthorized`.
    expect(other.registry.preflight(again.secret, action, again.expectedPrincipal)).toEqual({
      ok: false,
      denial,
    })
  })

  test('happens once for each request, and a look before it costs nothing', () => {
    const { use, registry, capability, outcomes } = issued({ maxUses: 2 })
    // Five looks at a capability with two uses: had each cost one, the later looks would be
    // refused.
    for (let times = 0; times < 5; times++)
      expect(registry.preflight(capability.secret, 'open')).toEqual({ ok: true })
    const id = requestId()
    use('open', id).release()
    // The same id is refused although its first use is over. The refusal takes no use, which is
    // why one is still left for the last call below.
    expect(() => use('open', id)).toThrow(expect.objectContaining({ reason: 'replay' }))
    // An id of the wrong form counts as out of scope, and does not get as far as the replay check.
    expect(() => use('open', 'ABC')).toThrow(expect.objectContaining({ reason: 'scope' }))
    expect(use().remainingUses).toBe(0)
    // The five looks left no event, as they were all granted. A `release` without an argument is
    // logged as a success, and the last lease is still open, so no end follows although no use
    // remains.
    expect(outcomes()).toEqual(['issued', 'admitted', 'success', 'denied_replay', 'denied_scope', 'admitted'])
  })

  test.each<[string, BrowserCapabilityAction, object, boolean]>([
    ['its own page', 'eval', { generation: 's1' }, true],
    ['one of the origins', 'eval', { generation: 's1', exactOrigins: ['https://shop.test'] }, true],
    ['a session that it has not opened', 'eval', { generation: 's2' }, false],
    ['no session', 'eval', {}, false],
    [
      'another origin',
      'eval',
      { generation: 's1', exactOrigins: ['https://shop.test', 'https://bank.test'] },
      false,
    ],
    [
      'an address in place of an origin',
      'eval',
      { generation: 's1', exactOrigins: ['https://shop.test/'] },
      false,
    ],
    ['another profile', 'eval', { generation: 's1', profile: 'bank' }, false],
    ['another machine', 'eval', { generation: 's1', hostId: 'box' }, false],
    ['a page without an edge', 'open', { ref: refOf('bank') }, false],
    ['a page while it lists', 'sessions', { generation: 's1' }, false],
    ['the end of whatever is open', 'stop', {}, true],
    ['the end of a session that it has not opened', 'stop', { generation: 's2' }, false],
  ])('gets %s (%s)', (_what, action, changes, isAllowed) => {
    // Each row is laid over the shop page, to which session `s1` is bound beforehand. The lease
    // itself names no target, so what is tested is the later `checkTarget`.
    const { use, open, outcomes } = issued()
    open('s1')
    const lease = use(action)
    const check = () => lease.checkTarget({ ...shop, ...changes })
    if (isAllowed) {
      expect(check()).toMatchObject(changes)
    } else {
      expect(check).toThrow('browser capability denied')
      // Two events follow: the refusal, and the lease finished as failed without a `release` from
      // the caller.
      expect(outcomes().slice(-2)).toEqual(['denied_scope', 'failed'])
    }
  })

  test('is tied to its first page', () => {
    const { use } = issued()
    const lease = use()
    lease.checkTarget(shop)
    // The same origins in another order are still the same page, so the second check passes.
    lease.checkTarget({ ...shop, exactOrigins: shop.exactOrigins.toReversed() })
    // The capability covers the news page too, but this lease has been tied to the shop.
    expect(() => lease.bindGeneration(news.ref, 's1')).toThrow('state transition denied')
    expect(() => lease.checkTarget(news)).toThrow('browser capability denied')
    // Even the lease's own page is refused now, because the failed check before it has ended the
    // lease.
    expect(() => lease.bindGeneration(shop.ref, 's1')).toThrow('state transition denied')
  })

  test('follows its page from session to session', () => {
    const { use, open } = issued()
    open('s1')
    const again = use()
    // The session comes from the capability, where the earlier lease left it, and not from this
    // lease.
    again.checkTarget({ ...shop, generation: again.boundGenerationInScope(shop.ref)! })
    // A bound page takes no second session by `bindGeneration`. It has to be rolled, and the roll
    // must name the session that is bound now: `s0` is refused, `s1` goes through. The two
    // refusals leave the lease usable, or the roll after them would fail.
    expect(() => again.bindGeneration(shop.ref, 's2')).toThrow('state transition denied')
    expect(() => again.rollGeneration(shop.ref, 's0', 's2')).toThrow('state transition denied')
    again.rollGeneration(shop.ref, 's1', 's2')
    again.release()

    const closing = use('close')
    closing.checkTarget({ ...shop, generation: 's2' })
    // A lease for `close` may take the session away but not put another in its place.
    expect(() => closing.rollGeneration(shop.ref, 's2', 's3')).toThrow('state transition denied')
    closing.unbindGeneration(shop.ref, 's2')
    expect(closing.boundGeneration(shop.ref)).toBeUndefined()
  })
})

describe('the end of a capability', () => {
  test('aborts what is under way, and is told once', () => {
    const { use, registry, capability, ends, outcomes } = issued()
    const lease = use()
    // The copy has the same ids but is another object, and handles are compared by identity.
    expect(registry.revoke({ ...capability.handle }, 'superseded')).toBe(false)
    expect(registry.revoke(capability.handle, 'superseded')).toBe(true)
    // The capability has left the registry by now, so a second revocation finds nothing and
    // reports nothing.
    expect(registry.revoke(capability.handle)).toBe(false)
    expect(lease.signal.reason).toMatchObject({ name: 'BrowserCapabilityLeaseAbort', reason: 'revoked' })
    // A late success does not rewrite what happened: the log still ends with the abort, and no
    // second end is reported.
    lease.release('success')
    expect(ends).toMatchObject([{ auditId: capability.auditId, reason: 'revoked_superseded' }])
    expect(outcomes().slice(-2)).toEqual(['revoked_superseded', 'aborted_revoked'])
  })

  // The second row sets the clock to 0, so after 60 000 ms it reads 60 000, long before the noted
  // expiry. The capability ends all the same, which shows that the timer does not rest on the wall
  // clock.
  test.each([
    ['by itself', () => vi.advanceTimersByTime(60_000)],
    ['though the clock was set back', () => void (vi.setSystemTime(0), vi.advanceTimersByTime(60_000))],
  ])('comes in time, %s', (_how, pass) => {
    const { use, ends } = issued()
    const { signal } = use()
    pass()
    expect(ends).toMatchObject([{ reason: 'expired' }])
    expect(signal.reason).toMatchObject({ reason: 'expired' })
  })

  test('comes with the last use, once that is over', () => {
    const { use, ends } = issued({ maxUses: 2 })
    const [first, second] = [use(), use()]
    // The later lease is released first on purpose: no use remains, but one is still under way, so
    // the capability lives on until that is released too.
    second.release()
    expect(ends).toEqual([])
    first.release()
    expect(ends).toMatchObject([{ reason: 'exhausted' }])
  })

  test('does not come with the loss of one page, but with that of the last', () => {
    const { use, open, registry, capability, ends } = issued()
    open('s1')
    open('s2', news)
    // One lease for each page, and one that names no page because it only lists.
    const [lost, kept, listing] = [use('eval'), use('eval'), use('sessions')]
    lost.checkTarget({ ...shop, generation: 's1' })
    kept.checkTarget({ ...news, generation: 's2' })
    // The bank was never a target, so it is passed over, and only the shop is reported as lost.
    expect(registry.dropTargets(capability.handle, [refOf('bank'), shop.ref])).toMatchObject([
      { ref: shop.ref },
    ])
    // Only the lease on the lost page is aborted. The listing lease goes on, but can no longer ask
    // about the shop.
    expect([lost, kept, listing].map(({ signal }) => signal.aborted)).toEqual([true, false, false])
    expect(() => use().checkTarget(shop)).toThrow('browser capability denied')
    expect(() => listing.boundGenerationInScope(shop.ref)).toThrow('state transition denied')
    expect(kept.boundGeneration(news.ref)).toBe('s2')
    expect(ends).toEqual([])
    registry.dropTargets(capability.handle, [news.ref])
    // With the last page the capability itself ends, and that takes the listing lease with it.
    expect(kept.signal.aborted && listing.signal.aborted).toBe(true)
    expect(ends).toMatchObject([{ reason: 'revoked_superseded' }])
  })

  test('comes with the wipe of a profile that it names', () => {
    const { registry, principal, spec, ends, profileGate } = issued()
    // This second capability names only the news page, so the wipe of the shop must end one
    // capability and not two.
    registry.issue(principal, { ...spec, targets: [news] })
    expect(() => registry.revokeByProfile('../shop', 'profile_wipe')).toThrow('state transition denied')
    expect(registry.revokeByProfile('shop', 'profile_wipe')).toBe(1)
    expect(ends).toMatchObject([{ reason: 'revoked_profile_wipe' }])
    // Once the gate has begun on the profile, no new capability that names it is issued, although
    // the spec was good before.
    profileGate.begin('shop')
    expect(() => registry.issue(principal, spec)).toThrow(expect.objectContaining({ reason: 'invalid' }))
  })

  test('does not wait for whoever is told of it', () => {
    // The callback throws at each end. That `close` still answers 2 shows that the first failure
    // does not keep the second capability alive. The failure is logged after the end that it
    // belongs to.
    const registry = makeBrowserCapabilityRegistry({
      onTerminate: () => {
        throw new Error('no')
      },
    })
    const { spec } = issued()
    for (let times = 0; times < 2; times++) registry.issue(registry.createPrincipal(), spec)
    expect(registry.close()).toBe(2)
    expect(registry.close()).toBe(0)
    expect(registry.auditSnapshot().at(-1)).toMatchObject({ outcome: 'termination_callback_failed' })
  })
})

// Each row breaks one rule. For the page given twice, profile and origins differ and only the ref
// is the same, so the ref alone decides. Port 443 is the default for https and is not written in
// an origin, so that spelling is refused.
test.each<[string, Partial<CapabilitySpec>]>([
  ['an action twice', { actions: ['open', 'open'] }],
  ['a page twice', { targets: [shop, { ...news, ref: shop.ref }] }],
  ['an origin twice', { targets: [{ ...shop, exactOrigins: ['https://a.test', 'https://a.test'] }] }],
  ['an address in place of an origin', { targets: [{ ...shop, exactOrigins: ['https://a.test:443'] }] }],
  ['no page', { targets: [] }],
  ['more than a day', { ttlMs: 24 * 60 * 60 * 1000 + 1 }],
  ['no time', { ttlMs: 0 }],
])('no capability is issued for %s', (_what, changes) => {
  expect(() => issued(changes)).toThrow(expect.objectContaining({ reason: 'invalid' }))
})

test('a principal has eight capabilities at once', () => {
  const { registry, principal, spec, capability } = issued({ actions: ['open', 'profiles'] })
  // Asked for as `open`, `profiles`, but answered in the registry's own order.
  expect(capability.actions).toEqual(['profiles', 'open'])
  // Starts at 1 because `issued` has already issued one: seven more make eight, and the ninth is
  // refused until one is revoked.
  for (let count = 1; count < 8; count++) registry.issue(principal, spec)
  expect(() => registry.issue(principal, spec)).toThrow(expect.objectContaining({ reason: 'capacity' }))
  registry.revoke(capability.handle)
  registry.issue(principal, spec)
  expect(registry.stats()).toMatchObject({ activeCapabilities: 8, principalsWithCapabilities: 1 })
})

test('the log names no page, and forgets what is oldest', () => {
  const registry = makeBrowserCapabilityRegistry({ auditCapacity: 3 })
  const { spec } = issued()
  for (let times = 0; times < 5; times++) registry.issue(registry.createPrincipal(), spec)
  const events = registry.auditSnapshot()
  // Each issue writes one event, so five of them in a log for three push out the first two.
  expect(events.map(({ sequence }) => sequence)).toEqual([3, 4, 5])
  // Different principals, but the same pages in the same log, hence equal tags.
  expect(events[0]!.targetTags).toEqual(events[2]!.targetTags)
  expect(JSON.stringify(events)).not.toContain('shop')
})
