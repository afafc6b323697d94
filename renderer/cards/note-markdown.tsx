/*
 * Draws the markdown of a note as React elements, and only as much of it as its box has room for.
 * The measured length cuts the source, the cut text is parsed into blocks, and each block hands
 * its inline tokens to one recursive renderer. That length depends on the rendered box, so the ref
 * must stay on the element that holds the blocks.
 */
import { memo, useRef } from 'react'
import type { ReactNode, SyntheticEvent } from 'react'
import { classNames } from '../ui/class-names.ts'
import { parseBlocks } from './markdown.ts'
import type { InlineToken, NoteBlock } from './markdown.ts'
import css from './note-markdown.module.css'
import { useShownLength } from './shown-length.ts'

/**
 * Thanks to `memo`, a parent that draws again with the same source causes no new parse.
 */
export const NoteMarkdown = memo(function NoteMarkdown({ source }: { source: string }) {
  const note = useRef<HTMLDivElement>(null)
  const length = useShownLength(source, note)
  const blocks = parseBlocks(source.slice(0, length))
  // The length starts at a fixed size and may exceed a short text, hence `>=`. Without this check,
  // a long note that opens with blank lines could be called empty.
  const isWhole = length >= source.length
  return (
    <div ref={note} className={css.note}>
      {isWhole && blocks.length === 0 && <p className={css.empty}>empty note</p>}
      {blocks.map((block, index) => (
        // Blocks have no identity beyond their place: the whole list is made anew with each text.
        <Block key={index} block={block} isTitle={index === 0} />
      ))}
      {!isWhole && <p className={css.empty}>The editor shows the rest of this note.</p>}
    </div>
  )
})

function Block({ block, isTitle }: { block: NoteBlock; isTitle: boolean }) {
  switch (block.kind) {
    case 'hr':
      return <hr className={css.rule} />
    case 'code':
      return (
        // The arrow keys scroll it and leave the card where it is.
        <pre className={classNames(css.code, 'nowheel nokey')} data-lang={block.lang || undefined}>
          {block.value}
        </pre>
      )
    case 'list': {
      const List = block.ordered ? 'ol' : 'ul'
      return (
        <List dir="auto" className={css.list}>
          {block.items.map((item, index) => (
            <li key={index}>{renderInline(item, `${index}`)}</li>
          ))}
        </List>
      )
    }
    case 'quote':
      return (
        <blockquote dir="auto" className={css.quote}>
          {renderInline(block.children, 'q')}
        </blockquote>
      )
    case 'paragraph':
      return (
        <p dir="auto" className={css.paragraph}>
          {renderInline(block.children, 'p')}
        </p>
      )
    case 'heading': {
      const Heading = `h${block.level}` as const
      // Only a first-level heading that is also the first block gets the title style; a later one
      // stays a usual heading.
      const cartouche = isTitle && block.level === 1 && css.title
      return (
        <Heading dir="auto" className={classNames(css.heading, cartouche)}>
          {renderInline(block.children, 'h')}
        </Heading>
      )
    }
  }
}

export function renderInline(tokens: readonly InlineToken[], keyPrefix: string): ReactNode[] {
  return tokens.map((token, index) => {
    // Keys grow with the depth: the second token inside the first one of a paragraph gets `p-0-1`.
    // Plain text is returned as a bare string, which needs no key.
    const key = `${keyPrefix}-${index}`
    switch (token.kind) {
      case 'text':
        return token.value
      case 'code':
        return <code key={key}>{token.value}</code>
      case 'strong':
        return <strong key={key}>{renderInline(token.children, key)}</strong>
      case 'em':
        return <em key={key}>{renderInline(token.children, key)}</em>
      case 'link':
        return (
          <a
            key={key}
            href={token.href}
            target="_blank"
            rel="noreferrer noopener"
            onClick={keepFromCard}
            onDoubleClick={keepFromCard}
            onKeyDown={(event) => event.key === 'Enter' && keepFromCard(event)}
          >
            {renderInline(token.children, key)}
          </a>
        )
    }
  })
}

/**
 * The browser still follows the link, as only the bubbling stops; handlers further up never see
 * the event. For keys, the link calls this on Enter alone, so other keys still reach the card.
 */
const keepFromCard = (event: SyntheticEvent) => event.stopPropagation()
