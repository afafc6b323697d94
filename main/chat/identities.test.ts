/*
 * Checks how agent keys are parsed, whose agents a station runs, and what is read of agents on
 * this machine, all against a temporary home directory. The last test is one long sequence: the
 * files it writes, the remembered identities and the kept picture carry over from one expectation
 * to the next, so their order matters.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { commandArgs, parseAgentKey, resolveHermesStationIdentity } from './agent-keys.ts'
import { MAX_AVATAR_BYTES, fetchAgentAvatar } from './avatars.ts'
import { createHermesTransport } from './hermes-transport.ts'
import { forgetHost, fetchAgentIdentity } from './identities.ts'

const { HOME } = process.env
const home = mkdtempSync(join(tmpdir(), 'agents-'))
// `hermesHome()` asks `homedir()` at each call, which reads HOME on Unix, so setting it after the
// imports is early enough.
process.env.HOME = home
afterAll(() => {
  process.env.HOME = HOME
  rmSync(home, { recursive: true })
})

/**
 * `runOn` catches this rejection, so a lookup that strayed to another machine would come back with
 * nothing rather than an identity.
 */
const hermes = createHermesTransport(() => Promise.reject(new Error('nobody is asked')))

const write = (path: string, content: string | Buffer) => {
  const file = join(home, '.hermes', path)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, content)
}

test('an agent key is a host and a profile', () => {
  const long = 'h'.repeat(64)
  expect(['local:default', 'hostA:my-profile_2', `${long}:p`].map(parseAgentKey)).toEqual([
    { host: 'local', profile: 'default' },
    { host: 'hostA', profile: 'my-profile_2' },
    { host: long, profile: 'p' },
  ])
  // The last one has a host of 65 characters, one more than the longest accepted above.
  const others = ['local:', ':default', 'default', '-a:b', '.a:b', 'a:b:c', 'a:b.c', `${long}h:p`]
  expect(others.filter(parseAgentKey)).toEqual([])
})

test('whose agents run here', () => {
  const station = { role: 'command-center', hostId: 'local', supervisedPreferred: false } as const
  expect(resolveHermesStationIdentity(station).agentHostId).toBe('local')
  const remote = { ...station, role: 'remote', agentHostId: 'box' } as const
  expect(resolveHermesStationIdentity(remote)).toEqual({ hostId: 'local', agentHostId: 'box' })
  // A remote station must say whose agents it shows; there is no fallback to its own `hostId`.
  expect(() => resolveHermesStationIdentity({ ...station, role: 'remote' })).toThrow('canonical Hermes host')
  expect([commandArgs('default', ['acp']), commandArgs('work', ['acp'])]).toEqual([
    ['acp'],
    ['-p', 'work', 'acp'],
  ])
})

test('an agent is known by the files of its profile', async () => {
  // The name is empty in this brief, so the one in the profile's own folder has to be taken
  // instead.
  write('assets/identity-brief.md', '# Brief\nDisplay name/code:\nRole: none\n')
  write('identity-brief.md', '- Display name/code:  Iris \n')
  write('.env', 'KEY=1\nMATRIX_USER_ID=@iris:example.test\nMATRIX_HOME_ROOM_NAME=\n')
  const iris = { key: 'local:default', displayName: 'Iris', matrixUserId: '@iris:example.test' }
  expect(await fetchAgentIdentity('local:default', 'local', hermes)).toEqual({ ...iris, hasAvatar: false })
  expect(await fetchAgentAvatar('local:default', 'local', hermes)).toBeNull()

  write('profiles/work/assets/profile-picture.png', Buffer.from('PNG'))
  // Who is there is read anew after a while, or when the host becomes another machine.
  expect(await fetchAgentIdentity('local:work', 'local', hermes)).toBeNull()
  // The first look found only `default` and would stay fresh for ten minutes.
  forgetHost('local')
  expect(await fetchAgentIdentity('local:work', 'local', hermes)).toEqual({
    key: 'local:work',
    hasAvatar: true,
  })
  expect(await fetchAgentAvatar('local:work', 'local', hermes)).toBe('data:image/png;base64,UE5H')
  write('profiles/work/assets/profile-picture.png', Buffer.alloc(MAX_AVATAR_BYTES + 1))
  // The file is now one byte over the limit, and the picture read before is still the answer.
  expect(await fetchAgentAvatar('local:work', 'local', hermes)).toBe('data:image/png;base64,UE5H')
  const kept = () => readdirSync(join(home, '.orlend/cache/avatars'))
  expect(kept()).toHaveLength(1)
  // With `another` as this machine, `local` is no longer read here, and the kept picture goes too.
  // That is why the next call, back on `local`, finds only the oversized file and gives null.
  expect(await fetchAgentAvatar('local:work', 'another', hermes)).toBeNull()
  expect(kept()).toEqual([])
  expect(await fetchAgentAvatar('local:work', 'local', hermes)).toBeNull()

  for (const key of ['local:claude', 'box:default', 'nobody'])
    expect(await fetchAgentIdentity(key, 'local', hermes)).toBeNull()
})
