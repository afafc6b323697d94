import type { OpenSubsystem, Shell } from '../app/subsystem.ts'
import { CanvasesService } from '../canvas/canvases-service.ts'
import { findHostById } from '../hosts/routing-snapshot.ts'
import { SettingsService } from '../state/settings-service.ts'
import { StateEngine } from '../state/state-engine.ts'
import { type BrowserComposition, startBrowserComposition } from './composition.ts'
import { makeBrowserCompositionHost } from './host/composition-host.ts'
import { browserCalls } from './sessions/browser-calls.ts'
import { makePageTargetResolver, type PageTargetResolver } from './sessions/page-target.ts'
import { makeShellBrowserViewAttachmentTarget } from './view/attachment-target.ts'

/** Live web pages, in browsers of their own, with profiles that keep logins apart. */
export const webPages = {
  open: ({ platform, push, run }: Shell<CanvasesService | SettingsService | StateEngine>): OpenSubsystem => {
    const { app, dialogs, views } = platform
    const attachments = makeShellBrowserViewAttachmentTarget(views)
    const host = makeBrowserCompositionHost({
      createHiddenWindow: () => views.openHiddenHost(),
      views: attachments,
    })
    const started = Promise.withResolvers<BrowserComposition>()
    let composition: BrowserComposition | undefined
    const resolveTarget: PageTargetResolver = async (ref) =>
      makePageTargetResolver(await run(CanvasesService))(ref)

    const start = async () => {
      if (app.hasSwitch('orlend-headless')) host.ensureHeadlessHost()
      composition = await startBrowserComposition({
        state: await run(StateEngine),
        settings: await run(SettingsService),
        findHost: findHostById,
        viewAdapter: attachments.adapter,
        storagePlatform: views,
        push: (info) => push('browserSessionChanged', info),
      })
      started.resolve(composition)
    }

    const drain = async (reason: string) => {
      const receipt = await composition?.drainOnQuit(reason)
      if (receipt?.clean === false) {
        const deadline = receipt.timedOut ? ' (deadline)' : ''
        return { message: `browser shutdown retained automation state${deadline}` }
      }
      host.shutdown()
      return undefined
    }

    return {
      calls: browserCalls({
        sessions: started.promise.then(({ sessions }) => sessions),
        resolveTarget,
        dialogs,
      }),
      start: [
        {
          name: 'web pages',
          run: start,
          onQuit: () => composition?.beginShutdown(),
          failure: {
            message: 'browser security initialization failed; browser startup blocked',
            exitReason: 'browser-composition-startup-failure',
          },
        },
      ],
      end: [{ name: 'web pages', beginShutdown: () => composition?.beginShutdown(), drain }],
      checks: [async () => (await started.promise).profiles.doctor()],
      browserHost: {
        bindVisibleWindow: async (window) => host.bindVisibleWindow(window),
        releaseVisibleWindow: async (window) => host.releaseVisibleWindow(window),
      },
    }
  },
}
