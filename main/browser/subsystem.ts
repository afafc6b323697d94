/*
 * Wires the browser subsystem together and hands the shell its calls, start step, shutdown steps
 * and health checks. `open` itself only prepares; the composition comes into being when the start
 * step runs. What is needed before that waits on the `started` promise, while the quit hooks read
 * the `composition` variable, since they have to work whether or not it exists. The window host
 * and the view attachments are made once and shared by all of these.
 */
import { usableControlHome } from '../../shared/usable-control-home.ts'
import type { OpenSubsystem, Shell } from '../base/subsystem.ts'
import { CanvasesService } from '../canvas/index.ts'
import { findHostById, subscribeHostsSnapshot } from '../hosts/index.ts'
import { SettingsService, StateEngine } from '../state/index.ts'
import { StationRepository } from '../station/index.ts'
import { releasePolicyHealth } from './authority/release-policy.ts'
import { type BrowserComposition, startBrowserComposition } from './composition.ts'
import { makeBrowserCompositionHost } from './host/composition-host.ts'
import { readStationOf } from './profiles/station-admission.ts'
import { installedBrowserProbe } from './readiness/installed-probe.ts'
import {
  makeBrowserProductPathProbe,
  type ReadinessFacts,
  readinessRow,
} from './readiness/readiness-probe.ts'
import { browserCalls } from './sessions/browser-calls.ts'
import { makePageTargetResolver, type PageTargetResolver } from './sessions/page-target.ts'
import { makeShellBrowserViewAttachmentTarget } from './view/attachment-target.ts'

type Services = CanvasesService | SettingsService | StateEngine | StationRepository

/** Live web pages, in browsers of their own, with profiles that keep logins apart. The operator has some, agents others. */
export const webPages = {
  open: ({ platform, push, run, controlHome }: Shell<Services>): OpenSubsystem => {
    const { app, dialogs, power, views } = platform
    const attachments = makeShellBrowserViewAttachmentTarget(views)
    const host = makeBrowserCompositionHost({
      createHiddenWindow: () => views.openHiddenHost(),
      views: attachments,
    })
    // A function, not a result: the probe, the composition and the readiness check each receive or
    // call it, so health is asked for when it is needed.
    const isReviewed = releasePolicyHealth(app)
    installedBrowserProbe.isReviewed = isReviewed
    // Session calls, both checks and the readiness probe hang on this promise, so they can be
    // handed out before the start step has run.
    const started = Promise.withResolvers<BrowserComposition>()
    // The same composition for code that must not wait. A quit during startup finds it undefined
    // and passes over it, where awaiting `started` could hold up the quit.
    let composition: BrowserComposition | undefined
    // The canvases service is fetched at each call, so this resolver can be made before that
    // service is asked for. The composition and the session calls share it.
    const resolveTarget: PageTargetResolver = async (ref) =>
      makePageTargetResolver(await run(CanvasesService))(ref)

    const start = async () => {
      views.endFormer()
      // Without a visible window the views need a host window of their own, and it is there before
      // the composition starts.
      if (app.hasSwitch('orlend-headless')) host.ensureHeadlessHost()
      // The services are awaited one after another while this argument is built, so a service that
      // fails to come up stops the start before any composition exists.
      composition = await startBrowserComposition({
        state: await run(StateEngine),
        settings: await run(SettingsService),
        canvases: await run(CanvasesService),
        resolvePageTarget: resolveTarget,
        readStation: readStationOf(await run(StationRepository)),
        findHost: findHostById,
        subscribeHosts: subscribeHostsSnapshot,
        isRuntimeHealthy: isReviewed,
        controlHome: usableControlHome(process.env.ORLEND_BROWSER_HOME) ?? controlHome,
        viewAdapter: attachments.adapter,
        storagePlatform: views,
        push: (info) => push('browserSessionChanged', info),
        pushOverview: (overview) => push('browserOverviewChanged', overview),
      })
      // Releases everything that waits on `started`. The variable was assigned just before, so
      // both ways of reaching the composition agree from here on.
      started.resolve(composition)
      power.on('resume', composition.capabilities.reapAfterResume)
    }

    // Gathers the facts afresh for each probe, since station, display and admission can change
    // while the app runs. Without a station there is no host to look up. `process.getuid` does not
    // exist on Windows; the optional call then gives undefined, which differs from 0, so the user
    // check passes there.
    const readFacts = ({ sessions }: BrowserComposition): ReadinessFacts => {
      const station = sessions.stationIdentity()
      return {
        station,
        host: station && findHostById(station.hostId),
        isOpen: sessions.isUiAdmissionOpen,
        hasDisplay: host.current() !== undefined,
        // A browser of the root user runs without one.
        hasSandbox:
          !app.hasSwitch('no-sandbox') &&
          !app.hasSwitch('disable-setuid-sandbox') &&
          process.getuid?.() !== 0,
      }
    }
    const readiness = started.promise.then((running) =>
      makeBrowserProductPathProbe({ readFacts: () => readFacts(running), adapter: attachments.adapter }),
    )

    // The shared probe object gets its real probe only once the composition is running. `void`
    // marks that nobody waits for this.
    void readiness.then(({ probe }) => {
      installedBrowserProbe.probe = probe
    })

    // Runs at the end of the app. If no composition was made there is no receipt, and the host and
    // the views are closed straight away. A receipt that is not clean returns a message instead
    // and leaves both open, because work may still be using them. The host shuts down before the
    // views are closed, and undefined reports success.
    const drain = async (reason: string) => {
      const receipt = await composition?.drainOnQuit(reason)
      if (receipt?.clean === false) {
        const deadline = receipt.timedOut ? ' (deadline)' : ''
        return { message: `browser shutdown retained automation state${deadline}` }
      }
      host.shutdown()
      await views.close()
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
      checks: [
        { name: 'browser-profiles', run: async () => (await started.promise).profiles.doctor() },
        {
          name: 'browser-readiness',
          // Waits first for the probe to exist and then for its answer. The release health is read
          // after both, so the row shows its state at the end of the check.
          run: async () => readinessRow(await (await readiness).probe(), isReviewed()),
        },
      ],
      browserHost: {
        bindVisibleWindow: async (window) => host.bindVisibleWindow(window),
        releaseVisibleWindow: async (window) => host.releaseVisibleWindow(window),
      },
    }
  },
}
