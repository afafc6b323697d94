/*
 * Draws a link as its host and the rest of its address, in an EditableCard that edits the whole
 * URL. A link that is a bound page shows the Card of the page part instead, and a double click
 * then goes to that part's `open` and not to the editor. The footer button turns a plain link into
 * such a page.
 */
import { Globe, Link } from 'lucide-react'
import { nodeKind } from '../../../shared/canvas/kinds.ts'
import type { LinkNode as LinkNodeData } from '../../../shared/canvas/types.ts'
import { hostOf } from '../../app/document/node-text.ts'
import { openAsPage, openOutside } from '../../app/open-address.ts'
import { editLink, promoteLinkToPage } from '../../app/document/setters.ts'
import { nodePart } from '../../app/subsystem-parts.ts'
import { Button } from '../../ui/button.tsx'
import { classNames } from '../../ui/class-names.ts'
import type { CardProps } from '../../cards/card-contract.ts'
import { oneLine } from '../../../shared/one-line.ts'
import { EditableCard } from './editable-card.tsx'
import css from './editable-card.module.css'

export function LinkNode({ selected, data }: CardProps) {
  const node = data.node as LinkNodeData
  const isPage = nodeKind(node) === 'page' && node.devev?.browser !== undefined
  // Either can be missing. Without `Card` a page falls back to the link view, still without the
  // way to open it outside.
  const { Card, open } = nodePart('page')
  const host = hostOf(node.url)
  const rest = host && node.url.replace(/^([a-z][a-z\d+.-]*:\/\/)?[^/?#]*/i, '')
  return (
    <EditableCard
      node={node}
      selected={selected}
      blocked={data.blocked}
      label="Edit URL"
      value={node.url}
      onChange={(url) => editLink(node.id, url)}
      onOpen={isPage || !isWebAddress(node.url) ? undefined : () => openOutside(node.url)}
      body={isPage && Card ? <Card node={node} /> : undefined}
      onOpenBody={() => open?.(node)}
      footer={
        <Button
          size="xs"
          className="nodrag nopan"
          data-tooltip="Promote to a bound browser page work surface"
          onClick={(event) => {
            // Keeps the click from the card around the button. The promotion is passed as a
            // callback, so openAsPage decides when it runs.
            event.stopPropagation()
            void openAsPage(node.url, () => promoteLinkToPage(node.id, 'personal'))
          }}
          onDoubleClick={(event) => event.stopPropagation()}
        >
          <Globe /> page
        </Button>
      }
    >
      <Link />
      <strong className={classNames(css.name, css.address)} data-tooltip={oneLine(node.url)}>
        {oneLine(host || node.url)}
      </strong>
      {rest !== '' && rest !== '/' && <small className={css.where}>{oneLine(rest)}</small>}
    </EditableCard>
  )
}

/** Any other scheme could run or read something on this machine. */
const isWebAddress = (url: string): boolean => ['http:', 'https:'].includes(URL.parse(url)?.protocol ?? '')
