/*
 * Shows the surface of a web page: a header with news and buttons, and an empty box whose place is
 * told to the main process. While the surface is visible and its session lives, followPlace
 * reports where the box is; when it is hidden, closed or refused, park sends an all-zero place.
 * The session comes from the browser store, errors and the order of panes from the dock store. An
 * ended page gives way to an offer to open it again, and one that cannot be shown to its reason.
 */
import { useEffect, useRef } from 'react'
import type { KeyboardEvent } from 'react'
import { useStore } from 'zustand'
import { getOrlendApi } from '../app/bridge.ts'
import { whyAddressIsRefused } from '../../shared/browser/refused-address.ts'
import { openOutside } from '../app/open-address.ts'
import { dock$, pinWorkbenchSurface, unpinWorkbenchSurface } from '../app/dock.ts'
import type { BrowserSurfacePayload } from '../app/dock.ts'
import { isTyping } from '../app/page-keys.ts'
import type { SurfaceBodyProps } from '../app/subsystem.ts'
import { visiblePanes } from '../app/workbench.ts'
import { Button } from '../ui/button.tsx'
import { Kbd } from '../ui/captions.tsx'
import { classNames } from '../ui/class-names.ts'
import { isLeaveKey, LEAVE_KEY } from '../ui/key-hint.ts'
import { OverlayHeader } from '../ui/overlay-header.tsx'
import { browser$, browserSessionIdForRef } from './browser-sessions.ts'
import { followPlace } from './follow-place.ts'
import { inPlainWords, isWithoutPage, notOpened, whyNotOpened, wish } from './plain-words.ts'
import css from './page-slot.module.css'
import { closeDockBrowser, openDockBrowser, stopDockBrowser } from './page-surfaces.ts'

/** Where a web page shows in the workbench. The page itself is laid into the empty box by the main process. */
export function BrowserSurfaceSlot(props: SurfaceBodyProps) {
  const payload = useStore(dock$, ({ browserByRef }) => browserByRef[props.surface.id])
  // The hooks of the inner component run only with a payload; without one nothing is drawn.
  return payload && <BoundSlot {...props} payload={payload} />
}

function BoundSlot({
  surface,
  zone,
  visible,
  onActivate,
  payload,
}: SurfaceBodyProps & { payload: BrowserSurfacePayload }) {
  // The id of a browser surface is the node reference too, so it serves as the key in both stores.
  const ref = surface.id
  const box = useRef<HTMLDivElement>(null)
  // Filled only while the surface is visible, as the header with this button is drawn only then.
  const closeButton = useRef<HTMLButtonElement>(null)
  const lastSession = useStore(browser$, ({ sessionByRef }) => sessionByRef[ref])
  const stopError = useStore(dock$, ({ stopErrorByRef }) => stopErrorByRef[ref])
  // In a split two surfaces are visible, but only the first pane may take the focus.
  const isInFront = useStore(dock$, ({ registry }) => visiblePanes(registry, zone).pane0 === ref)
  const isUsedByAgents = useStore(browser$, ({ overview }) => overview.usedByAgents.includes(ref))
  /** It was never opened. What was open before the card got this address has no more to do with it. */
  const isRefused =
    stopError !== undefined && (lastSession === undefined || whyAddressIsRefused(stopError) !== undefined)
  // After a refusal a former session is hidden here, so its title, address and state do not show
  // for the refused page. It stays in the store, where park still finds it by the reference.
  const session = isRefused ? undefined : lastSession
  const { sessionId, state, lastError } = session ?? {}
  const hasEnded = state === 'destroyed'
  // Without a session and without a refusal the page is still awaited, which does not count as
  // missing.
  const isMissing = isRefused || (session !== undefined && isWithoutPage(session))

  // A new session id stops the old watch and starts another that has told nothing yet. So the new
  // session hears its place even if the box never moved.
  useEffect(() => {
    if (!visible || !sessionId || hasEnded) return undefined
    return followPlace(box.current!, (place) => void setBounds(sessionId, place))
  }, [visible, sessionId, hasEnded])
  // The effect only hands over its cleanup, which parks the page when the surface is hidden,
  // refused or taken down. The session id is not among the dependencies, so a page that merely
  // changes its session is not taken off the window in between. The cleanup looks up the current
  // id itself.
  useEffect(() => (visible && !isRefused ? () => void park(ref) : undefined), [visible, isRefused, ref])
  useEffect(() => {
    // Whoever is typing in a field keeps the focus there.
    if (!isInFront || hasEnded || isTyping()) return
    // A page can be typed in as soon as it opens. Without one the keys are for the buttons.
    const goal = isRefused ? closeButton.current : box.current
    // Without preventScroll the browser may scroll to the focused element and shift what is around
    // it.
    goal?.focus({ preventScroll: true })
  }, [isInFront, hasEnded, isRefused])

  /** All other keys belong to the page. */
  const leaveByKey = (event: KeyboardEvent) => {
    if (!isLeaveKey(event)) return
    event.preventDefault()
    // The key is caught on its way down and stopped, so nothing inside the slot or above it reacts
    // to it as well.
    event.stopPropagation()
    closeButton.current!.focus()
  }

  const isPinned = zone === 'pinned'
  // A refusal and the last error of a missing page are told in the body below, so the header
  // leaves them out. A failed stop of any other page shows here and goes before the session's own
  // error.
  const error = isRefused ? undefined : stopError || (!isMissing && lastError)
  // Loading has its own words, and other states show as they are. Without a session it says that
  // it waits, or nothing after a refusal; the empty text is then filtered out below, together with
  // its separator.
  const status = state === 'loading' ? 'still loading…' : (state ?? (isRefused ? '' : 'waiting for session…'))
  // Opens with the payload of before and into the zone where the surface stands now.
  const openAgain = () => void openDockBrowser(ref, payload, zone)
  return (
    <section
      className={css.slot}
      aria-label="Web page"
      onMouseDown={onActivate}
      onKeyDownCapture={leaveByKey}
    >
      {visible && (
        <OverlayHeader
          className={css.header}
          eyebrow={
            <span className={css.caption}>
              {`page · ${payload.browser.profile} · close detaches (session keeps running)`}
            </span>
          }
          title={session?.title || payload.title}
          status={
            <>
              <span className={css.status}>
                {[session?.url || payload.url, status].filter(Boolean).join(' · ')}
              </span>
              <span className={css.row}>
                <span className={css.leave}>
                  <Kbd>{LEAVE_KEY}</Kbd> leaves the page
                </span>
                {session?.wantsToOpen && (
                  <>
                    <span role="status" className={css.wish} data-tooltip={session.wantsToOpen}>
                      {wish(session.wantsToOpen)}
                    </span>
                    <button type="button" onClick={() => openOutside(session.wantsToOpen!)}>
                      {IN_OWN_BROWSER}
                    </button>
                  </>
                )}
                {session?.notOpened && (
                  <span role="status" className={css.wish} data-tooltip={whyNotOpened(session.notOpened)}>
                    {notOpened(session.notOpened)}
                  </span>
                )}
              </span>
              {isUsedByAgents && (
                <span className={css.status}>
                  This is your own copy. Agents have a browser of their own, with the same logins.
                </span>
              )}
              {error && (
                <span role="alert" className={classNames(css.status, css.error)} data-tooltip={error}>
                  {inPlainWords(error)}
                </span>
              )}
            </>
          }
          actions={
            <>
              <Button
                data-tooltip={isPinned ? 'Move to focus shell' : 'Pin to side dock'}
                onClick={() => (isPinned ? unpinWorkbenchSurface(ref) : pinWorkbenchSurface(ref))}
              >
                {isPinned ? 'Unpin' : 'Pin'}
              </Button>
              <Button
                variant="danger"
                data-tooltip="Destroy this page runtime; profile cookies remain"
                onClick={() => void stopDockBrowser(ref)}
              >
                Stop Page
              </Button>
              <Button
                ref={closeButton}
                variant="primary"
                data-tooltip={`${LEAVE_KEY} leads here from the page`}
                onClick={() => closeDockBrowser(ref)}
              >
                Close
              </Button>
            </>
          }
        />
      )}
      {hasEnded ? (
        <div className={css.ended}>
          <p>This page has ended.</p>
          <Button onClick={openAgain}>Open it again</Button>
        </div>
      ) : (
        <div className={css.place} data-loading={state === 'loading'}>
          <div ref={box} className={css.page} data-embedded-view tabIndex={0} />
          {isMissing && (
            <div className={classNames(css.ended, css.failed)}>
              <p role="alert">{inPlainWords((isRefused ? stopError : lastError)!)}</p>
              <Button onClick={openAgain}>Try again</Button>
              <Button onClick={() => openOutside(session?.url || payload.url)}>{IN_OWN_BROWSER}</Button>
            </div>
          )}
        </div>
      )}
    </section>
  )
}

/**
 * May stand below the components, as they read it only when they render, after the module has run.
 */
const IN_OWN_BROWSER = 'Open in your browser'

/**
 * Comes only from park: followPlace passes over a box that is less than a pixel wide or high.
 */
const NOWHERE = { x: 0, y: 0, width: 0, height: 0 }

/**
 * Answers undefined when the bridge or its method is absent and also when the call fails, so no
 * caller needs a catch.
 */
const setBounds = (sessionId: string, bounds: typeof NOWHERE) =>
  getOrlendApi()
    ?.browserSetBounds?.(sessionId, bounds)
    .catch(() => undefined)

/** Takes the page off the window, also when it goes to another document at this very moment. */
async function park(ref: string): Promise<void> {
  // Read at the moment of parking, since the session may have changed since the surface was drawn.
  const sessionId = browserSessionIdForRef(ref)
  if (!sessionId) return
  const answer = await setBounds(sessionId, NOWHERE)
  const next = browserSessionIdForRef(ref)
  // If 's1' gave way to 's2' during the wait, the call for 's1' can be turned down, and 's2' is
  // parked in its place. Only an answer that says no leads here; undefined, from an absent bridge
  // or a failed call, does not.
  if (answer?.ok === false && next && next !== sessionId) void setBounds(next, NOWHERE)
}
