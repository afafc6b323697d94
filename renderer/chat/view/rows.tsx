/*
 * Draws the items of a conversation, each in the form its kind calls for. TranscriptRow picks the
 * form and wraps it in a LedgerRow, which adds who speaks and when. An earlier conversation is the
 * exception: it has no such frame and puts its own items through TranscriptRow again. Texts that
 * may grow go to GrowingText, and what tools were given or gave goes to ToolTexts. An answer to a
 * permission travels up through onAnswer and shows here once the item itself carries it.
 */
import { Check, Circle, LoaderCircle } from 'lucide-react'
import { memo, useState } from 'react'
import type { ReactNode } from 'react'
import { Button } from '../../ui/button.tsx'
import { classNames } from '../../ui/class-names.ts'
import { toolActivity } from '../../ui/marks/activity.ts'
import { ActivityMark, ActivityMarkFromSpec } from '../../ui/marks/activity-mark.tsx'
import { timeOf } from '../../ui/time.ts'
import { writtenOut } from '../../../shared/written-out.ts'
import { LongList, PartView } from '../../work/items/index.ts'
import { keyOf } from '../conversation.ts'
import type {
  EarlierItem,
  PermissionItem,
  PlanEntry,
  PlanItem,
  TextItem,
  ToolItem,
  TranscriptItem,
} from '../conversation.ts'
import { formatRaw } from './format.ts'
import { GrowingText } from './growing-text.tsx'
import css from './rows.module.css'
import { AskedText, nameOf, ToolTexts } from './tool-texts.tsx'
import { useAimedClicks } from './use-aimed-clicks.ts'
import { MOST_LINES, useFittingLines } from './use-fitting-lines.ts'

/** The height of a short item, which counts until the item is drawn. */
export const ROW_HEIGHT = 76

/**
 * Takes the id of the request and that of the chosen option, both as they stand on the permission
 * item.
 */
export type AnswerPermission = (requestId: string, optionId: string) => void

interface TranscriptRowProps {
  /**
   * Compared by identity, so a change must come as a new object. An item altered in place would
   * keep its old look.
   */
  item: TranscriptItem
  /**
   * Also compared by identity: a function made anew on each render of the parent would have every
   * row drawn again.
   */
  onAnswer: AnswerPermission
}

/** One item of a conversation. Drawn again only when the item changes. */
export const TranscriptRow = memo(function TranscriptRow({ item, onAnswer }: TranscriptRowProps) {
  switch (item.kind) {
    case 'user':
      return (
        <LedgerRow actor="you" ts={item.ts} tone="user">
          <GrowingText text={item.text} />
        </LedgerRow>
      )
    case 'assistant':
      return (
        <LedgerRow actor="agent" ts={item.ts}>
          <GrowingText text={item.text} />
        </LedgerRow>
      )
    // The name comes from the media type: image/png gives "image", and a part without a media type
    // gives "file".
    case 'part':
      return (
        <LedgerRow actor="agent" ts={item.ts}>
          <PartView part={item.part} filename={nameOf(item.part)} isOffline />
        </LedgerRow>
      )
    case 'thought':
      return (
        <LedgerRow actor="agent" ts={item.ts}>
          <ThoughtMessage item={item} />
        </LedgerRow>
      )
    case 'plan':
      return (
        <LedgerRow actor="agent" ts={item.ts}>
          <PlanStrip item={item} />
        </LedgerRow>
      )
    case 'tool':
      return (
        <LedgerRow actor="tools" ts={item.ts} tone="system">
          <ToolCard item={item} />
        </LedgerRow>
      )
    case 'permission':
      return (
        <LedgerRow actor="agent" ts={item.ts}>
          <PermissionCard item={item} onAnswer={onAnswer} />
        </LedgerRow>
      )
    case 'status':
      return (
        <LedgerRow actor="system" ts={item.ts} tone="system">
          <p className={classNames(css.status, item.level === 'error' && css.error)}>{item.text}</p>
        </LedgerRow>
      )
    // The rows inside get an onAnswer that does nothing, so a permission from back then cannot be
    // answered from here.
    case 'earlier':
      return <Earlier items={item.items} />
    // An item of a kind not listed above draws nothing.
    default:
      return null
  }
})

/** The agent does not know it; the operator may look something up in it. */
function Earlier({ items }: Pick<EarlierItem, 'items'>) {
  // Follows the details element. The items are mounted only while it is open, so a long past costs
  // nothing until someone looks, and closing it drops the rows again.
  const [isOpen, setOpen] = useState(false)
  return (
    <details className={css.earlier} onToggle={({ currentTarget }) => setOpen(currentTarget.open)}>
      <summary>earlier conversation</summary>
      {isOpen && (
        <LongList items={items} itemHeight={ROW_HEIGHT}>
          {(item) => <TranscriptRow key={keyOf(item)} item={item} onAnswer={() => {}} />}
        </LongList>
      )}
    </details>
  )
}

interface LedgerRowProps {
  actor: string
  ts: number
  /**
   * Left out for what the agent says; the row is then marked "agent" for the style sheet.
   */
  tone?: 'user' | 'system'
  children: ReactNode
}

/**
 * The frame around an item. Actor is the word shown, while tone alone decides data-from: the
 * actors "tools" and "system" both come with the tone "system".
 */
function LedgerRow({ actor, ts, tone, children }: LedgerRowProps) {
  return (
    <article className={css.row} data-from={tone ?? 'agent'}>
      <header className={css.head}>
        <strong>{actor}</strong>
        <time>{timeOf(ts)}</time>
      </header>
      {children}
    </article>
  )
}

function ThoughtMessage({ item }: { item: TextItem }) {
  return (
    <details className={css.thought}>
      <summary>
        Thinking <small>collapsed</small>
      </summary>
      <GrowingText text={item.text} />
    </details>
  )
}

/**
 * Entries have no id here, so their place is their key: when a plan is reordered, the rows stay
 * and their contents change. Numbers begin at 1.
 */
function PlanStrip({ item }: { item: PlanItem }) {
  return (
    <section className={css.plan}>
      <h3>Plan</h3>
      <ol>
        {item.entries.map((entry, index) => (
          <PlanEntryRow key={index} entry={entry} number={index + 1} />
        ))}
      </ol>
    </section>
  )
}

/**
 * The states with an icon and wording of their own. PlanEntryRow covers the others.
 */
const PLAN_STATES = {
  completed: { Icon: Check, label: 'done' },
  in_progress: { Icon: LoaderCircle, label: 'in progress' },
} as const

function PlanEntryRow({ entry: { content, status }, number }: { entry: PlanEntry; number: number }) {
  // A status outside the table gets a circle and its own name as label, so "pending" reads
  // "pending", while "in_progress" gets the loader and "in progress". The cast only lets the
  // lookup compile; it may still find nothing, hence the fallback.
  const { Icon, label } = PLAN_STATES[status as keyof typeof PLAN_STATES] ?? { Icon: Circle, label: status }
  return (
    <li data-state={status}>
      <span>{number}.</span>
      <span>{content}</span>
      <small>
        <Icon aria-hidden="true" /> {label}
      </small>
    </li>
  )
}

/**
 * Opens only if there is something to open; the head looks up the same things in both cases.
 */
function ToolCard({ item }: { item: ToolItem }) {
  const { status } = item
  const title = writtenOut(item.title)
  // An empty contentText counts as none, since ToolTexts would not draw it. A rawInput or
  // rawOutput counts as soon as it is not undefined, so null, 0 and an empty string do too.
  const hasDetails = [
    item.rawInput,
    item.contentText || undefined,
    item.changes,
    item.parts,
    item.rawOutput,
  ].some((value) => value !== undefined)
  // Made once for both shapes below. The span of the chevron is there even without details; only
  // its sign is left out.
  const summary = (
    <>
      <span className={css.chevron} aria-hidden="true">
        {hasDetails && '›'}
      </span>
      <span className={css.toolTitle} title={title}>
        {title}
      </span>
      <ActivityMarkFromSpec size="inline" spec={toolActivity(status)} />
      <small>{status.replace('_', ' ')}</small>
    </>
  )
  if (!hasDetails) return <div className={css.tool}>{summary}</div>
  return (
    <details className={css.toolBox}>
      <summary className={css.tool}>{summary}</summary>
      <ToolTexts {...item} />
    </details>
  )
}

/**
 * Keeps no record of a click: the buttons stay enabled until the item comes back with
 * answeredOptionId set or isOver true. After that the options stay in view, disabled, with the
 * chosen one marked as pressed.
 */
function PermissionCard({ item, onAnswer }: { item: PermissionItem; onAnswer: AnswerPermission }) {
  // Both are taken out of asked, because asked is spread into the second ToolTexts and would show
  // them there again.
  const { changes, contentText, ...asked } = item
  // Some agents describe a command in its input, and once more.
  const isRepeated = contentText !== undefined && formatRaw(asked.rawInput ?? '').includes(contentText.trim())
  // A repeated description goes above the question, where it takes none of the room measured for
  // the answers; any other stands within it. With the input "run npm test" and the content "npm
  // test" plus a line break, the trimmed content is found in the input, so it goes above.
  const [before, beside] = isRepeated ? [{ contentText }, {}] : [{}, { contentText }]
  const { requestId, title, toolKind, options, answeredOptionId, isOver } = asked
  const isAnswered = answeredOptionId !== undefined
  // An answer is possible only while none was given and the agent still waits. The mark and the
  // buttons both hang on this.
  const isOpen = !isAnswered && !isOver
  // Spread on the box around the buttons, where it catches a click before they do. If a button
  // comes under a resting pointer at 1000 ms, a click at 1300 is dropped and one at 1600 goes
  // through.
  const aimed = useAimedClicks()
  // The box must lie within an element of the role "log", whose height sets the room. Lines starts
  // at MOST_LINES and goes down by one until the box fits or one line is left.
  const { box, lines } = useFittingLines()
  return (
    <section className={css.permission} data-answered={!isOpen} aria-label="Permission">
      <ToolTexts {...before} changes={changes} shownLines={MOST_LINES} />
      <div ref={box} className={css.question}>
        <div className={css.asked}>
          {isOpen && <ActivityMark mode="wave" tone="amber" size="inline" label="awaiting permission" />}
          <div>
            <AskedText
              pieces={[{ text: writtenOut(toolKind ? `${toolKind} · ${title}` : title) }]}
              shownLines={lines}
            />
          </div>
        </div>
        <ToolTexts {...asked} {...beside} shownLines={lines} />
        {options.length === 0 && <small>The agent offers no answer to this.</small>}
        {isOver && options.length > 0 && <small>The agent no longer waits for an answer.</small>}
        <div className={css.answers} {...aimed}>
          {options.map(({ optionId, label, refuses }, index) => (
            <Button
              key={index}
              variant={refuses ? 'danger' : 'chrome'}
              disabled={!isOpen}
              aria-pressed={isAnswered ? optionId === answeredOptionId : undefined}
              onClick={() => onAnswer(requestId, optionId)}
            >
              <span title={writtenOut(label)}>{writtenOut(label)}</span>
            </Button>
          ))}
        </div>
      </div>
    </section>
  )
}
