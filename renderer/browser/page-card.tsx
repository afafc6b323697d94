/*
 * Draws the card of a link whose page runs in a browser profile, and opens that page in the dock.
 * Nodes without a binding and pages of another machine are sorted out first. What is left reads
 * its session from the browser store, and whether it is docked and what went wrong from the dock
 * store. The buttons call into the page surfaces, and the card follows as the stores change.
 * Opening makes the same checks on its own, so it works without a drawn card.
 */
import { Globe } from 'lucide-react'
import { useEffect } from 'react'
import type { MouseEvent, ReactNode } from 'react'
import { useStore } from 'zustand'
import { nodeRefOf } from '../../shared/canvas/node-ref.ts'
import {
  DEFAULT_STATION_HOST_ID,
  machineOfHost,
  resolveNodeHostId,
  whereItRuns,
} from '../../shared/canvas/station-hosts.ts'
import type { Station } from '../../shared/canvas/station-hosts.ts'
import type { DevevBrowser, LinkNode } from '../../shared/canvas/types.ts'
import { browser$, refreshBrowserSession } from './browser-sessions.ts'
import { hostOf } from '../app/document/node-text.ts'
import { dock$ } from '../app/dock.ts'
import { state$, usePageState } from '../app/state.ts'
import { Button } from '../ui/button.tsx'
import { ActivityMarkFromSpec } from '../ui/marks/activity-mark.tsx'
import { browserActivity } from '../ui/marks/activity.ts'
import { oneLine } from '../../shared/one-line.ts'
import { CardBody, CardLine } from '../cards/card-body.tsx'
import { openOutside } from '../app/open-address.ts'
import { inPlainWords, notOpened, whyNotOpened, wish } from './plain-words.ts'
import css from './page-card.module.css'
import { closeDockBrowser, openDockBrowser, stopDockBrowser } from './page-surfaces.ts'

/**
 * In these states the card shows the page's own title, if it has one, and offers to stop the page.
 * Without a session the state counts as 'idle', which is not among them.
 */
const WARM = ['loading', 'ready', 'failed', 'detached']

/** A link that the station's own browser holds open. */
export function PageCard({ node }: { node: LinkNode }) {
  const ref = usePageState(({ canvasName }) => nodeRefOf(canvasName, node.id))
  const elsewhere = usePageState(({ settings }) => opensElsewhere(node, settings.station))
  const browser = node.devev?.browser
  // The returns come after the hooks, because React needs the same hooks in the same order at each
  // render.
  if (!ref || !browser) return <CardLine dim>page unbound</CardLine>
  if (elsewhere) {
    return (
      <CardBody caption={<span className={css.profile}>{browser.profile}</span>}>
        <span className={css.title}>
          <Globe />
          <strong>{oneLine(hostOf(node.url))}</strong>
        </span>
        <CardLine dim lines={2} tip={elsewhere}>
          {elsewhere}
        </CardLine>
      </CardBody>
    )
  }
  // A component of its own, so that its hooks run only with a reference and a binding at hand.
  return <BoundPage node={node} pageRef={ref} browser={browser} />
}

/**
 * Reads the state at the moment of the call. Without a reference or a binding nothing happens; for
 * a page of another machine the reason goes into the error of the page state, and no surface is
 * opened.
 */
export function openPage(node: LinkNode): void {
  const { id, url, devev } = node
  const { canvasName, settings } = state$.getState()
  const ref = nodeRefOf(canvasName, id)
  if (!ref || !devev?.browser) return
  const elsewhere = opensElsewhere(node, settings.station)
  if (elsewhere) return state$.setState({ error: `The page cannot be used here: ${elsewhere}.` })
  // An empty title falls back to the host as well, which ?? would not do.
  const title = browser$.getState().sessionByRef[ref]?.title || hostOf(url)
  void openDockBrowser(ref, { nodeId: id, browser: devev.browser, url, title })
}

/** A page opens only on its own machine, even when another one can be reached. Nothing for a page of this one. */
function opensElsewhere(node: LinkNode, station: Station): string | undefined {
  const hostId = resolveNodeHostId(node)
  // The machine is compared and not the host id itself, since the station decides which machine a
  // host id leads to. Undefined means that the page can be opened here; otherwise the answer is
  // the text that the card and the error show.
  return machineOfHost(hostId, station) === DEFAULT_STATION_HOST_ID ? undefined : whereItRuns(hostId)
}

interface BoundPageProps {
  node: LinkNode
  pageRef: string
  browser: DevevBrowser
}

function BoundPage({ node, pageRef: ref, browser }: BoundPageProps) {
  // Asks for the session again when the reference or the binding changes. The void matters: React
  // takes what an effect returns for its cleanup, and a promise is none.
  useEffect(() => void refreshBrowserSession(ref), [ref, browser])
  // Picks the session of this page alone, so news of another page does not render this card again.
  const session = useStore(browser$, ({ sessionByRef }) => sessionByRef[ref])
  const stopError = useStore(dock$, ({ stopErrorByRef }) => stopErrorByRef[ref])
  // Reduced to a boolean within the selector, so other changes of the registry leave the card
  // alone until this answer flips.
  const docked = useStore(dock$, ({ registry }) =>
    registry.surfaces.some(({ kind, id }) => kind === 'browser' && id === ref),
  )

  // Before the first answer there is no session: the card then shows an idle, detached page with
  // the host as its title.
  const { state = 'idle', attached = false, title, lastError } = session ?? {}
  const isWarm = WARM.includes(state)
  const host = hostOf(node.url)
  // A page that stands in the dock while its session is not attached yet counts as attaching.
  const activity = browserActivity({ state, attaching: docked && !attached })
  // A failed page carries its own reason on the mark in place of the general label.
  const spec = state === 'failed' && lastError ? { ...activity, label: inPlainWords(lastError) } : activity
  // The error of a stop goes before the session's last one. An empty string counts as no error at
  // both places.
  const error = inPlainWords(stopError || lastError || '')
  const open = () => openPage(node)

  return (
    <CardBody
      caption={<span className={css.profile}>{browser.profile}</span>}
      captionTip={`profile · ${browser.profile}`}
      aside={<ActivityMarkFromSpec size="inline" spec={spec} />}
    >
      <button
        type="button"
        className={`${css.title} nodrag nopan`}
        data-tooltip="Attach browser surface"
        onClick={alone(open)}
      >
        <Globe />
        <strong>{oneLine((isWarm && title) || host)}</strong>
      </button>
      <PageNews pageRef={ref}>
        <CardLine dim tip={oneLine(node.url)}>
          {oneLine(node.url)}
        </CardLine>
      </PageNews>
      <div className={`${css.actions} nodrag nopan`} onPointerDown={(event) => event.stopPropagation()}>
        <Button size="xs" onClick={alone(open)}>
          open
        </Button>
        {attached && (
          <Button size="xs" onClick={alone(() => closeDockBrowser(ref))}>
            detach
          </Button>
        )}
        {isWarm && (
          <Button
            size="xs"
            variant="danger"
            data-tooltip="Destroy this page runtime; profile cookies remain"
            onClick={alone(() => void stopDockBrowser(ref))}
          >
            stop page
          </Button>
        )}
        {error && (
          <span className={css.error} data-tooltip={error} role={stopError ? 'alert' : undefined}>
            {error}
          </span>
        )}
      </div>
    </CardBody>
  )
}

/** In place of the address, when there is something to know before the page is opened, or another one. */
function PageNews({ pageRef, children }: { pageRef: string; children: ReactNode }) {
  // Answers a boolean, so a new overview renders this part again only when its own page enters or
  // leaves the list.
  const endsNext = useStore(browser$, ({ overview }) => overview.endNext.includes(pageRef))
  const isUsed = useStore(browser$, ({ overview }) => overview.usedByAgents.includes(pageRef))
  const wanted = useStore(browser$, ({ sessionByRef }) => sessionByRef[pageRef]?.wantsToOpen)
  const unopened = useStore(browser$, ({ sessionByRef }) => sessionByRef[pageRef]?.notOpened)
  // There is room for one piece of news, and the order of these branches decides which: an address
  // that the page wants to open, one that was not opened, an end that is near, then use by agents.
  // A page that is used by agents and also wants to open an address shows only the latter.
  if (wanted) {
    return (
      <button
        type="button"
        className={`${css.news} nodrag nopan`}
        data-tooltip={`Open ${oneLine(wanted)} in your own browser`}
        onPointerDown={(event) => event.stopPropagation()}
        onClick={alone(() => openOutside(wanted))}
      >
        {wish(wanted)}
      </button>
    )
  }
  if (unopened) {
    return (
      <p className={css.news} data-tooltip={whyNotOpened(unopened)}>
        {notOpened(unopened)}
      </p>
    )
  }
  if (endsNext) {
    return (
      <p className={css.news} data-tooltip="So many pages stay open at once. The settings allow more.">
        ends when you open one more page
      </p>
    )
  }
  // With nothing to tell, the address line passed in by the card stays.
  if (!isUsed) return children
  return (
    <p
      className={css.news}
      data-tone="agent"
      data-tooltip="“open” shows your own copy, with the same logins."
    >
      an agent has it open in a browser of its own
    </p>
  )
}

/** The click is for the button, not for the card under it. */
const alone = (action: () => void) => (event: MouseEvent) => {
  // Comes first, so the click stays off the card even when the action throws.
  event.stopPropagation()
  action()
}
