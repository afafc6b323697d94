/*
 * Tests the dispatcher with a faked transport and a faked provider, so that no machine is reached.
 * The cases cover malformed and unsupported answers to the question for the kernel, the single use
 * of a preparation, the browser capability, and the platform the deployment starts from.
 */
import { expect, it } from 'vitest'
import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import type { SshTransport } from '../ssh/ssh-transport.ts'
import type { RemoteDeploymentProvider } from './deploy-result.ts'
import { makeRemoteDeploymentDispatcher, remoteDeploymentDispatcher } from './dispatcher.ts'

/**
 * The browser capability matters to the test with the provider that can't serve it.
 */
const studio: RemoteHost = {
  id: 'studio',
  label: 'Studio',
  kind: 'remote',
  sshEndpoint: 'box',
  capabilities: ['browser'],
}
/** A machine that says this when it is asked what it runs. */
const saying = (stdout: string) =>
  ({ warm: async () => {}, run: async () => ({ stdout, stderr: '' }) }) as unknown as SshTransport
const linux: RemoteDeploymentProvider = {
  platform: 'linux',
  supportsBrowser: true,
  // Hands the progress back as stages, which lets a test see what `prepare` has gathered.
  deploy: async ({ target }) => ({ ok: true, detail: 'done', stages: target.progress, disposition: 'ready' }),
}
/**
 * Each call makes a dispatcher with admissions of its own. It claims to run on a Mac, so these
 * tests work on other systems, and it loads the same provider for whatever platform is asked.
 */
const dispatcher = (provider = linux) =>
  makeRemoteDeploymentDispatcher({ commandCenterPlatform: 'darwin', loadProvider: async () => provider })

// The first three answers break the form of one word and one newline. The last one is well formed,
// but the provider loaded for it is the Linux one, which counts as none.
it.each([
  ['Darwin', 'Studio: remote OS evidence is malformed — Deploy Remote refused the target'],
  ['Linux\n\n', 'Studio: remote OS evidence is malformed — Deploy Remote refused the target'],
  [' Linux\n', 'Studio: remote OS evidence is malformed — Deploy Remote refused the target'],
  ['FreeBSD\n', 'Studio: remote OS is FreeBSD — full-app Deploy is macOS-only'],
  ['Darwin\n', 'Studio: darwin deployment provider is unavailable'],
])('sends nothing to a machine that says %j', async (uname, detail) => {
  expect(await dispatcher().prepare(saying(uname), studio)).toMatchObject({
    ok: false,
    result: { ok: false, detail, disposition: 'not-started' },
  })
})

it('deploys once for each preparation of its own', async () => {
  const ssh = saying('Linux\n')
  const one = dispatcher()
  const prepared = await one.prepare(ssh, studio)
  if (!prepared.ok) throw new Error(prepared.result.detail)
  const { target } = prepared
  const stranger = 'Studio: Remote deployment target was not admitted by this dispatcher'
  expect(await dispatcher().dispatch(target, ssh)).toMatchObject({ ok: false, detail: stranger })
  // A copy has equal fields but another identity, so it is a stranger as well.
  expect(await one.dispatch({ ...target }, ssh)).toMatchObject({ ok: false, detail: stranger })
  expect(await one.dispatch(target, ssh)).toMatchObject({
    ok: true,
    stages: ['endpoint ok', 'ssh warm ok', 'remote uname Linux'],
  })
  // The first dispatch has used the admission up.
  expect(await one.dispatch(target, ssh)).toMatchObject({ ok: false, detail: stranger })
})

it('asks no more of a machine than its provider can do', async () => {
  const blind = dispatcher({ ...linux, supportsBrowser: false })
  expect(await blind.prepare(saying('Linux\n'), studio)).toMatchObject({
    result: { message: 'remote browser capability unsupported by deployment provider' },
  })
})

// The shared dispatcher takes the platform from the process. The transport is an empty object, so
// a call to it would fail and give another detail.
it.runIf(process.platform === 'linux')('deploys from a Mac alone, and reaches nobody otherwise', async () => {
  expect(await remoteDeploymentDispatcher.prepare({} as SshTransport, studio)).toMatchObject({
    result: { detail: 'Deploy Remote must run from a macOS Ruvoded Center (local .app source)', stages: [] },
  })
})
