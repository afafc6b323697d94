/*
 * Draws the columns of choices for starting an agent: hosts, then profiles or models, then the
 * models of a profile and the efforts where there are some. The chosen host, profile and model are
 * state of the menu, and each choice opens the column after it. Pointer and focus both choose, so
 * moving the focus by arrow keys opens columns just as hovering does. A click hands what was
 * chosen so far to `onSpawn`, except in the host column, where it only chooses.
 */
import { ChevronRight } from 'lucide-react'
import { useEffect, useLayoutEffect, useState } from 'react'
import type { CSSProperties, KeyboardEvent, ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { templateFor } from '../../../shared/harness/templates.ts'
import type { HermesProfileRow, ManagedModelEntry } from '../../../shared/ipc/records/terminal.ts'
import { getOrlendApi } from '../../app/bridge.ts'
import { sameValue } from '../../app/document/values.ts'
import { PALETTE_SURFACE } from '../../cards/card-contract.ts'
import type { AgentCascadeMenuProps, AgentSpawnChoice } from '../../cards/card-contract.ts'
import { keepInPlace } from '../../ui/keep-in-place.ts'
import css from './agent-cascade-menu.module.css'
import { actorHostChoicesFromEnrollment, effortsOf, modelChoices, positionFor } from './agent-cascade.ts'
import type { CascadeLists } from './agent-cascade.ts'
import { useHostList } from '../../cards/host-options.ts'

/** Columns of choices beside the palette. A choice at any depth makes the agent with what was chosen so far. */
export function AgentCascadeMenu({
  harness,
  anchor,
  initialHostId,
  initialAgentHostId,
  onSpawn,
  onPointerEnter,
  onPointerLeave,
}: AgentCascadeMenuProps) {
  const hasProfiles = harness === 'hermes'
  // The one host on offer until the list arrives, so an agent can be started without waiting for
  // it.
  const initialHost = { id: initialHostId, agentHost: initialAgentHostId, label: initialHostId }
  const [hosts, setHosts] = useState([initialHost])
  const [host, setHost] = useState(initialHost)
  const [profile, setProfile] = useState<HermesProfileRow>()
  const [model, setModel] = useState<ManagedModelEntry>()

  useHostList((list) => {
    // Stands in when the initial host is not among the choices. It keeps both ids, so a spawn
    // still goes to the configured host, and the label tells that it is unavailable.
    const configured = { ...initialHost, label: `${initialHostId} (unavailable)` }
    const choices = actorHostChoicesFromEnrollment(list, configured)
    setHosts(choices)
    // An arriving list puts the choice back on the initial host, with the label from the list.
    setHost(choices.find(({ id }) => id === initialHostId) ?? configured)
  })
  const { lists, profiles } = useHarnessLists(harness)

  const { displayName } = templateFor(harness)
  const models = modelChoices(lists, profile)
  const efforts = effortsOf(harness, lists, model)
  // True while the list is still loading, too. Only a list that arrived empty takes away the model
  // column and the submenu arrows of the profiles.
  const hasModels = lists.models?.length !== 0
  const showsProfileModels = hasProfiles && profile && hasModels
  // Hosts and the second column are always there. A Hermes profile whose chosen model has efforts
  // gives 2 + 1 + 1 = 4; a harness without profiles reaches 3 at most, which is the room kept from
  // the beginning.
  const columnCount = 2 + (showsProfileModels ? 1 : 0) + (efforts.length > 0 ? 1 : 0)
  // With room for the next one, or the columns would go elsewhere under the pointer that opens it.
  const place = usePlace(anchor, Math.max(3, columnCount))

  // Harness and host go into every spawn, and the column that was clicked adds what it knows. What
  // is left out was not chosen.
  const spawn = (choice: Partial<AgentSpawnChoice>) =>
    onSpawn({ harness, host: host.id, agentHost: host.agentHost, ...choice })
  // Undefined without a profile, and spreading that adds no key.
  const inProfile = profile && { profile: profile.name }

  // Three states: no list yet, a list without choices, and choices. This is the second column for
  // most harnesses and the third one for Hermes.
  const modelItems = !lists.models ? (
    <LoadingRows />
  ) : models.length === 0 ? (
    <>
      <Nothing found="No models found." why={lists.error} />
      {/* A tool that was never started has no list, and a model of its own all the same. */}
      <CascadeItem label="Its own default" onSelect={() => spawn({ ...inProfile })} />
    </>
  ) : (
    models.map((entry) => (
      <CascadeItem
        key={entry.id}
        label={entry.label}
        expanded={effortsOf(harness, lists, entry).length > 0 ? entry.id === model?.id : undefined}
        onEnter={() => setModel(entry)}
        onSelect={() => spawn({ ...inProfile, model: entry.id })}
      />
    ))
  )

  // The menu hangs on the body, outside the box of the palette, but React still passes its events
  // up to the components around it. That is why `walk` stops the keys it has used.
  return createPortal(
    <div
      {...PALETTE_SURFACE}
      className={css.cascade}
      data-stacked={place.direction === 'column' || undefined}
      style={
        {
          '--top': `${place.top}px`,
          left: place.left,
          right: place.right,
          flexDirection: place.direction,
          '--width': place.width && `${place.width}px`,
        } as CSSProperties
      }
      onPointerEnter={onPointerEnter}
      onPointerLeave={onPointerLeave}
      onKeyDown={(event) => walk(event, anchor)}
    >
      <MenuColumn label="Actor host">
        {hosts.map((choice) => (
          <CascadeItem
            key={choice.id}
            label={choice.label}
            expanded={choice.id === host.id}
            onEnter={() => setHost(choice)}
            onSelect={() => setHost(choice)}
          />
        ))}
      </MenuColumn>
      <MenuColumn label={hasProfiles ? 'Hermes profiles' : `${displayName} models`}>
        {!hasProfiles ? (
          modelItems
        ) : profiles?.length === 0 ? (
          <>
            <Nothing found="No profiles found." />
            <CascadeItem label="Its own default" onSelect={() => spawn({})} />
          </>
        ) : profiles ? (
          profiles.map((entry) => (
            <CascadeItem
              key={entry.name}
              label={entry.name}
              expanded={hasModels ? entry.name === profile?.name : undefined}
              onEnter={() => {
                setProfile(entry)
                // The model was picked under the profile before. Keeping it would leave its effort
                // column open beside a profile it was not chosen for.
                setModel(undefined)
              }}
              onSelect={() => spawn({ profile: entry.name, ...(entry.model && { model: entry.model }) })}
            />
          ))
        ) : (
          <LoadingRows />
        )}
      </MenuColumn>
      {showsProfileModels && <MenuColumn label={`${profile.name} models`}>{modelItems}</MenuColumn>}
      {model && efforts.length > 0 && (
        <MenuColumn label={`${model.label} effort`}>
          {efforts.map((effort) => (
            <CascadeItem
              key={effort}
              label={effort}
              onSelect={() => spawn({ ...inProfile, model: model.id, effort })}
            />
          ))}
        </MenuColumn>
      )}
    </div>,
    document.body,
  )
}

/** Up and down within a column, right to the next one, left to the one before, and at last back to the palette. */
function walk(event: KeyboardEvent<HTMLElement>, anchor: HTMLElement): void {
  const columns = [...event.currentTarget.children]
  // Is -1 when the focus is in none of the columns. Then right enters the first column and left
  // goes to the anchor.
  const column = columns.findIndex((one) => one.contains(document.activeElement))
  const itemsOf = (at: number) => [...(columns[at]?.querySelectorAll<HTMLElement>('[role=menuitem]') ?? [])]
  // Prefers the item whose submenu is open, so going left returns to where the path came from. A
  // column that is still loading has no items and yields undefined.
  const enter = (at: number) => {
    const items = itemsOf(at)
    return items.find((item) => item.ariaExpanded === 'true') ?? items[0]
  }
  const step = (by: number) => {
    const items = itemsOf(column)
    const current = items.findIndex((item) => item === document.activeElement)
    // Wraps around at both ends. With three items, down from the last gives 3 % 3 = 0, and up from
    // the first gives -1, which `at` reads as the last. If the column itself has the focus, no
    // item is current and the column is entered instead.
    return current < 0 ? enter(column) : items.at((current + by) % items.length)
  }
  // Built on each key press from the focus of that moment. Enter outside the host column has no
  // goal here, so the button gets its ordinary click.
  const goals: { readonly [key: string]: (() => HTMLElement | undefined) | undefined } = {
    ArrowDown: () => step(1),
    ArrowUp: () => step(-1),
    ArrowRight: () => enter(column + 1),
    ArrowLeft: () => (column > 0 ? enter(column - 1) : anchor),
    // A host has the focus and so is chosen; the models come next.
    Enter: column === 0 ? () => enter(1) : undefined,
  }
  const goal = goals[event.key]
  if (!goal) return
  // The key is used up even when there is nowhere to go, so an arrow at the last column neither
  // scrolls nor reaches the palette.
  event.preventDefault()
  event.stopPropagation()
  goal()?.focus()
}

/** Asked anew whenever the cascade opens. A list that cannot be had is empty. */
function useHarnessLists(harness: AgentCascadeMenuProps['harness']) {
  // Without `models` the list counts as loading; an empty array means that it came and held
  // nothing. The same holds for `profiles`.
  const [lists, setLists] = useState<CascadeLists>({ efforts: [] })
  const [profiles, setProfiles] = useState<readonly HermesProfileRow[]>()
  useEffect(() => {
    const api = getOrlendApi()
    // Turned off when the menu closes or the harness changes, so a late answer for the former
    // harness is dropped.
    let open = true
    // A call that the bridge lacks and one that rejects both arrive as undefined. `use` still
    // runs, which ends the loading rows with an empty list.
    const take = <Answer,>(asked: Promise<Answer> | undefined, use: (answer?: Answer) => void) =>
      void Promise.resolve(asked)
        .catch(() => undefined)
        .then((answer) => open && use(answer))
    take(api?.managedTerminalModels?.(harness), (answer) =>
      setLists({ models: answer?.models ?? [], efforts: answer?.efforts ?? [], error: answer?.error }),
    )
    if (harness === 'hermes') {
      take(api?.managedTerminalProfiles?.(), (answer) => setProfiles(answer?.profiles ?? []))
    }
    return () => {
      open = false
    }
  }, [harness])
  return { lists, profiles }
}

function usePlace(anchor: HTMLElement, columnCount: number) {
  // Measured once for the first draw, so the menu does not start out at a wrong place.
  const [place, setPlace] = useState(() => positionFor(anchor, columnCount))
  // Each time: the palette is drawn again when it moves.
  useLayoutEffect(() =>
    keepInPlace(() => {
      const next = positionFor(anchor, columnCount)
      // An equal position keeps the old object, and React then skips the redraw. The effect runs
      // after every draw, so a new object each time would go round without end.
      setPlace((now) => (sameValue(now, next) ? now : next))
    }),
  )
  return place
}

/**
 * The negative tab index lets the column take the focus without becoming a stop for the Tab key.
 */
export function MenuColumn({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div role="menu" aria-label={label} tabIndex={-1} className={css.column}>
      {children}
    </div>
  )
}

interface CascadeItemProps {
  label: string
  /** Whether its submenu is open; absent when it has none. */
  expanded?: boolean
  onEnter?: () => void
  onSelect: () => void
}

/**
 * Pointer and focus share `onEnter`, which is what lets `walk` open submenus by doing nothing but
 * moving the focus.
 */
export function CascadeItem({ label, expanded, onEnter, onSelect }: CascadeItemProps) {
  // Compared with undefined because false also means a submenu, one that is closed at the moment.
  const hasSubmenu = expanded !== undefined
  return (
    <button
      type="button"
      role="menuitem"
      aria-haspopup={hasSubmenu ? 'menu' : undefined}
      aria-expanded={expanded}
      className={css.item}
      onPointerEnter={onEnter}
      onFocus={onEnter}
      onClick={onSelect}
    >
      <span>{label}</span>
      {hasSubmenu && <ChevronRight aria-hidden="true" />}
    </button>
  )
}

/**
 * `why` carries the error that came with the list, and is left out when there is none.
 */
function Nothing({ found, why }: { found: string; why?: string }) {
  return (
    <p className={css.nothing}>
      {found}
      {why && <small>{why}</small>}
    </p>
  )
}

/**
 * The bars hold no text, so the label is what a screen reader gets. They are no menu items either,
 * and `walk` passes them by.
 */
export function LoadingRows() {
  return (
    <div role="status" aria-label="Loading options" className={css.loading}>
      <i />
      <i />
      <i />
    </div>
  )
}
