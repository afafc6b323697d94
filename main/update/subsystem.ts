/*
 * Connects the update service with the rest of the application. Opening it builds the service from
 * the provider for this platform, the proof by the new version and the ways to quit, and answers
 * the page's calls and one task for the start. That task begins the endless round of checks and
 * clears left copies of the state. On platforms other than darwin the provider refuses everything,
 * which the page sees as an error status.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { UpdateApi } from '../../shared/ipc/page-api.ts'
import type { OpenSubsystem, Shell } from '../base/subsystem.ts'
import { designatedRequirement, RELEASE_MAKER } from '../base/product.ts'
import type { CallsOf } from '../ipc/calls.ts'
import { stateDatabasePath } from '../state/index.ts'
import { macProvider } from './mac-provider.ts'
import { runCandidateStatePreflight } from './run-preflight.ts'
import { removeLeftCandidates } from './state-candidate.ts'
import { UpdateError } from './update-error.ts'
import { type UpdateProvider, UpdateService } from './update-service.ts'

const FIRST_CHECK_MS = 30_000
const CHECK_INTERVAL_MS = 6 * 60 * 60 * 1000

/** New versions of the application itself. */
export const updates = {
  open: ({ installation, platform: { app }, push, mayQuit, quitTo }: Shell<never>): OpenSubsystem => {
    const service = new UpdateService({
      currentVersion: installation.version,
      provider: makePlatformUpdateProvider(process.platform, installation),
      prove: runCandidateStatePreflight,
      mayQuit,
      quitTo: (install) =>
        quitTo(() => {
          // An install that throws is only logged, so that the relaunch below still happens.
          try {
            install()
          } catch (error) {
            console.error('[update] the version before starts again:', error)
          }
          app.relaunch()
          app.quit()
        }),
      onChange: (status) => push('updateStateChanged', status),
    })
    const checkForEver = async () => {
      // The first check comes after 30 seconds, later ones 6 hours after the last has answered.
      // Once a version is ready, check returns at once without asking the feed.
      for (let pause = FIRST_CHECK_MS; ; pause = CHECK_INTERVAL_MS) {
        // Without ref the waiting timer does not keep the process alive.
        await sleep(pause, undefined, { ref: false })
        await service.check()
      }
    }
    const calls: CallsOf<UpdateApi> = {
      updateGetState: () => service.status,
      updateCheck: () => service.check(),
      updateRestartAndInstall: () => service.restartAndInstall(),
    }
    const begin = () => {
      // Started before the cleanup, which can throw: checks go on even if a left copy cannot be
      // removed.
      void checkForEver()
      removeLeftCandidates(stateDatabasePath())
    }
    const failure = { message: '[update] what an update has left beside the state could not be removed:' }
    return { calls, start: [{ name: 'updates', run: begin, failure }] }
  },
}

export function makePlatformUpdateProvider(
  platform: string,
  { appPath, version }: Shell<never>['installation'],
): UpdateProvider {
  if (platform === 'darwin') {
    // The bundle is the shortest start of the path that ends in .app before a slash:
    // /Applications/A.app/Contents/x gives /Applications/A.app. A path without one, such as /src,
    // gives undefined.
    return macProvider({
      currentVersion: version,
      // Set when a release is built, and part of it from then on, like its maker.
      feed: process.env.ORLEND_UPDATE_FEED ?? '',
      tools: {
        folder: '/usr/bin',
        requirement: RELEASE_MAKER.teamIdentifier && designatedRequirement(RELEASE_MAKER),
      },
      folder: join(homedir(), '.orlend', 'updates'),
      bundle: /^.*?\.app(?=\/)/.exec(appPath)?.[0],
    })
  }
  const message =
    platform === 'linux'
      ? 'Linux Ruvoded Center self-update is not available; use the Linux release installer'
      : `auto-update is not supported on ${platform}`
  // A function, so that the rejected promise is made when somebody asks and not beforehand, when
  // nobody would handle it.
  const refuse = () => Promise.reject(new UpdateError('platform-unsupported', message))
  return { findRelease: refuse, fetch: refuse }
}
