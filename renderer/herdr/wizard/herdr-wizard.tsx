/*
 * Draws the wizard from the wizard$ store and turns presses, clicks and keys into picks. Mounting
 * starts the wizard; from then on a row's pick or the create form changes the store, and the new
 * step is drawn from it. The filter field takes the focus at each step, so the whole walk can be
 * done from the keyboard. A mouse picks on press rather than on release, which is why a guard and
 * short-lived window listeners keep the rest of the same gesture away from the next step.
 */
import { useEffect, useRef, useState } from 'react'
import type { KeyboardEvent, Ref } from 'react'
import { useStore } from 'zustand'
import type { RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import { useHostList } from '../../cards/host-options.ts'
import { Button } from '../../ui/button.tsx'
import { Eyebrow } from '../../ui/captions.tsx'
import { FieldLabel, Input } from '../../ui/fields.tsx'
import { FocusSurface } from '../../ui/focus-surface.tsx'
import { ActivityMark } from '../../ui/marks/activity-mark.tsx'
import { OverlayHeader } from '../../ui/overlay-header.tsx'
import { herdr$ } from '../herdr-store.ts'
import { closeHerdrWizard } from '../pane-views.ts'
import type { WizardStep } from './bootstrap.ts'
import css from './herdr-wizard.module.css'
import { NO_PICK, pickFromClick, pickFromPointer } from './pick-guard.ts'
import { wizardRows } from './rows.ts'
import type { WizardRow } from './rows.ts'
import { createHere, overrideRegion, setFilter, startWizard, wizard$ } from './wizard.ts'

const TITLES: Readonly<Record<WizardStep, string>> = {
  host: 'Host',
  session: 'Session',
  workspace: 'Space (workspace)',
  tab: 'Tab',
  pane: 'Pane',
}

/** Walks from a host to one of its panes, and puts a node for the pane on the canvas. Made anew for each opening. */
export function HerdrWizard() {
  // The void matters: React would take a returned promise for a cleanup function.
  useEffect(() => void startWizard(), [])
  const { step, error, creating } = useStore(wizard$)
  const filter = useRef<HTMLInputElement>(null)
  // The row that was picked is gone, and the keyboard with it.
  useEffect(() => filter.current!.focus(), [step])
  return (
    <FocusSurface
      label="Attach herdr pane"
      measure="form"
      height="fit"
      layer="detail"
      panelClassName={css.wizard}
      onClose={closeHerdrWizard}
    >
      <Header />
      <div className={css.body} onKeyDown={moveAlongRows}>
        <Filter field={filter} />
        {error && (
          <p className={css.error} role="alert">
            {error}
          </p>
        )}
        <Rows />
        {step === 'host' && <LeftOut />}
      </div>
      {(step === 'workspace' || step === 'tab' || step === 'pane') && (
        <CreateBox key={step} step={step} creating={creating} />
      )}
    </FocusSurface>
  )
}

function Header() {
  const { step, seedApplied, loading, creating } = useStore(wizard$)
  const seed = useStore(herdr$, (state) => state.wizardSeed)
  const waiting = useStore(herdr$, (state) => state.wizardNodeId)
  // For host box, the default session and workspace w1 the status reads "region · box · default ·
  // w1": a null session is spelled out, and parts the seed lacks are dropped by the filter below.
  const region = seedApplied &&
    seed && [seed.host, seed.session === null ? 'default' : seed.session, seed.workspaceId, seed.tabId]
  const regionStatus = region
    ? `region · ${region.filter(Boolean).join(' · ')}`
    : loading && seed && 'looking up the region’s defaults…'
  return (
    <OverlayHeader
      eyebrow="herdr · attach"
      title={TITLES[step]}
      status={waiting === null ? regionStatus : 'another pane for the card whose pane is lost'}
      actions={
        <>
          {seedApplied && (
            <Button
              data-tooltip={`${waiting === null ? 'Ignore region defaults and pick' : 'Pick'} host/session freely`}
              // What is being made belongs to the host that would be let go.
              disabled={creating}
              onClick={overrideRegion}
            >
              override
            </Button>
          )}
          <Button onClick={closeHerdrWizard}>cancel</Button>
        </>
      }
    />
  )
}

function Filter({ field }: { field: Ref<HTMLInputElement> }) {
  const filter = useStore(wizard$, (state) => state.filter)
  return (
    <Input
      ref={field}
      type="text"
      aria-label="Filter"
      placeholder="filter…"
      autoComplete="off"
      spellCheck={false}
      value={filter}
      onChange={(event) => setFilter(event.target.value)}
      onKeyDown={(event) => {
        // An Enter that only confirms composed text, as in Japanese input, must not pick a row.
        if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
        event.preventDefault()
        // A click made by script brings no mousedown, so it passes through pickFromClick like a
        // key press on the row itself.
        rowButtons(event.currentTarget)[0]?.click()
      }}
    />
  )
}

function Rows() {
  const wizard = useStore(wizard$)
  // Kept in a ref because it has to last from the press to the click while the step, and with it
  // the rows, changes in between. Nothing drawn depends on it.
  const guard = useRef(NO_PICK)
  const rows = wizardRows(wizard, wizard.filter)
  const answer = (decide: typeof pickFromClick, row: WizardRow) => {
    // The next step may have a row of the same name in the same place.
    const { run, state } = decide(guard.current, `${wizard.step} ${row.key}`, performance.now())
    // Stored even when the row does not run: a press that is refused still has to silence the
    // click that follows it.
    guard.current = state
    if (run) row.pick()
  }
  if (rows.length === 0) {
    return (
      <div className={css.empty}>
        {wizard.loading ? (
          <>
            <ActivityMark mode="wave" tone="amber" label="loading" />
            loading…
          </>
        ) : (
          'No matches.'
        )}
      </div>
    )
  }
  return (
    <ul className={css.rows}>
      {rows.map((row) => (
        <li key={row.key}>
          <button
            type="button"
            data-row=""
            className={css.row}
            onMouseDown={(event) => {
              // Other buttons neither pick nor take part in the guard.
              if (event.button !== 0) return
              // The keyboard belongs to the next step.
              event.preventDefault()
              // Comes before the pick, which may replace this row or close the wizard. The
              // listeners sit on the window and outlast both.
              holdRestOfDoubleClick(event)
              answer(pickFromPointer, row)
            }}
            onClick={() => answer(pickFromClick, row)}
          >
            <strong>{row.label}</strong>
            <small>{row.sub}</small>
          </button>
        </li>
      ))}
    </ul>
  )
}

/** The machines that cannot be picked, and why. */
function LeftOut() {
  const [hosts, setHosts] = useState<readonly RemoteHost[]>([])
  useHostList(setHosts)
  // Only remote machines are named here, and only those whose capabilities lack herdr.
  const without = hosts.filter(
    ({ kind, capabilities }) => kind === 'remote' && !capabilities.includes('herdr'),
  )
  if (without.length === 0) return null
  return (
    <p className={css.leftOut}>
      Not listed: {without.map(({ id, label }) => label || id).join(', ')}. Herdr is off there; Settings ›
      Hosts turns it on.
    </p>
  )
}

interface CreateBoxProps {
  step: 'workspace' | 'tab' | 'pane'
  creating: boolean
}

function CreateBox({ step, creating }: CreateBoxProps) {
  // The box is keyed by its step, so what was typed for a workspace is not carried over to a tab.
  const [cwd, setCwd] = useState('')
  const [label, setLabel] = useState('')
  // A plain function rather than a component: a component defined here would be a new type on each
  // render, and its input would lose the focus with every letter.
  const field = (name: string, value: string, onChange: (value: string) => void) => (
    <FieldLabel>
      {name}
      <Input
        type="text"
        autoComplete="off"
        spellCheck={false}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </FieldLabel>
  )
  // A workspace asks for both fields, a tab only for the label and a pane only for the cwd. The
  // values go out as typed; createHere trims them.
  return (
    <form
      className={css.create}
      onSubmit={(event) => {
        event.preventDefault()
        void createHere({ cwd, label })
      }}
    >
      <Eyebrow>+ create</Eyebrow>
      <div>
        {step !== 'tab' && field('cwd', cwd, setCwd)}
        {step !== 'pane' && field('label', label, setLabel)}
        <Button type="submit" disabled={creating}>
          create {step}
        </Button>
      </div>
    </form>
  )
}

/**
 * Rows are found through the enclosing dialog, so the filter field and the body around it can both
 * ask. The order is that of the page, so the first entry is the top row that passes the filter.
 */
const rowButtons = (inside: Element): readonly HTMLElement[] =>
  Array.from(inside.closest('[role=dialog]')!.querySelectorAll<HTMLElement>('[data-row]'))

function moveAlongRows(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
  if (!step) return
  event.preventDefault()
  // The filter field is stop 0 and the rows follow. The create form lies outside this element, so
  // its inputs are not among the stops.
  const stops = [event.currentTarget.querySelector('input')!, ...rowButtons(event.currentTarget)]
  // There is no wrapping: with three rows the stops are 0 to 3, and Down on stop 3 looks up stop
  // 4, which is undefined, so the focus stays. Up from the filter looks up -1 and does nothing
  // either.
  stops[stops.indexOf(document.activeElement as HTMLInputElement) + step]?.focus()
}

/** A second press within this time was meant for the step before. */
const DOUBLE_CLICK_MS = 300
const DOUBLE_CLICK_PX = 6

/** It would reach the next step, or the canvas under a wizard that is done: there a double-click makes a note. */
function holdRestOfDoubleClick({ clientX, clientY }: Pick<MouseEvent, 'clientX' | 'clientY'>): void {
  const hold = (event: MouseEvent) => {
    // A press 2 pixels away is held back, while one that is 6 pixels off both ways is about 8.5
    // away and goes through, so a quick press on another row still counts.
    if (Math.hypot(event.clientX - clientX, event.clientY - clientY) > DOUBLE_CLICK_PX) return
    event.preventDefault()
    event.stopPropagation()
  }
  for (const type of ['pointerdown', 'mousedown', 'click', 'dblclick'] as const) {
    // Capturing on the window comes before the handlers of React. The press that is under way has
    // already passed this point, so it is not held itself.
    window.addEventListener(type, hold, true)
    // Removal needs the same function and the same capture flag, or the listener would stay.
    setTimeout(() => window.removeEventListener(type, hold, true), DOUBLE_CLICK_MS)
  }
}
