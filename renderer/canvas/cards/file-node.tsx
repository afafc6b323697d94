/*
 * Draws a file card as the last segment of its path, then the folders before it and the subpath,
 * inside an EditableCard that edits the path as a whole.
 */
import { FileText } from 'lucide-react'
import type { FileNode as FileNodeData } from '../../../shared/canvas/types.ts'
import { editFile } from '../../app/document/setters.ts'
import type { CardProps } from '../../cards/card-contract.ts'
import { oneLine } from '../../../shared/one-line.ts'
import { EditableCard } from './editable-card.tsx'
import css from './editable-card.module.css'

export function FileNode({ selected, data }: CardProps) {
  const node = data.node as FileNodeData
  // Empty segments drop out: "/docs/a.md" shows "a.md" and "docs/", without the leading slash,
  // which the tooltip and the editor keep.
  const segments = node.file.split('/').filter(Boolean)
  // Taking the name off leaves just the folders in `segments`. A path of nothing but slashes has
  // no segment and is shown as it is.
  const name = segments.pop() ?? node.file
  return (
    <EditableCard
      node={node}
      selected={selected}
      blocked={data.blocked}
      label="Edit file path"
      value={node.file}
      onChange={(file) => editFile(node.id, file)}
    >
      <FileText />
      <strong className={css.name} data-tooltip={oneLine(node.file)}>
        {oneLine(name)}
      </strong>
      {segments.length > 0 && <small className={css.where}>{oneLine(segments.join('/'))}/</small>}
      {node.subpath && (
        <small className={css.where} data-tooltip={oneLine(node.subpath)}>
          {oneLine(node.subpath)}
        </small>
      )}
    </EditableCard>
  )
}
