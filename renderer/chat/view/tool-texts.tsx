import { writtenOut } from '../../../shared/written-out.ts'
import type { Part } from '../../../shared/work/types.ts'
import { PartView } from '../../work/items/index.ts'
import type { ToolDetails } from '../conversation.ts'
import type { FileChange } from '../file-change.ts'
import { formatRaw } from './format.ts'
import { GrowingText } from './growing-text.tsx'
import css from './tool-texts.module.css'

interface Piece {
  readonly kind?: string
  readonly text: string
}

interface ToolTextsProps extends ToolDetails {
  /** The operator answers for it: so much of each text shows at first. */
  shownLines?: number
}

const SAME_CHARACTERS = 10_000

/** All that is known of what a tool was given, did and gave. */
export function ToolTexts({
  rawInput,
  contentText,
  changes = [],
  parts = [],
  rawOutput,
  shownLines,
}: ToolTextsProps) {
  // Of a long one both hold the beginning, and the other may have a frame around it.
  const isRepeated =
    typeof rawOutput === 'string' && contentText?.includes(rawOutput.slice(0, SAME_CHARACTERS).trim())
  const block = (pieces: readonly Piece[]) => (
    <div className={css.block}>
      {shownLines === undefined ? (
        <WholeText pieces={pieces} />
      ) : (
        <AskedText pieces={pieces} shownLines={shownLines} />
      )}
    </div>
  )
  return (
    <>
      {rawInput !== undefined && block([{ text: writtenOut(formatRaw(rawInput)) }])}
      {changes.map((change, index) => (
        <figure key={index} className={css.change}>
          <figcaption>{writtenOut(change.path)}</figcaption>
          {block(piecesOf(change))}
        </figure>
      ))}
      {contentText && block([{ text: writtenOut(contentText) }])}
      {parts.map((part, index) => (
        <PartView key={index} part={part} filename={nameOf(part)} isOffline />
      ))}
      {rawOutput !== undefined && !isRepeated && block([{ text: formatRaw(rawOutput) }])}
    </>
  )
}

/** Agents send no names. Where it is saved, the browser adds the ending. */
export const nameOf = (part: Part): string =>
  ('mediaType' in part && part.mediaType?.split('/', 1)[0]) || 'file'

const SIGNS = { same: ' ', removed: '−', added: '+', gap: '⋯' }

/** Lines of one kind that stand together are one piece: a new file may have a hundred thousand. */
function piecesOf({ lines }: FileChange): readonly Piece[] {
  const pieces: { kind: string; lines: string[] }[] = []
  for (const { kind, text } of lines) {
    if (pieces.at(-1)?.kind !== kind) pieces.push({ kind, lines: [] })
    pieces.at(-1)!.lines.push(`${SIGNS[kind]} ${text}\n`)
  }
  return pieces.map((piece) => ({ kind: piece.kind, text: writtenOut(piece.lines.join('')) }))
}

const WholeText = ({ pieces }: { pieces: readonly Piece[] }) =>
  pieces.map(({ kind, text }, index) => (
    <div key={index} data-line={kind}>
      <GrowingText text={text} />
    </div>
  ))

const LINE_CHARACTERS = 100
/** The first line of what a tool is given is often a brace. */
const FEWEST_LINES = 2

interface AskedTextProps {
  pieces: readonly Piece[]
  shownLines: number
}

/** What the operator answers for: of a long text the beginning, how much more there is, and all of it on a click. */
export function AskedText({ pieces, shownLines }: AskedTextProps) {
  const text = pieces.map((piece) => piece.text).join('')
  const end = endOfBeginning(text, shownLines)
  const rest = text.slice(end)
  if (!rest.trim()) return <WholeText pieces={pieces} />
  const lines = rest.trimEnd().split('\n').length
  return (
    <>
      <WholeText pieces={cut(pieces, 0, end)} />
      <details className={css.rest}>
        <summary>
          {lines > 1
            ? `${lines.toLocaleString()} more lines`
            : `${rest.length.toLocaleString()} more characters`}
        </summary>
        <WholeText pieces={cut(pieces, end, text.length)} />
      </details>
    </>
  )
}

function endOfBeginning(text: string, lines: number): number {
  let end = 0
  for (let line = 0; line < Math.max(lines, FEWEST_LINES) && end < text.length; line++)
    end = text.indexOf('\n', end) + 1 || text.length
  return Math.min(end, lines * LINE_CHARACTERS)
}

function cut(pieces: readonly Piece[], from: number, to: number): readonly Piece[] {
  let start = 0
  return pieces.flatMap(({ kind, text }) => {
    const part = text.slice(Math.max(0, from - start), Math.max(0, to - start))
    start += text.length
    return part ? [{ kind, text: part }] : []
  })
}
