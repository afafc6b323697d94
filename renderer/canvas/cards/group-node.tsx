/*
 * Draws a region as a tinted frame with its label and a row of marks for its state, and adds a
 * resizer and a toolbar while it is selected. A double click on the label, the toolbar and an edit
 * request all start the same rename, which puts a LineEditor in place of the label until it
 * closes. The paused and armed marks come from stores of their own, the others from the node. The
 * paths dialog opens from the toolbar but hangs on its own state, so it outlives the selection.
 */
import { Folder, Lock, Pause, ScrollText } from 'lucide-react'
import { useState } from 'react'
import type { CSSProperties } from 'react'
import { useStore } from 'zustand'
import { ownValue } from '../../../shared/canvas/own-value.ts'
import type { GroupNode as GroupNodeData } from '../../../shared/canvas/types.ts'
import { stripEmptyRegionPaths } from '../../../shared/canvas/region-defaults.ts'
import { renameGroup } from '../../app/document/setters.ts'
import { kernel$ } from '../../app/kernel.ts'
import { accentColor, borderColor } from '../../ui/palette.ts'
import type { CardProps } from '../../cards/card-contract.ts'
import { oneLine } from '../../../shared/one-line.ts'
import { LineEditor } from '../../cards/card-editors.tsx'
import { useEditRequest } from '../../cards/card-requests.ts'
import { useDistance } from './far-title.tsx'
import css from './group-node.module.css'
import { pause$, regionPausedIn } from '../../cards/pause.ts'
import { RegionPathsModal } from './region-paths-modal.tsx'
import { RegionToolbar } from './region-toolbar.tsx'
import { Resizer } from './resizer.tsx'

/** A region: its members are the nodes inside it. */
export function GroupNode({ selected, data }: CardProps) {
  const node = data.node as GroupNodeData
  const [renaming, setRenaming] = useState(false)
  const [editingPaths, setEditingPaths] = useState(false)
  const rename = () => setRenaming(true)
  useEditRequest(node.id, rename)

  const paused = useStore(pause$, ({ state }) => regionPausedIn(state, node.id))
  // 0 is left off as an attribute below, so `data-distance` is there just from afar, with 1 to 3.
  const distance = useDistance()
  // For display alone: the editor starts from the label as stored, and from an empty text where
  // "unnamed region" is shown.
  const label = oneLine(node.label ?? '')
  // The empty object lets a group without region data through: all three are then undefined and
  // their marks stay away.
  const { hold, instruction, defaults } = node.devev?.region ?? {}
  // Asks what is left after stripping, since a paths object can be there without a path in it.
  const hasPaths = stripEmptyRegionPaths(defaults?.paths) !== undefined
  return (
    <div
      className={css.region}
      data-selected={selected || undefined}
      data-distance={distance || undefined}
      style={regionStyle(node)}
    >
      <div className={css.head}>
        {renaming ? (
          <LineEditor
            label="Edit region label"
            initial={node.label ?? ''}
            onSave={(name) => renameGroup(node.id, name)}
            onClose={() => setRenaming(false)}
          />
        ) : (
          <span
            className={css.label}
            data-tooltip={label}
            data-double-click=""
            onDoubleClick={(event) => {
              // Ends the double click here, or React handlers further up would get it as well
              // while the rename starts.
              event.preventDefault()
              event.stopPropagation()
              rename()
            }}
          >
            {label || 'unnamed region'}
          </span>
        )}
        {paused && (
          <Pause
            className={css.paused}
            role="img"
            aria-label="Region is paused"
            data-tooltip="Region is paused"
          />
        )}
        {hold && (
          <Lock role="img" aria-label="Region holds its contents" data-tooltip="Region holds its contents" />
        )}
        {hasPaths && (
          <Folder
            role="img"
            aria-label="Region has folder paths"
            data-tooltip="Region has host folder paths"
          />
        )}
        {instruction && (
          <ScrollText role="img" aria-label="Region has a pulse briefing" data-tooltip={instruction} />
        )}
        <ArmedDot regionId={node.id} />
      </div>
      {selected && (
        <>
          <Resizer nodeId={node.id} minWidth={320} minHeight={180} />
          <RegionToolbar
            nodeId={node.id}
            hasPaths={hasPaths}
            onEdit={rename}
            onPaths={() => setEditingPaths(true)}
          />
        </>
      )}
      {editingPaths && <RegionPathsModal nodeId={node.id} onClose={() => setEditingPaths(false)} />}
    </div>
  )
}

function ArmedDot({ regionId }: { regionId: string }) {
  // Picks out the entry of this one region, so that arming another does not redraw the dot. As a
  // component of its own, it also spares the rest of the region a redraw when its entry changes.
  const armed = useStore(kernel$, (kernel) => ownValue(kernel.armed, regionId))
  return armed && <i className={css.armed} data-tooltip="armed — pulses spend real agent turns" />
}

/**
 * Hands the look to the stylesheet as custom properties, which CSSProperties does not know, hence
 * the cast. A background alone is enough for the accent tint. Without a style it is "cover";
 * "ratio" gives contain, "repeat" gives auto and repeats, and an unknown one such as "tile" gives
 * auto without repeating.
 */
function regionStyle({ color, background, backgroundStyle = 'cover' }: GroupNodeData): CSSProperties {
  return {
    '--accent': accentColor(color),
    '--edge': borderColor(color),
    '--tint': color || background ? 'var(--accent)' : 'var(--ink)',
    // The escapes of an identifier hold in a quoted text too, so nothing gets out of it.
    '--image': background ? `url("${CSS.escape(background)}")` : 'none',
    '--size': { cover: 'cover', ratio: 'contain', repeat: 'auto' }[backgroundStyle] ?? 'auto',
    '--repeat': backgroundStyle === 'repeat' ? 'repeat' : 'no-repeat',
  } as CSSProperties
}
