import { afterEach, expect, test, vi } from 'vitest'
import { Destinations } from './destinations.ts'

const dns = vi.hoisted(() => ({ lookup: vi.fn(), resolve4: vi.fn(), resolve6: vi.fn() }))
vi.mock('node:dns/promises', () => dns)

const policy = {
  networkDecision: (url: string) =>
    url === 'http://127.0.0.1:4000/'
      ? ('allow' as const)
      : /127|\[::1\]/.test(url)
        ? ('deny' as const)
        : ('resolve' as const),
  allowsAddress: (address: string) => address.startsWith('93.'),
}

afterEach(() => {
  vi.useRealTimers()
})

test('every address of a name is judged anew at each connection, and only those that were judged are dialled', async () => {
  const answers = [['93.0.0.1', '93.0.0.2'], ['127.0.0.1'], ['93.0.0.1', '10.0.0.1'], []]
  const destinations = new Destinations(async () => answers.shift()!)
  expect(await destinations.of('site.test', 80)).toEqual([])
  destinations.policy = policy
  expect(await destinations.of('site.test', 80)).toEqual(['93.0.0.1', '93.0.0.2'])
  for (const _ of answers.slice()) expect(await destinations.of('site.test', 80)).toEqual([])
  expect(await destinations.of('127.0.0.1', 4000)).toEqual(['127.0.0.1'])
  expect(await destinations.of('127.0.0.1', 4001)).toEqual([])
  expect(await destinations.of('::1', 4000)).toEqual([])
  expect(await destinations.of('93.0.0.1', 80)).toEqual(['93.0.0.1'])
})

test('a name that is not answered for in five seconds is unknown, and so is the 33rd at a time', async () => {
  vi.useFakeTimers()
  const asked: string[] = []
  const destinations = new Destinations((host) => {
    asked.push(host)
    return new Promise(() => {})
  })
  destinations.policy = policy
  const names = Array.from({ length: 32 }, (_, index) => `name${index}.test`)
  const answers = [...names, 'name0.test'].map((name) => destinations.of(name, 80))
  expect(await destinations.of('name32.test', 80)).toEqual([])
  expect(asked).toEqual(names)
  await vi.advanceTimersByTimeAsync(5000)
  expect((await Promise.all(answers)).flat()).toEqual([])
})

test('name servers are asked only for a name that the system does not find in time', async () => {
  dns.lookup.mockImplementation((host) =>
    host === 'known.test' ? Promise.resolve([{ address: '93.0.0.1' }]) : new Promise(() => {}),
  )
  dns.resolve4.mockResolvedValue(['93.0.0.2'])
  dns.resolve6.mockRejectedValue(new Error('none'))
  const destinations = new Destinations()
  destinations.policy = policy
  expect(await destinations.of('known.test', 80)).toEqual(['93.0.0.1'])
  expect(await destinations.of('late.test', 80)).toEqual(['93.0.0.2'])
  expect(dns.resolve4.mock.calls).toEqual([['late.test']])
})
