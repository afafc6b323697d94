/*
 * Opens embedded browser views for sessions and joins each one to its web policy, its navigation
 * tracker and the window it shows on. A call hardens the partition, opens the view, wires its
 * events and returns an adapter whose methods share state held in closures. Whether the session
 * wants the view is kept apart from where it is shown, so a view can change windows without its
 * session taking part.
 */
import type { ViewHost, Views } from '../../../platform/index.ts'
import { BROWSER_AUTOMATION_WORLD_ID } from '../limits.ts'
import type { BrowserBounds, BrowserEvalEnvelope, BrowserViewAdapter } from '../types.ts'
import { buildBoundedEvalScript } from './bounded-eval.ts'
import { ABORTED, NavigationTracker } from './navigation-tracker.ts'
import { canonicalBrowserOrigin, isAllowedByBrowserExactOrigin } from './origins.ts'
import { hardenBrowserPartition, installBrowserWebPolicy } from './web-policy.ts'

/** A view as seen by what moves all of them from one window to another. */
export interface AttachableView {
  /** Shows the view on this host, if anybody wants to see it. */
  attachTo(host: ViewHost): void
  /**
   * The view stays wanted, so a later `attachTo` shows it again.
   */
  detachFromHost(): void
}

/** Where views show at present. */
export interface CurrentHost {
  /**
   * Undefined while there is no window; a view then keeps its bounds and waits.
   */
  current(): ViewHost | undefined
  register(view: AttachableView): () => void
}

/** Makes the views that sessions show their pages in: each under the policy for web pages, and shown on `hosts`. */
export function makeShellViewAdapter(views: Views, hosts: CurrentHost): BrowserViewAdapter {
  return (partitionName, events, { exactTopLevelOrigin, exactOriginGrant } = {}) => {
    // Undefined admits any origin. `admitsTopLevel` reads this variable on each call, so a
    // replaced guard holds from the next navigation on.
    let topLevelOrigin =
      exactTopLevelOrigin === undefined ? undefined : canonicalBrowserOrigin(exactTopLevelOrigin)
    const partition = views.fromPartition(partitionName)
    // Comes before `open`, so that the view never lives in a partition without a network policy.
    hardenBrowserPartition(partition, exactOriginGrant)
    const view = views.open(partition)

    const navigation = new NavigationTracker(events, () => view.url())
    installBrowserWebPolicy(view, {
      grant: exactOriginGrant,
      admitsTopLevel: (url) =>
        topLevelOrigin === undefined || isAllowedByBrowserExactOrigin(url, topLevelOrigin),
      onBlockedTopLevelNavigation: (reason, url) => navigation.blocked(reason, url),
    })
    view.on('did-start-navigation', (url, inPlace) => navigation.started(url, inPlace))
    view.on('did-redirect-navigation', (url) => navigation.moved(url))
    view.on('did-navigate', (url) => navigation.moved(url))
    view.on('did-navigate-in-page', (url) => navigation.movedInPage(url))
    view.on('did-finish-load', () => navigation.finished(view.title()))
    view.on('did-fail-load', (code, description, url) => navigation.failed(code, description, url))

    view.on('window-wanted', (url) => events.onWindowWanted?.(url))
    view.on('program-wanted', (url) => events.onNotOpened?.(url))

    // `hasPage` outlives the start of another navigation, `hasArrived` does not: while B loads
    // over A they are true and false.
    let hasPage = false
    let hasArrived = false
    view.on('did-start-navigation', (_url, inPlace) => (hasArrived &&= inPlace))
    view.on('did-navigate', () => (hasPage = hasArrived = true))
    // What was stopped, or became a download, leaves the page before it.
    view.on('did-fail-load', (code) => (hasPage &&= code === ABORTED))

    // Lets the end be reported once, though a dead renderer may be followed by `destroyed`.
    let endIsKnown = false
    const ended = () => {
      if (endIsKnown) return
      endIsKnown = true
      events.onUnexpectedTermination()
    }
    const destroyed = new Promise<void>((resolve) => view.once('destroyed', resolve))
    view.once('destroyed', ended)
    view.on('render-process-gone', ended)

    let isWanted = false
    let shownOn: ViewHost | undefined
    const attachTo = (host: ViewHost | undefined) => {
      // An unchanged host ends here, so `setBounds` may call this on each resize.
      if (!isWanted || !host || host === shownOn) return
      detachFromHost()
      host.contentView.add(view)
      shownOn = host
    }
    const detachFromHost = () => {
      // A destroyed window is only forgotten, since its content view can no longer be used.
      if (shownOn && !shownOn.isDestroyed()) shownOn.contentView.remove(view)
      shownOn = undefined
    }
    const setBounds = ({ x, y, width, height }: BrowserBounds) => {
      attachTo(hosts.current())
      view.setBounds({
        x: Math.round(x),
        y: Math.round(y),
        width: Math.round(width),
        height: Math.round(height),
      })
    }
    const unregister = hosts.register({ attachTo, detachFromHost })

    return {
      async loadUrl(url, expectedSessionId) {
        // The tracker must know the load before its events come in; the returned value ties a
        // rejection to this load.
        const load = navigation.expect(url, expectedSessionId)
        await view.loadUrl(url).catch((error: unknown) => navigation.loadRejected(load, error))
      },
      setTopLevelOriginGuard(origin) {
        // A guard can be replaced but not added later.
        if (topLevelOrigin === undefined) {
          throw new Error('UI browser views cannot acquire an automation origin guard')
        }
        topLevelOrigin = canonicalBrowserOrigin(origin)
      },
      attach(bounds) {
        // Must precede `setBounds`, because `attachTo` ignores a view that is not wanted.
        isWanted = true
        setBounds(bounds)
      },
      setBounds,
      detach() {
        isWanted = false
        detachFromHost()
      },
      hasPage: () => hasPage,
      hasArrived: () => hasArrived,
      stopLoading: () => view.stop(),
      destroy() {
        // Set before `close`, or the `destroyed` event would count as unexpected. Unregistering
        // comes next, so that no window change shows the view again.
        endIsKnown = true
        unregister()
        detachFromHost()
        if (!view.isDestroyed()) view.close()
      },
      whenDestroyed: () => destroyed,
      // The envelope is checked by whoever reads it.
      executeScript: async (code) =>
        (await view.evaluate(
          BROWSER_AUTOMATION_WORLD_ID,
          buildBoundedEvalScript(code),
        )) as BrowserEvalEnvelope,
      capturePagePng: () => view.capture(),
    }
  }
}
