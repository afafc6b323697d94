/*
 * Shows one selected node in the command bar, with its title, what holds it up, its accent color
 * and the keys that act on it. The node's role and kind decide which keys appear. Most keys call a
 * document or selection function directly; editing and connecting open a form whose state is kept
 * here for the current node id. The smaller components below each draw one part and read what they
 * need by node or id.
 */
import {
  Cable,
  Check,
  Copy,
  Crosshair,
  ExternalLink,
  PanelTopOpen,
  Pencil,
  SquareMousePointer,
  Trash2,
} from 'lucide-react'
import { useState } from 'react'
import { isWorkStoreKind, nodeKind, roleOfNode } from '../../../shared/canvas/kinds.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { deleteNode } from '../../app/document/delete-nodes.ts'
import { nodeTitle, nodeTypeLabel } from '../../app/document/node-text.ts'
import { setNodeColor, toggleFlag } from '../../app/document/setters.ts'
import { nativeBinding } from '../../app/document/terminal-binding.ts'
import { withAdvice } from '../../app/kernel.ts'
import { openOutside } from '../../app/open-address.ts'
import { nodePart } from '../../app/subsystem-parts.ts'
import { focusNode, selectionOf } from '../../app/selection.ts'
import { state$ } from '../../app/state.ts'
import { openWorkDetail } from '../../cards/card-requests.ts'
import { isHerdrCanvasNode } from '../../cards/node-look.ts'
import { sentenceOn, useHeldUp } from '../../cards/held-up.tsx'
import { useNodeFacts } from '../../cards/node-facts.ts'
import { accentColor } from '../../ui/palette.ts'
import swatches from '../../ui/swatches.module.css'
import { ConnectEditor } from '../forms/connect-editor.tsx'
import { NodeFormFocus } from '../forms/node-form.tsx'
import { KeyRow } from '../key-row.tsx'
import { KeyRule, KindKey } from '../kind-key.tsx'
import { useOpenFor } from '../open-for.ts'
import { PopOver } from '../pop-over.tsx'
import { BarPanel } from './bar-panel.tsx'
import css from './command-card.module.css'
import { FLAG_META } from './flags.tsx'
import { copyReference } from './copy-reference.ts'
import { PauseScopeKey } from './pause-scope-key.tsx'

/**
 * The value is what goes into the node's color; the name serves the labels. A node with a color
 * outside this list shows no swatch as pressed.
 */
const COLOR_OPTIONS = [
  { value: '1', name: 'red' },
  { value: '2', name: 'orange' },
  { value: '3', name: 'gold' },
  { value: '4', name: 'green' },
  { value: '5', name: 'cyan' },
  { value: '6', name: 'violet' },
] as const

export function NodeCommandCard({ node }: { node: CanvasNode }) {
  const { id } = node
  const [connecting, setConnecting] = useOpenFor(id)
  const [editing, setEditing] = useOpenFor(id)
  // The facts may bring a title of their own; the one from the document stands in when they have
  // none.
  const { title = nodeTitle(node) } = useNodeFacts(node)
  const kind = commandSelectionKind(node)
  const role = roleOfNode(node)
  // Nodes of the role "geography" have nothing to execute: they get no pause key, and the label
  // shows their kind in place of the role.
  const isExecutable = role !== 'geography'
  const flags = node.devev?.flags ?? []
  // There are three ways to edit: the work detail for kinds with a work store, the form below for
  // terminals, and the editor on the card for the rest. The order counts, since the first match
  // wins.
  const edit = () => {
    if (isWorkStoreKind(nodeKind(node))) openWorkDetail(id)
    // The card of a terminal has no editor: its name is edited here.
    else if (nativeBinding(node)) setEditing(true)
    else state$.setState({ editNodeId: id })
  }
  return (
    <BarPanel label={`command · ${isExecutable ? role : kind}`} meta={<TypeLine node={node} />}>
      <strong className={css.title} data-tooltip={title}>
        {title}
      </strong>
      <Stoppage nodeId={id} />
      <AccentSwatches node={node} />
      <KeyRow aria-label="Node actions" className={css.keys}>
        {isExecutable && <PauseScopeKey key={id} scope={{ kind: 'node', id }} />}
        {nodePart(nodeKind(node)).Detail && (
          <KindKey label="Open detail" tooltip="open the work surface" onClick={() => openWorkDetail(id)}>
            <PanelTopOpen />
          </KindKey>
        )}
        {isExecutable && <KeyRule />}
        {FLAG_META.map(({ flag, tone, Icon }) => {
          // The key toggles, so its label names what the next press does: "Clear" when the flag is
          // set, "Flag" when it is not.
          const active = flags.includes(flag)
          return (
            <KindKey
              key={flag}
              label={`${active ? 'Clear' : 'Flag'} ${flag}`}
              active={active}
              tone={tone}
              onClick={() => toggleFlag(id, flag)}
            >
              <Icon />
            </KindKey>
          )
        })}
        <KeyRule />
        {node.type === 'link' && (
          <>
            <KindKey label="Open link" onClick={() => openOutside(node.url)}>
              <ExternalLink />
            </KindKey>
            <KeyRule />
          </>
        )}
        <KindKey label="Focus" onClick={() => focusNode(id)}>
          <Crosshair />
        </KindKey>
        <KindKey label="Edit" onClick={edit}>
          <Pencil />
        </KindKey>
        <KindKey
          label={connecting ? 'Close connect' : 'Connect'}
          active={connecting}
          tone={connecting ? 'cyan' : undefined}
          onClick={() => setConnecting(!connecting)}
        >
          <Cable />
        </KindKey>
        <CopyKey key={`copy ${id}`} nodeId={id} />
        {kind === 'default' && !isExecutable && (
          <KindKey label="Select only this node" onClick={() => state$.setState(selectionOf(id))}>
            <SquareMousePointer />
          </KindKey>
        )}
        <KindKey danger label="Delete" onClick={() => deleteNode(id)}>
          <Trash2 />
        </KindKey>
      </KeyRow>
      {editing && <NodeFormFocus startsAtName node={node} onClose={() => setEditing(false)} />}
      {connecting && (
        <PopOver label="Connect" onClose={() => setConnecting(false)}>
          <ConnectEditor node={node} onDone={() => setConnecting(false)} />
        </PopOver>
      )}
    </BarPanel>
  )
}

/** Why it stands still, and what helps. */
function Stoppage({ nodeId }: { nodeId: string }) {
  // Nothing is drawn for a node that is not held up.
  const heldUp = useHeldUp(nodeId)
  if (!heldUp) return null
  const text = withAdvice(sentenceOn(nodeId, heldUp), heldUp)
  return (
    <p className={css.stoppage} data-tooltip={text}>
      {text}
    </p>
  )
}

/**
 * The first match wins: a herdr node of type link counts as herdr. The result serves the label of
 * nodes that cannot be executed, and the "Select only this node" key, which needs "default".
 */
function commandSelectionKind(node: CanvasNode): 'region' | 'herdr' | 'link' | 'default' {
  if (node.type === 'group') return 'region'
  if (isHerdrCanvasNode(node)) return 'herdr'
  return node.type === 'link' ? 'link' : 'default'
}

function TypeLine({ node }: { node: CanvasNode }) {
  const { herdrAgentStatus } = useNodeFacts(node)
  const host = node.devev?.herdr?.host
  if (!host) return nodeTypeLabel(node)
  // Empty parts are dropped before joining, so a pane without a status reads "herdr · host" with
  // no separator left at the end.
  return ['herdr', host, herdrAgentStatus].filter(Boolean).join(' · ')
}

/**
 * Calling setNodeColor without a value goes back to the default accent, and that swatch counts as
 * pressed while the node has no color.
 */
function AccentSwatches({ node: { id, color } }: { node: CanvasNode }) {
  return (
    <KeyRow role="group" aria-label="Accent color" className={swatches.swatches}>
      <button
        type="button"
        aria-label="Use default accent"
        aria-pressed={!color}
        data-tooltip="default accent"
        style={{ color: accentColor() }}
        onClick={() => setNodeColor(id)}
      />
      {COLOR_OPTIONS.map(({ value, name }) => (
        <button
          key={value}
          type="button"
          aria-label={`Set ${name} accent`}
          aria-pressed={color === value}
          data-tooltip={`${name} accent`}
          style={{ color: accentColor(value) }}
          onClick={() => setNodeColor(id, value)}
        />
      ))}
    </KeyRow>
  )
}

/**
 * Remembers the outcome of the last copy until the next one. The card gives this component a key
 * made from the node id, so another node starts afresh and does not show "Copied" for a reference
 * that was never taken. The prefix in that key keeps it apart from the pause key, which uses the
 * bare id in the same row.
 */
function CopyKey({ nodeId }: { nodeId: string }) {
  const [copy, setCopy] = useState<Awaited<ReturnType<typeof copyReference>>>()
  // There are three states: not tried, done and failed. The tooltip then shows the copied
  // reference or the reason for the failure.
  const label = !copy ? 'Copy reference' : copy.ok ? 'Copied' : 'Copy failed'
  return (
    <KindKey
      label={label}
      tooltip={copy?.detail ?? 'copy stable node reference'}
      active={copy?.ok}
      tone={copy?.ok === false ? 'crimson' : undefined}
      onClick={async () => setCopy(await copyReference(nodeId))}
    >
      {copy?.ok ? <Check /> : <Copy />}
    </KindKey>
  )
}
