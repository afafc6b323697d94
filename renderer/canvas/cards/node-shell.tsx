/*
 * Draws the frame around a card's content and decides how much of it to build. Facts about the
 * node go through nodeLook, whose result feeds the data attributes for the stylesheet, the flag
 * rail and the toolbar. Distance, selection and the pointer decide whether the content is built;
 * once built it stays mounted, and the far title is drawn as well while the card is far away. The
 * resizer and the toolbar exist only while the card is selected.
 */
import { ExternalLink, Pause, Pencil } from 'lucide-react'
import { useDeferredValue, useEffect, useState } from 'react'
import type { CSSProperties, ReactNode } from 'react'
import { isExecutableNode } from '../../../shared/canvas/kinds.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { usePageState } from '../../app/state.ts'
import { Chip } from '../../ui/captions.tsx'
import { accentColor, borderColor } from '../../ui/palette.ts'
import { ConnectionHandles } from './connection-handles.tsx'
import { FarTitle, useDistance } from './far-title.tsx'
import { NodeActions } from './node-actions.tsx'
import { Resizer } from './resizer.tsx'
import { FLAG_HUES, nodeLook } from '../../cards/node-look.ts'
import type { NodeLook } from '../../cards/node-look.ts'
import css from './node-shell.module.css'
import { useNodeFacts } from '../../cards/node-facts.ts'
import { ensurePauseState, useNodePaused } from '../../cards/pause.ts'
import { PressButton } from '../../cards/press-button.tsx'

export interface NodeShellProps {
  node: CanvasNode
  selected: boolean
  /** The execution graph holds the node up. */
  blocked: boolean
  /**
   * Serves both the corner button and the toolbar. With inlineEdit false only the toolbar's button
   * is left.
   */
  onEdit?: () => void
  onMaximize?: () => void
  /** Anywhere on the card: what is drawn under the pointer may change between the two clicks. */
  onDoubleClick?: () => void
  /**
   * Without it there is no open button, and openIcon and openTitle have no effect.
   */
  onOpen?: () => void
  openIcon?: ReactNode
  openTitle?: string
  toolbarExtras?: ReactNode
  /** Whether the card has an edit button in its corner too. */
  inlineEdit?: boolean
  children: ReactNode
}

/** The frame that all cards share: it tells selection, flags, stoppages and who sits there. */
export function NodeShell({
  node,
  selected,
  blocked,
  onEdit,
  onMaximize,
  onDoubleClick,
  onOpen,
  openIcon = <ExternalLink />,
  openTitle,
  toolbarExtras,
  inlineEdit = true,
  children,
}: NodeShellProps) {
  const { title, ...facts } = useNodeFacts(node)
  // The title is taken out first, because only the far title needs it; the other facts go into the
  // look together with the graph's verdict.
  const look = nodeLook({ node, graphBlocked: blocked, ...facts })
  usePauseState(node)
  const paused = useNodePaused(node.id)
  // A hundred cards that come into reading distance together do not hold up the view.
  const distance = useDeferredValue(useDistance())
  // Set when the pointer first enters and never taken back, so the content and the connection
  // handles do not come and go with the pointer.
  const [isReached, setReached] = useState(false)
  // Distance 0 is near enough to read. A card further off is still built in full once it is
  // selected or the pointer has touched it.
  const isComplete = useOnceTrue(distance === 0 || selected || isReached)
  return (
    <div
      className={css.card}
      onPointerEnter={() => setReached(true)}
      data-selected={selected || undefined}
      data-blocked={look.shellBlocked || undefined}
      data-flag={look.primaryFlag}
      data-occupancy={look.occupancy}
      data-attention={look.attention}
      data-far={distance || undefined}
      style={{ '--accent': accentColor(node.color), '--edge': borderColor(node.color) } as CSSProperties}
    >
      <div className={css.frame} data-double-click={onDoubleClick && ''} onDoubleClick={onDoubleClick}>
        {isComplete && (
          <>
            <FlagRail {...look} />
            <div className={css.body}>{children}</div>
          </>
        )}
        {distance > 0 && (
          <FarTitle
            node={node}
            title={title}
            distance={distance}
            seatWaits={look.occupancy === 'attention'}
          />
        )}
      </div>
      <i className={css.occupancy} />
      {paused && <Pause className={css.paused} role="img" aria-label="Paused" />}
      {isComplete && (
        <div className={css.corner}>
          {onOpen && (
            <PressButton
              label={openTitle ?? 'Open external link'}
              tooltip={openTitle ?? 'open external link'}
              onPress={onOpen}
            >
              {openIcon}
            </PressButton>
          )}
          {onEdit && inlineEdit && (
            <PressButton label="Edit item" tooltip="edit item" tabIndex={-1} onPress={onEdit}>
              <Pencil />
            </PressButton>
          )}
        </div>
      )}
      <ConnectionHandles isReached={isReached} />
      {selected && (
        <>
          <Resizer nodeId={node.id} minWidth={170} minHeight={72} />
          <NodeActions
            node={node}
            onEdit={onEdit}
            onMaximize={onMaximize}
            toolbarExtras={toolbarExtras}
            flagBlocker={look.flags.includes('blocker')}
            liveHerdrBlocked={look.liveHerdrBlocked}
          />
        </>
      )}
    </div>
  )
}

/** From far away the name is enough. What was drawn once stays: an editor may be open in it. */
function useOnceTrue(isWanted: boolean): boolean {
  // Starts as true for a card that is wanted at its first render, which spares it a second one.
  const [wasWanted, setWasWanted] = useState(isWanted)
  // Setting state while rendering makes React render again at once, before the children. The check
  // for wasWanted ends that loop after one round.
  if (isWanted && !wasWanted) setWasWanted(true)
  return isWanted || wasWanted
}

/**
 * Asks for the canvas's pause state on behalf of a card that can be paused; NodeShell reads the
 * answer through useNodePaused. The request runs in an effect, so rendering itself starts nothing,
 * and it runs again when the canvas or the node changes.
 */
function usePauseState(node: CanvasNode): void {
  const canvasName = usePageState((state) => state.canvasName)
  const canPause = isExecutableNode(node)
  useEffect(() => {
    if (canPause) ensurePauseState(canvasName)
  }, [canPause, node.id, canvasName])
}

/**
 * Chips for what needs notice: a live block first, then a waiting seat, then the node's own flags.
 * A live block together with the operator's blocker flag gives one blocker chip and not two.
 */
function FlagRail({ flags, liveHerdrBlocked, seatWaits }: NodeLook) {
  if (flags.length === 0 && !liveHerdrBlocked && !seatWaits) return null
  return (
    <div className={css.rail}>
      {liveHerdrBlocked && !flags.includes('blocker') && (
        <Chip tone="crimson" title="herdr blocked (live)">
          blocker
        </Chip>
      )}
      {seatWaits && (
        <Chip tone="amber" title="needs operator input">
          !
        </Chip>
      )}
      {flags.map((flag) => (
        <Chip key={flag} tone={FLAG_HUES[flag]}>
          {flag}
        </Chip>
      ))}
    </div>
  )
}
