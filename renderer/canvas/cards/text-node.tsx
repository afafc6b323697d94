/*
 * Draws the nodes that carry text and decides which editor a gesture opens. TextNode sends a node
 * with an entity to EntityNode and any other to FreeNote; both wrap their content in NodeShell and
 * share InlineText for editing within the card. Text that isQuickToEdit accepts is edited in
 * place, other text through editNote, while some entity kinds open a program, a chat, a work
 * detail or a rename instead. Which editor is open in the card is local state and ends with the
 * card.
 */
import { useState } from 'react'
import type { KeyboardEvent, MouseEvent } from 'react'
import { isWorkStoreKind, nodeKind } from '../../../shared/canvas/kinds.ts'
import type { TextNode as TextNodeData } from '../../../shared/canvas/types.ts'
import { nodePart } from '../../app/subsystem-parts.ts'
import type { CardProps } from '../../cards/card-contract.ts'
import { TextEditor } from '../../cards/card-editors.tsx'
import { openWorkDetail, useEditRequest } from '../../cards/card-requests.ts'
import { editNote, saveNote } from './note-editor.tsx'
import { NoteMarkdown } from '../../cards/note-markdown.tsx'
import { NodeShell } from './node-shell.tsx'
import css from './text-node.module.css'
import { isQuickToEdit } from '../../cards/text-part.ts'

type TextCardProps = Omit<CardProps, 'data'> & { node: TextNodeData; blocked: boolean }

/** Free notes, and every kind of node that is more than its text. */
export function TextNode({ id, selected, data: { node, blocked } }: CardProps) {
  // The two have different hooks and are separate components, so a node that gains or loses its
  // entity is mounted anew and an open inline editor is dropped.
  const Card = node.devev?.entity ? EntityNode : FreeNote
  return <Card id={id} selected={selected} node={node as TextNodeData} blocked={blocked} />
}

function FreeNote({ node, blocked, selected }: TextCardProps) {
  const [editing, setEditing] = useState(false)
  // Closes the inline editor first, so that one note is not open in two editors.
  const openMaximized = () => {
    setEditing(false)
    editNote(node.id)
  }
  const openInline = () => (isQuickToEdit(node.text) ? setEditing(true) : openMaximized())
  // A request from elsewhere goes to the large editor, however short the text is.
  useEditRequest(node.id, openMaximized)

  const onClick = (event: MouseEvent) => {
    // The first click selects the card, one with a key held picks several.
    if (!selected || event.ctrlKey || event.metaKey) return
    event.stopPropagation()
    openInline()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // The target has to be the note itself: Enter on a link inside the markdown bubbles up to here
    // and must keep its own effect.
    if (!selected || event.target !== event.currentTarget || !['Enter', ' '].includes(event.key)) return
    // Otherwise Space would scroll as well.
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
      onDoubleClick={openInline}
    >
      {editing ? (
        <InlineText node={node} onClose={() => setEditing(false)} />
      ) : (
        <div className={css.note} role="button" tabIndex={0} onClick={onClick} onKeyDown={onKeyDown}>
          <NoteMarkdown source={node.text} />
        </div>
      )}
    </NodeShell>
  )
}

function InlineText({ node, onClose }: { node: TextNodeData; onClose: () => void }) {
  // Keeps the node as it was when the editor opened, since useState ignores later values. saveNote
  // gets this snapshot even if the document replaces the node while someone types.
  const [opened] = useState(node)
  const save = (text: string) => saveNote(opened, text)
  return <TextEditor label="Edit note" initial={node.text} onSave={save} onClose={onClose} />
}

function EntityNode({ node, blocked, selected }: TextCardProps) {
  /** `text` is the editor in the card, `name` the rename of a card that has its own. */
  const [open, setOpen] = useState<'text' | 'name'>()
  const close = () => setOpen(undefined)

  const kind = nodeKind(node)!
  const isHerdr = kind === 'herdr'
  const isWork = isWorkStoreKind(kind)
  // A terminal or agent counts as a terminal only with a binding id. An agent without one is a
  // chat agent; a terminal without one falls through to openEditor on double click.
  const isTerminal = Boolean(node.devev?.terminal?.bindingId) && (kind === 'terminal' || kind === 'agent')
  const isChatAgent = kind === 'agent' && !isTerminal
  const hasProgram = isHerdr || isTerminal
  const { Card, Detail, Toolbar, open: openProgram, openChat } = nodePart(kind)
  // A page's card is that of a link. Of a kind that nobody draws the text counts.
  const hasCard = Card && kind !== 'page'
  // A herdr card has its name edited and a work store its detail opened; only the remaining kinds
  // have their text edited.
  const openEditor = () => {
    if (isHerdr) setOpen('name')
    else if (isWork) openWorkDetail(node.id)
    else if (isQuickToEdit(node.text)) setOpen('text')
    else editNote(node.id)
  }

  // A queue that was just made has nothing to edit yet.
  useEditRequest(node.id, () => !isTerminal && !isWork && openEditor())

  // `open` and `openChat` are optional in a part. Where they are absent the double click does
  // nothing and does not fall back to the editor.
  const onDoubleClick = () => {
    if (hasProgram) openProgram?.(node)
    else if (isChatAgent) openChat?.(node)
    else openEditor()
  }

  // A work kind without a Detail gets no edit action, because WorkDetail would render nothing for
  // it.
  return (
    <NodeShell
      node={node}
      selected={selected}
      blocked={blocked}
      onEdit={isTerminal || (isWork && !Detail) ? undefined : openEditor}
      onDoubleClick={onDoubleClick}
      inlineEdit={!isHerdr}
      toolbarExtras={hasProgram && Toolbar && <Toolbar node={node} />}
    >
      {open === 'text' ? (
        <InlineText node={node} onClose={close} />
      ) : hasCard ? (
        <Card
          node={node}
          selected={selected}
          renaming={open === 'name'}
          onRequestRename={() => setOpen('name')}
          onRenameDone={close}
        />
      ) : (
        <NoteMarkdown source={node.text} />
      )}
    </NodeShell>
  )
}
