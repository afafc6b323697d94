import { useState } from 'react'
import type { KeyboardEvent, MouseEvent } from 'react'
import { isWorkStoreKind, kindOf } from '../../../shared/canvas/kinds.ts'
import type { TextNode as TextNodeData } from '../../../shared/canvas/types.ts'
import { editText } from '../../app/canvas/setters.ts'
import { openTerminal } from '../../app/terminals.ts'
import type { CardProps } from '../card-contract.ts'
import { nodeName } from './card-body.tsx'
import { TextEditor } from './card-editors.tsx'
import { entityBodies, workDetails } from './card-parts.tsx'
import { HerdrToolbarActions } from './herdr-toolbar.tsx'
import { useEditRequest, useWorkDetailRequest } from './card-requests.ts'
import { herdrFacts$ } from './live-facts.ts'
import { editNote } from './note-editor.tsx'
import { NoteMarkdown } from './note-markdown.tsx'
import { NodeShell } from './node-shell.tsx'
import { TerminalToolbarActions } from './terminal-toolbar.tsx'
import css from './text-node.module.css'

type TextCardProps = Omit<CardProps, 'data'> & { node: TextNodeData; blocked: boolean }

/** Free notes, and every kind of node that is more than its text. */
export function TextNode({ id, selected, data: { node, blocked } }: CardProps) {
  const Card = node.devev?.entity ? EntityNode : FreeNote
  return <Card id={id} selected={selected} node={node as TextNodeData} blocked={blocked} />
}

function FreeNote({ node, blocked, selected }: TextCardProps) {
  const [editing, setEditing] = useState(false)
  const openInline = () => setEditing(true)
  const openMaximized = () => {
    setEditing(false)
    editNote(node.id)
  }
  useEditRequest(node.id, openMaximized)

  const onClick = (event: MouseEvent) => {
    // The first click selects the card, one with a key held picks several.
    if (!selected || event.ctrlKey || event.metaKey) return
    event.stopPropagation()
    openInline()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (!selected || event.target !== event.currentTarget || !['Enter', ' '].includes(event.key)) return
    event.preventDefault()
    event.stopPropagation()
    openInline()
  }

  return (
    <NodeShell
      node={node}
      selected={selected}
      blocked={blocked}
      onEdit={openInline}
      onMaximize={openMaximized}
      onFarDoubleClick={openInline}
    >
      {editing ? (
        <InlineText node={node} onClose={() => setEditing(false)} />
      ) : (
        <div
          className={css.note}
          role="button"
          tabIndex={0}
          onClick={onClick}
          onDoubleClick={openInline}
          onKeyDown={onKeyDown}
        >
          <NoteMarkdown source={node.text} />
        </div>
      )}
    </NodeShell>
  )
}

function InlineText({ node, onClose }: { node: TextNodeData; onClose: () => void }) {
  const onEnd = (text?: string) => {
    onClose()
    if (text !== undefined) editText(node.id, text)
  }
  return <TextEditor label="Edit note" initial={node.text} onEnd={onEnd} />
}

function EntityNode({ node, blocked, selected }: TextCardProps) {
  /** `text` is the editor in the card, `name` the rename of a card that has its own. */
  const [open, setOpen] = useState<'text' | 'name' | 'detail'>()
  const close = () => setOpen(undefined)

  const kind = kindOf(node)!
  const isHerdr = kind === 'herdr'
  const isWork = isWorkStoreKind(kind)
  const isTerminal = Boolean(node.devev?.terminal?.bindingId) && (kind === 'terminal' || kind === 'agent')
  const isChatAgent = kind === 'agent' && !isTerminal
  const edit = isHerdr ? 'name' : isWork ? 'detail' : 'text'

  // A queue that was just made has nothing to edit yet.
  useEditRequest(node.id, () => !isTerminal && !isWork && setOpen(edit))
  useWorkDetailRequest(node.id, () => isWork && setOpen('detail'))

  const onDoubleClick = (event: MouseEvent) => {
    event.preventDefault()
    event.stopPropagation()
    if (isHerdr) {
      const binding = node.devev?.herdr
      if (binding) herdrFacts$.getState().actions?.open(node.id, binding, nodeName(node) || 'herdr')
    } else if (isTerminal) void openTerminal(node)
    else if (!isChatAgent) setOpen(edit)
  }

  // A kind is any text, "constructor" among them.
  const Body = Object.hasOwn(entityBodies, kind) ? entityBodies[kind] : undefined
  const Detail = Object.hasOwn(workDetails, kind) ? workDetails[kind] : undefined
  return (
    <>
      <NodeShell
        node={node}
        selected={selected}
        blocked={blocked}
        onEdit={isTerminal || (isWork && !Detail) ? undefined : () => setOpen(edit)}
        onFarDoubleClick={onDoubleClick}
        inlineEdit={!isHerdr}
        toolbarExtras={
          isHerdr ? <HerdrToolbarActions node={node} /> : isTerminal && <TerminalToolbarActions node={node} />
        }
      >
        {open === 'text' ? (
          <InlineText node={node} onClose={close} />
        ) : (
          <div className={css.entity} onDoubleClick={onDoubleClick}>
            {Body ? (
              <Body
                node={node}
                selected={selected}
                renaming={open === 'name'}
                onRequestRename={() => setOpen('name')}
                onRenameDone={close}
              />
            ) : (
              <NoteMarkdown source={node.text} />
            )}
          </div>
        )}
      </NodeShell>
      {open === 'detail' && Detail && <Detail node={node} onClose={close} />}
    </>
  )
}
