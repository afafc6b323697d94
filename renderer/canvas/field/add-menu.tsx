/*
 * Draws the add palette: a filter field above grouped rows, and a submenu for entries that have a
 * harness. Typing, arrow keys, pointer and focus all set one `highlight` index, from which the
 * active row is derived. Activating a plain entry runs its `add` with the actions, while one with
 * a harness opens the cascade at its row, and what is chosen there goes to actions.addAgent.
 * useCascade holds the one open submenu together with the timer that closes it after a delay.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { FocusEvent, KeyboardEvent } from 'react'
import type { HarnessId } from '../../../shared/canvas/types.ts'
import { state$ } from '../../app/state.ts'
import { Eyebrow } from '../../ui/captions.tsx'
import { Input } from '../../ui/fields.tsx'
import { PALETTE_SURFACE } from '../../cards/card-contract.ts'
import { AgentCascadeMenu } from '../cards/agent-cascade-menu.tsx'
import { stationHost } from './add-actions.ts'
import type { AddActions } from './add-actions.ts'
import css from './menus.module.css'
import { filterEntries } from './palette-entries.tsx'
import type { PaletteEntry } from './palette-entries.tsx'

/**
 * The grace for getting from a row to its submenu, where the entering pointer calls `keep` and
 * cancels the closing.
 */
const CASCADE_CLOSE_MS = 140

interface Cascade {
  readonly harness: HarnessId
  readonly anchor: HTMLElement
}

/** Everything that can be put on the canvas, to be filtered by typing and picked by pointer or keys. */
export function AddMenu({ actions }: { actions: AddActions }) {
  const [query, setQuery] = useState('')
  const [highlight, setHighlight] = useState(0)
  const room = useRef<HTMLDivElement>(null)
  const list = useRef<HTMLDivElement>(null)
  const cascade = useCascade()
  // The field stays where it is, however few rows its text leaves.
  useLayoutEffect(() => {
    // Measured once, before the first paint, while the query is still empty.
    room.current!.style.height = `${room.current!.offsetHeight}px`
  }, [])

  const entries = filterEntries(query)
  // Clamped on reading, because the list can shrink under the highlight: index 7 with 3 entries
  // gives 2. An empty list gives 0, where no entry is found.
  const active = Math.max(0, Math.min(highlight, entries.length - 1))
  const rowOf = (key: string) => list.current?.querySelector<HTMLElement>(`[data-key="${key}"]`)

  const activate = (entry: PaletteEntry) => {
    const row = rowOf(entry.key)
    if (!entry.harness) entry.add?.(actions)
    else if (row) {
      // Focus alone opens the cascade through the row's onFocus. The call after it serves a row
      // that already had the focus and gets no event; otherwise it finds the same harness and
      // anchor and changes nothing.
      row.focus()
      cascade.open({ harness: entry.harness, anchor: row })
    }
  }

  // React events bubble along the component tree, so keys from the cascade can arrive here
  // although its elements lie outside this palette.
  const onKeyDown = (event: KeyboardEvent) => {
    const target = event.target as Node
    // The cascade has keys of its own.
    if (!event.currentTarget.contains(target)) return
    const isOnRow = list.current!.contains(target)
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (step) {
      // Stops at the ends and does not wrap: ArrowUp on row 0 stays at 0.
      const next = Math.max(0, Math.min(active + step, entries.length - 1))
      const row = rowOf(entries[next]?.key ?? '')
      setHighlight(next)
      // With the name of its group, if that stands over it.
      row?.parentElement!.scrollIntoView({ block: 'nearest' })
      // Focus moves along only if it was on a row. From the filter field it stays there, so that
      // typing can go on.
      if (isOnRow) row?.focus()
    } else if (event.key === 'Enter' && !isOnRow) {
      // Only for Enter in the field. On a row the button handles the key itself, and the entry
      // would be activated twice.
      if (entries[active]) activate(entries[active])
    } else return
    // Reached only by the keys used above; the others have returned and still edit the filter
    // text.
    event.preventDefault()
    event.stopPropagation()
  }

  const { agentHostId } = state$.getState().settings.station
  return (
    <div ref={room} className={css.room}>
      <div {...PALETTE_SURFACE} className={`${css.palette} nowheel nodrag nopan`} onKeyDown={onKeyDown}>
        <Input
          autoFocus
          value={query}
          placeholder="filter kinds…"
          aria-label="Filter add menu"
          className={css.filter}
          onChange={(event) => {
            setQuery(event.target.value)
            // Back to the first match, which is what Enter then picks.
            setHighlight(0)
            // The row that the submenu belongs to may move or disappear.
            cascade.close()
          }}
        />
        <div ref={list} className={css.rows}>
          {entries.length === 0 && <p className={css.empty}>No matches.</p>}
          {entries.map((entry, index) => (
            <div key={entry.key}>
              {entry.group !== entries[index - 1]?.group && (
                <div className={css.group}>
                  <Eyebrow size="xs">{entry.group}</Eyebrow>
                </div>
              )}
              <PaletteRow
                entry={entry}
                active={index === active}
                cascade={cascade}
                onReach={() => setHighlight(index)}
                onActivate={() => activate(entry)}
              />
            </div>
          ))}
        </div>
        {cascade.shown && (
          <AgentCascadeMenu
            key={cascade.shown.harness}
            {...cascade.shown}
            initialHostId={stationHost()}
            initialAgentHostId={agentHostId?.trim() || stationHost()}
            onSpawn={actions.addAgent}
            onPointerEnter={cascade.keep}
            onPointerLeave={cascade.closeSoon}
          />
        )}
      </div>
    </div>
  )
}

interface PaletteRowProps {
  readonly entry: PaletteEntry
  readonly active: boolean
  readonly cascade: ReturnType<typeof useCascade>
  readonly onReach: () => void
  readonly onActivate: () => void
}

function PaletteRow({ entry, active, cascade, onReach, onActivate }: PaletteRowProps) {
  const { key, label, sub, Sub, icon, name, harness } = entry
  const open = (anchor: HTMLElement) => harness && cascade.open({ harness, anchor })
  // Falsy for an entry without a harness, and spreading that adds no props to the button.
  const agentProps = harness && {
    'aria-haspopup': 'menu' as const,
    'aria-expanded': cascade.shown?.harness === harness,
    onBlur: ({ relatedTarget }: FocusEvent) => {
      // Into the cascade: it stands in a palette surface of its own, with menus inside.
      if (!(relatedTarget instanceof Element && relatedTarget.closest('[role="menu"]'))) cascade.closeSoon()
    },
    onPointerLeave: cascade.closeSoon,
    onKeyDown: (event: KeyboardEvent<HTMLElement>) => {
      if (!['ArrowRight', 'Enter', ' '].includes(event.key)) return
      // Keeps Enter and Space from also clicking the button, since the click would not take the
      // focus into the submenu.
      event.preventDefault()
      open(event.currentTarget)
      // The submenu is not in the page until React has rendered it, hence the wait for a frame. An
      // item that is already expanded gets the focus, otherwise the menu itself.
      requestAnimationFrame(() => {
        const hosts = document.querySelector<HTMLElement>('[data-palette-surface] [role="menu"]')
        const chosen = hosts?.querySelector<HTMLElement>('[aria-expanded="true"]')
        ;(chosen ?? hosts)?.focus()
      })
    },
  }
  return (
    <button
      type="button"
      data-key={key}
      data-active={active}
      // The row says it all: no tooltip over the menu.
      data-tooltip=""
      aria-label={name}
      className={css.row}
      onClick={onActivate}
      onFocus={({ currentTarget }) => {
        onReach()
        open(currentTarget)
      }}
      onPointerMove={(event) => {
        // The pointer moves many times within one row; the check spares setting the same highlight
        // again.
        if (!active) onReach()
        if (harness) open(event.currentTarget)
        else cascade.close()
      }}
      {...agentProps}
    >
      <span className={css.icon}>{icon}</span>
      <span className={css.label}>{label}</span>
      {sub && <small>{Sub ? <Sub /> : sub}</small>}
      {harness && <span className={css.chevron}>›</span>}
    </button>
  )
}

function useCascade() {
  const [shown, setShown] = useState<Cascade>()
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const keep = () => clearTimeout(timer.current)
  // Returns `keep` as the cleanup, so a pending close is cancelled when the palette goes away.
  useEffect(() => keep, [])
  return {
    shown,
    keep,
    open: (next: Cascade) => {
      keep()
      // Hands back the old object for the same row, so React can skip the render; pointer moves
      // call this over and over.
      setShown((now) => (now?.harness === next.harness && now.anchor === next.anchor ? now : next))
    },
    close: () => {
      keep()
      setShown(undefined)
    },
    closeSoon: () => {
      // Drops the earlier timer, so at most one is pending and the delay counts from the last
      // call.
      keep()
      timer.current = setTimeout(() => setShown(undefined), CASCADE_CLOSE_MS)
    },
  }
}
