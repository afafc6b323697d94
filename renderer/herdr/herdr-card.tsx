/*
 * Draws the card of a node that is bound to a herdr pane and handles what can be done from it.
 * `HerdrCard` chooses between an unbound note, a static card for a pane that runs elsewhere, and
 * the live card. The live card reads meta and connection state from `shownPanes$`, keeps them
 * fresh through `useFreshMeta`, and turns them into texts with `cardText`. From there the title
 * opens or renames the pane, and the service row opens its page or probes it again.
 */
import { useRef } from 'react'
import type { MouseEvent } from 'react'
import { useStore } from 'zustand'
import { resolveNodeHostId, runsElsewhere } from '../../shared/canvas/station-hosts.ts'
import type { CanvasNode, DevevHerdr } from '../../shared/canvas/types.ts'
import type { HerdrServiceProjection } from '../../shared/ipc/records/herdr.ts'
import { getOrlendApi } from '../app/bridge.ts'
import { addNode } from '../app/document/document.ts'
import { makePageNode, resolveAuthoredPageHost } from '../app/document/factories.ts'
import { resolvePageSpawnDefaults } from '../../shared/canvas/region-defaults.ts'
import { editText } from '../app/document/setters.ts'
import { openAsPage } from '../app/open-address.ts'
import { state$, usePageState } from '../app/state.ts'
import type { EntityBodyProps } from '../cards/card-contract.ts'
import { CardLine, nodeName } from '../cards/card-body.tsx'
import { LineEditor } from '../cards/card-editors.tsx'
import { PREWARM_THROTTLE_MS } from '../ui/card-helpers.ts'
import { ActivityMarkFromSpec } from '../ui/marks/activity-mark.tsx'
import { herdrActivity } from '../ui/marks/activity.ts'
import { HarnessMark } from '../ui/marks/harness-mark.tsx'
import { cardText } from './card-text.ts'
import css from './herdr-card.module.css'
import { shownPanes$ } from './herdr-facts.ts'
import { HERDR_NODE_SIZE, openHerdrTerminal } from './pane-views.ts'
import { probeHerdrServiceMap } from './service-map.ts'
import { useFreshMeta } from './use-fresh-meta.ts'

const OPEN_GUARD_MS = 700
const PREWARM_GRID = { cols: 120, rows: 32 }
const PAGE_GAP = 40

/** What runs in a pane, how it is, and where it sits. */
export function HerdrCard(props: EntityBodyProps) {
  const herdr = props.node.devev?.herdr
  // This hook has to run before the early returns, since hooks must be called in the same order on
  // each render. That is why it copes with a missing `herdr` itself.
  const elsewhere = usePageState(({ settings }) => herdr && runsElsewhere(herdr.host, settings.station))
  if (!herdr) return <CardLine dim>herdr unbound</CardLine>
  if (elsewhere) return <PaneElsewhere node={props.node} herdr={herdr} where={elsewhere} />
  return <BoundPane {...props} herdr={herdr} />
}

/**
 * No meta is passed to `cardText`, so title and place rest on the node and its binding alone.
 * Nothing here subscribes to the pane or refreshes it.
 */
function PaneElsewhere({ node, herdr, where }: { node: CanvasNode; herdr: DevevHerdr; where: string }) {
  const { agent, title, program, place, placeIds } = cardText(nodeName(node), herdr, undefined)
  return (
    <div className={css.card}>
      <div className={css.head}>
        <HarnessMark agent={agent} size={28} />
        <div className={css.name}>
          <strong className={css.title}>{title}</strong>
          <small>{program}</small>
        </div>
      </div>
      <CardLine dim tip={placeIds}>
        {place}
      </CardLine>
      <CardLine dim lines={2}>
        {where}
      </CardLine>
    </div>
  )
}

/**
 * A component of its own, so that the subscriptions, the refresh and the prewarming are set up
 * only for a bound pane that does not run elsewhere.
 */
function BoundPane({ node, herdr, selected, ...rename }: EntityBodyProps & { herdr: DevevHerdr }) {
  const entry = useStore(shownPanes$, ({ metaByNodeId }) => metaByNodeId[node.id])
  const connState = useStore(shownPanes$, ({ connectionByNodeId }) => connectionByNodeId[node.id]?.state)
  useFreshMeta(node.id, herdr)
  const prewarm = usePrewarm(herdr)

  const { meta, status, error } = entry ?? {}
  const text = cardText(nodeName(node), herdr, entry)
  // What the agent did last says nothing once nobody answers.
  const agentStatus = error ? undefined : meta?.agentStatus
  // A pane without a recorded connection counts as connected, so a new card does not start out
  // looking broken.
  const activity = herdrActivity({ agentStatus, metaStatus: status, connState: connState ?? 'connected' })
  // An error replaces the activity's label and hides the folder, leaving the error as the whole
  // line. `|| undefined` removes the `data-error` attribute instead of writing "false".
  return (
    <div className={css.card} onPointerEnter={prewarm}>
      <div className={css.head}>
        <HarnessMark agent={text.agent} size={28} focused={meta?.focused} />
        <div className={css.name}>
          {rename.renaming ? (
            <Rename node={node} onDone={rename.onRenameDone} />
          ) : (
            <Title node={node} herdr={herdr} selected={selected} onRename={rename.onRequestRename}>
              {text.title}
            </Title>
          )}
          <small>{text.program}</small>
        </div>
        <ActivityMarkFromSpec size="inline" spec={error ? { ...activity, label: error } : activity} />
      </div>
      <CardLine dim tip={text.placeIds}>
        {text.place}
      </CardLine>
      {text.service && <ServiceRow node={node} herdr={herdr} service={meta?.service} badge={text.service} />}
      <p className={css.line} data-error={error !== undefined || undefined} data-tooltip={text.lineTip}>
        {!error && text.folder && <b>{text.folder}</b>}
        {!error && text.folder && text.line && ' — '}
        {text.line}
      </p>
    </div>
  )
}

function Rename({ node, onDone }: { node: CanvasNode; onDone?: () => void }) {
  // The name is the first line of the node's text, so only that line is replaced: "old" followed
  // by a line "notes" becomes "new" followed by "notes". Blank and unchanged names are ignored, as
  // are nodes of another type.
  const rename = (name: string) => {
    if (node.type !== 'text' || !name.trim() || name.trim() === nodeName(node)) return
    editText(node.id, [name.trim(), ...node.text.split('\n').slice(1)].join('\n'))
  }
  return (
    <LineEditor
      label="Rename agent node"
      initial={nodeName(node)}
      onSave={rename}
      onClose={() => onDone?.()}
    />
  )
}

interface TitleProps {
  node: CanvasNode
  herdr: DevevHerdr
  selected?: boolean
  onRename?: () => void
  children: string
}

/** Opens the pane at once when it is pressed; on a selected card it can be renamed. */
function Title({ node, herdr, selected, onRename, children }: TitleProps) {
  // Minus infinity lets the first press through. Starting from 0 would block a press within the
  // first 700 ms of the page, because `performance.now()` counts from its load.
  const openedAt = useRef(-Infinity)
  const open = () => {
    const now = performance.now()
    // One press can reach `open` twice, on pointer down and again on the click that follows it.
    // The second call within 700 ms is dropped.
    if (now - openedAt.current < OPEN_GUARD_MS) return
    openedAt.current = now
    openHerdrTerminal(node.id, herdr, nodeName(node))
  }
  return (
    <button
      type="button"
      className={`${css.title} nodrag nopan`}
      data-tooltip={selected ? 'double-click to rename' : 'open terminal'}
      onPointerDown={(event) => {
        event.stopPropagation()
        // Only the main button opens. On a selected card the press does nothing yet, which leaves
        // room for the double click that renames.
        if (!selected && event.button === 0) open()
      }}
      // The keyboard belongs to the view that has just opened.
      onMouseDown={(event) => !selected && event.preventDefault()}
      onClick={(event) => {
        event.stopPropagation()
        // A key press on a button counts as no click.
        if (!selected || event.detail === 0) open()
      }}
      onDoubleClick={(event) => {
        if (!selected) return
        event.stopPropagation()
        onRename?.()
      }}
    >
      {children}
    </button>
  )
}

interface ServiceRowProps {
  node: CanvasNode
  herdr: DevevHerdr
  service?: HerdrServiceProjection
  badge: string
}

function ServiceRow({ node, herdr, service, badge }: ServiceRowProps) {
  // Without an address there is no "page" key, and the tooltip repeats the badge. The "sync" key
  // stays in either case.
  const url = service?.url
  return (
    <div className={css.service} data-health={service?.health} data-tooltip={url ?? badge}>
      <span>{badge}</span>
      {url && (
        <CardKey
          tooltip={`Open page · ${url}`}
          onPress={() => void openAsPage(url, () => addPageBeside(node, url))}
        >
          page
        </CardKey>
      )}
      <CardKey tooltip="Sync process/port probe" onPress={() => void probeHerdrServiceMap(node.id, herdr)}>
        sync
      </CardKey>
    </div>
  )
}

interface CardKeyProps {
  tooltip: string
  onPress: () => void
  children: string
}

function CardKey({ tooltip, onPress, children }: CardKeyProps) {
  const press = (event: MouseEvent) => {
    // Keeps the press from also reaching the click handlers of the card around it.
    event.stopPropagation()
    onPress()
  }
  return (
    <button type="button" className={`${css.key} nodrag nopan`} data-tooltip={tooltip} onClick={press}>
      {children}
    </button>
  )
}

function addPageBeside(card: CanvasNode, url: string): void {
  const { width, height } = HERDR_NODE_SIZE
  // A card at x 100 that is 300 wide puts the page at 100 + 300 + 40 = 440, with its centre at 440
  // + 150 = 590. A missing or zero width falls back to the default size.
  const x = card.x + (card.width || width) + PAGE_GAP
  const centre = { x: x + (card.width || width) / 2, y: card.y + height / 2 }
  // The defaults are looked up at the centre of the new page, not of the card, so a page that
  // lands in another region takes that region's profile.
  const seed = resolvePageSpawnDefaults(state$.getState().doc, centre.x, centre.y)
  const host = resolveAuthoredPageHost(seed?.host, resolveNodeHostId(card))
  addNode(makePageNode(x, card.y, url, { profile: seed?.profile }, host), { edit: false })
}

/** Watches the pane as soon as the pointer comes near, so that its view can paint at once. */
function usePrewarm({ host, session = null, terminalId }: DevevHerdr): () => void {
  // Kept in a ref, because noting the time must not render the card again.
  const last = useRef({ terminalId: '', at: 0 })
  return () => {
    const now = Date.now()
    // The throttle applies per terminal: if the pane gets another terminal, the next pointer entry
    // prewarms at once.
    const isWarm = last.current.terminalId === terminalId && now - last.current.at < PREWARM_THROTTLE_MS
    if (!terminalId || isWarm) return
    // Noted before the request goes out, so a failed request also waits out the throttle. Its
    // rejection is swallowed, since prewarming only saves time and opening the pane does not wait
    // for it here.
    last.current = { terminalId, at: now }
    const input = { hostId: host, session, terminalId, ...PREWARM_GRID }
    void getOrlendApi()
      ?.herdrObserveTouch?.(input)
      .catch(() => undefined)
  }
}
