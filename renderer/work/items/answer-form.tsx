import type { LucideIcon } from 'lucide-react'
import { unsentWork } from '../../app/unsent-text.ts'
import { useIsRemote } from '../../app/machines.ts'
import { isSaveKey } from '../../cards/card-editors.tsx'
import { Button } from '../../ui/button.tsx'
import { Kbd } from '../../ui/captions.tsx'
import { FieldLabel, Textarea } from '../../ui/fields.tsx'
import { keyHint } from '../../ui/key-hint.ts'
import css from './answer-form.module.css'
import { useOnItsWay } from '../../app/sent-work.ts'
import { enterPanel, FIRST_FIELD, useGoOn } from './side-panel.tsx'

interface AnswerFormProps {
  /** The item that is answered. */
  itemId: string
  /** What the draft is kept under. */
  about: string
  /** Names what is asked now, where that may change. What was written for one question must not answer another. */
  question?: string
  label: string
  placeholder: string
  rows: number
  /** An answer is on its way. */
  isPending: boolean
  /** Nothing can be sent for now; the operator can go on writing. */
  isHeld?: boolean
  accept: Way
  refuse?: Way
  /** Answers whether the item has taken it. */
  onAnswer: (text: string, way: 'accept' | 'refuse') => Promise<boolean>
}

interface Way {
  readonly label: string
  readonly Icon?: LucideIcon
}

/** The operator's word to an agent that waits for it. */
export function AnswerForm(props: AnswerFormProps) {
  return useIsRemote() ? <p role="status">Answer on the Ruvoded Center.</p> : <Answer {...props} />
}

function Answer({
  itemId,
  about,
  question,
  label,
  placeholder,
  rows,
  isPending: isBegun,
  isHeld = false,
  accept,
  refuse,
  onAnswer,
}: AnswerFormProps) {
  const [draft = '', setDraft] = unsentWork.useText(about)
  const [writtenFor, setWrittenFor] = unsentWork.useText(`question of the ${about}`)
  const text = draft.trim()
  const isNewQuestion = question !== undefined && text !== '' && writtenFor !== question
  // Its machine may be out of reach for days. A second answer would come too late for the question.
  const sent = useOnItsWay(itemId)
  const isPending = isBegun || sent !== undefined
  const isDisabled = isPending || isHeld || isNewQuestion || !text
  useGoOn()
  const write = (next: string | undefined) => {
    if (!text) setWrittenFor(question)
    if (!next) setWrittenFor(undefined)
    setDraft(next)
  }
  const answer = async (way: 'accept' | 'refuse') => {
    if (!isDisabled && (await onAnswer(text, way))) write(undefined)
  }
  return (
    <>
      {isNewQuestion && !isHeld && (
        <p role="status" className={css.changed}>
          This has changed since you began to write.
          <Button
            size="xs"
            onClick={() => {
              setWrittenFor(question)
              enterPanel()
            }}
          >
            Answer this
          </Button>
        </p>
      )}
      <form
        className={css.form}
        onSubmit={(event) => {
          event.preventDefault()
          void answer('accept')
        }}
      >
        <FieldLabel>
          {label}
          <Textarea
            {...{ [FIRST_FIELD]: '' }}
            rows={rows}
            placeholder={placeholder}
            value={sent?.text || draft}
            readOnly={isPending}
            onChange={(event) => write(event.target.value)}
            onKeyDown={(event) => {
              if (!isSaveKey(event)) return
              event.preventDefault()
              void answer('accept')
            }}
          />
        </FieldLabel>
        {sent && <p role="status">Your answer is on its way to {sent.machine}.</p>}
        <div className={css.buttons}>
          <Kbd className={css.hint}>{keyHint('⌘↵')}</Kbd>
          {refuse && (
            <Button variant="danger" disabled={isDisabled} onClick={() => void answer('refuse')}>
              {refuse.Icon && <refuse.Icon aria-hidden="true" />}
              {refuse.label}
            </Button>
          )}
          <Button variant="primary" type="submit" disabled={isDisabled}>
            {accept.Icon && <accept.Icon aria-hidden="true" />}
            {accept.label}
          </Button>
        </div>
      </form>
    </>
  )
}
