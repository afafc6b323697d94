/*
 * Draws the command card of a selected region: its title, member counts, a short roll call and a
 * column of action keys. Names and counts come from the rollup, while the armed state comes from
 * the kernel store and the slot from the page state. The keys act by the region's id alone, and
 * the card changes when those stores do.
 */
import { Crosshair, Hash, Pencil, Power, Radio, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { useStore } from 'zustand'
import { ownValue } from '../../../shared/canvas/own-value.ts'
import type { GroupNode } from '../../../shared/canvas/types.ts'
import type { MemberStatus, RegionRollup } from '../../../shared/ipc/records/factory.ts'
import { deleteNode } from '../../app/document/delete-nodes.ts'
import { nodeById } from '../../app/document/edit.ts'
import { nodeTitle } from '../../app/document/node-text.ts'
import { armRegion, kernel$, pulseAtOnce } from '../../app/kernel.ts'
import { focusNode } from '../../app/selection.ts'
import { state$, usePageState } from '../../app/state.ts'
import { apart } from '../../ui/apart.ts'
import { signalMark, signalMarkForMember } from '../../ui/marks/signal-marks.ts'
import { KeyRow } from '../key-row.tsx'
import { KeyRule, KindKey } from '../kind-key.tsx'
import { BarPanel } from './bar-panel.tsx'
import css from './command-card.module.css'
import { PauseScopeKey } from './pause-scope-key.tsx'
import { currentSlotOrder } from './region-keys.ts'
import { assignSlot, firstFreeSlot, slotIndexOf } from './slot-order.ts'

/**
 * Members beyond this many are only counted behind the pills.
 */
const ROLLCALL_VISIBLE = 4

interface RegionCommandCardProps {
  node: GroupNode
  rollup: RegionRollup
}

/**
 * The pause and arm keys carry the region's id in their React key. When the card turns to another
 * region they mount afresh, so a running call or a refusal of the last region does not show on the
 * next.
 */
export function RegionCommandCard({ node: { id }, rollup }: RegionCommandCardProps) {
  const { severity, label, counts, members } = rollup
  // Only an explicit true counts as armed; a region with no entry is disarmed.
  const armed = useStore(kernel$, (kernel) => ownValue(kernel.armed, id) === true)
  // Counts from 0, while the card shows it from 1: index 2 reads "#3". Without a slot it is
  // undefined, and the text is still built, as "#NaN", but Fact does not draw it.
  const slot = usePageState(({ regionSlotOrder }) => slotIndexOf(regionSlotOrder, id))
  const mark = signalMark(severity)
  // Six members give four pills and "+2"; zero or less adds nothing.
  const more = members.length - ROLLCALL_VISIBLE
  return (
    <BarPanel
      label="command · region"
      meta={
        <span data-tone={mark.tone} className={css.toned}>
          {mark.symbol} {mark.label}
        </span>
      }
    >
      <div className={css.region}>
        <div className={css.facts}>
          <strong className={css.title} data-tooltip={label}>
            {label}
          </strong>
          <p className={css.meta}>
            {counts.total}
            <Fact tone="crimson" shown={counts.blocked > 0}>{`${counts.blocked}b`}</Fact>
            <Fact tone="amber" shown={counts.attention > 0}>{`${counts.attention}a`}</Fact>
            <Fact tone="cyan" shown={counts.working > 0}>{`${counts.working}w`}</Fact>
            <Fact tone="amber" shown={armed}>
              armed
            </Fact>
            <Fact tone="cyan" shown={slot !== undefined}>{`#${slot! + 1}`}</Fact>
          </p>
          <KeyRow aria-label="Region members" className={css.members}>
            {members.slice(0, ROLLCALL_VISIBLE).map((member) => (
              <MemberPill key={member.nodeId} member={member} />
            ))}
            {more > 0 && <span>+{more}</span>}
            {members.length === 0 && <span>empty region</span>}
          </KeyRow>
        </div>
        <KeyRow aria-label="Region actions" aria-orientation="vertical" className={css.column}>
          <PauseScopeKey key={id} scope={{ kind: 'region', id }} />
          <ArmKey key={`arm ${id}`} regionId={id} armed={armed} />
          <KindKey label="Pulse region" tooltip="pulse now" onClick={() => pulseAtOnce(id)}>
            <Radio />
          </KindKey>
          <SlotKey regionId={id} slot={slot} />
          <KeyRule />
          <KindKey label="Focus region" onClick={() => focusNode(id)}>
            <Crosshair />
          </KindKey>
          <KindKey label="Edit region name" onClick={() => state$.setState({ editNodeId: id })}>
            <Pencil />
          </KindKey>
          <KindKey danger label="Delete region" onClick={() => deleteNode(id)}>
            <Trash2 />
          </KindKey>
        </KeyRow>
      </div>
    </BarPanel>
  )
}

/**
 * The separator belongs to the fact, so a hidden one leaves no stray dot behind the total.
 * Children are worked out by the caller even when nothing is shown.
 */
function Fact({ tone, shown, children }: { tone: string; shown: boolean; children: string }) {
  if (!shown) return null
  return (
    <>
      {' · '}
      <span data-tone={tone} className={css.toned}>
        {children}
      </span>
    </>
  )
}

function MemberPill({ member }: { member: MemberStatus }) {
  const { tone, symbol, label } = signalMarkForMember(member)
  // As its card is called.
  const name = usePageState(({ doc }) => {
    // The title in the document wins over the rollup's label, which serves only while the node is
    // not found there. The selector returns a string, so other edits of the document do not render
    // the pill again.
    const node = nodeById(doc, member.nodeId)
    return node ? nodeTitle(node) : member.label
  })
  return (
    <button
      type="button"
      className={css.member}
      data-tone={tone}
      data-tooltip={`${apart(name)} · ${label}`}
      aria-label={`${name}, ${label}`}
      onClick={() => focusNode(member.nodeId)}
    >
      <i aria-hidden="true">{symbol}</i>
      <span>{name}</span>
    </button>
  )
}

/** Shows what the kernel says, not what was pressed. */
function ArmKey({ regionId, armed }: { regionId: string; armed: boolean }) {
  // Covers only the time of the call. The key is disabled meanwhile, so a second click cannot send
  // another request based on the same armed value.
  const [busy, setBusy] = useState(false)
  const flip = async () => {
    setBusy(true)
    // A rejection is swallowed so that the next line still runs and frees the key. The key then
    // goes on showing the kernel's state, which is the only sign that the call did not work.
    await armRegion(regionId, !armed).catch(() => undefined)
    setBusy(false)
  }
  return (
    <KindKey
      label={armed ? 'Disarm region' : 'Arm region'}
      tooltip={armed ? 'armed — click to disarm' : 'disarmed — click to arm (real agent turns)'}
      active={armed}
      tone={armed ? 'amber' : undefined}
      disabled={busy}
      onClick={flip}
    >
      <Power />
    </KindKey>
  )
}

function SlotKey({ regionId, slot }: { regionId: string; slot: number | undefined }) {
  // Compared with undefined because slot 0 is a real slot, though falsy.
  const hasSlot = slot !== undefined
  const assign = () => {
    // Read at the click rather than at render, and it includes regions whose slot is not stored
    // yet.
    const order = currentSlotOrder()
    // A region that has a place keeps it: this key only hands out slots and does not move or free
    // them.
    if (order.includes(regionId)) return
    state$.setState({ regionSlotOrder: assignSlot(order, regionId, firstFreeSlot(order)) })
  }
  return (
    <KindKey
      label={hasSlot ? `slot ${slot + 1}` : 'slot · Ctrl+1–9'}
      tooltip={hasSlot ? `hotkey slot ${slot + 1}` : 'assign to next free slot (or Ctrl+1–9)'}
      active={hasSlot}
      tone={hasSlot ? 'cyan' : undefined}
      onClick={assign}
    >
      <Hash />
    </KindKey>
  )
}
