/*
 * Lists what the process layer does as the application starts and as it quits. The start begins to
 * resolve the login environment and passes the installation's helper folders to the peer lookup.
 * Each entry for the end pairs a beginShutdown, which waits for nothing, with a drain that answers
 * undefined or a message on what is left.
 */
import type { OpenSubsystem, Shell } from '../base/subsystem.ts'
import { appProcessPlane } from './app-process-plane.ts'
import { terminateAdapterChildrenOnQuit } from './owned-file-run.ts'
import { quiesceServiceChildren } from './service-child.ts'
import { resolvedSpawnEnv } from './spawn-environment.ts'
import { configurePeerPidHelperRoots } from './unix-peer.ts'

/** Every process that the application starts. */
export const processes = {
  open: ({ installation }: Shell<never>): OpenSubsystem => ({
    start: [
      // The window opens without waiting for the login shell; starting a program waits for it.
      { name: 'login environment', run: () => void resolvedSpawnEnv() },
      { name: 'peer helper', run: () => configurePeerPidHelperRoots(installation.peerHelperRoots) },
    ],
    end: [
      {
        name: 'adapters',
        beginShutdown: () => void terminateAdapterChildrenOnQuit(),
        // Asks the same function as beginShutdown, here for its result: 2 pending give "adapter
        // shutdown retained 2 operation(s)".
        drain: async () => {
          const { settled, pending } = await terminateAdapterChildrenOnQuit()
          return settled ? undefined : { message: `adapter shutdown retained ${pending} operation(s)` }
        },
      },
      {
        name: 'processes',
        beginShutdown: () => {
          appProcessPlane.beginShutdown()
          quiesceServiceChildren()
        },
        drain: async () => {
          const { clean, stragglers } = await appProcessPlane.drainOnQuit()
          if (clean) return undefined
          // A straggler with pid 40 may read "a:b@3 pid=40"; without a pid it is "a:b@3".
          const list = stragglers
            .map(
              ({ source, purpose, generation, pid }) =>
                `${source}:${purpose}@${generation}${pid ? ` pid=${pid}` : ''}`,
            )
            .join(', ')
          return {
            message: `app process shutdown retained ${stragglers.length} child generation(s): ${list}`,
          }
        },
      },
    ],
  }),
}
