/*
 * Shows one task in full in the side panel: the question it waits on with a form for the answer,
 * then title, description and activity, and the change of status in the footer. The task comes in
 * as a prop, and changes go out through the board's respondToTask, saveTaskTitle and
 * transitionTask. On a remote machine the title and status sections are left out. The response
 * section remembers in component state what the task last asked for, so a panel reused for another
 * task would carry that memory over.
 */
import { Activity, KeyRound, MessageSquareWarning, Reply, ShieldCheck, ShieldX } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { FormEvent } from 'react'
import { isOperator, questionOf, textOfMessage } from '../../../shared/work/questions.ts'
import { isAttentionState } from '../../../shared/work/task-states.ts'
import type { Message, Task, TaskState } from '../../../shared/work/types.ts'
import { useIsRemote } from '../../app/machines.ts'
import { usePageState } from '../../app/state.ts'
import { unsentWork } from '../../app/unsent-text.ts'
import { Button } from '../../ui/button.tsx'
import { Chip, Eyebrow } from '../../ui/captions.tsx'
import { Dropdown } from '../../ui/dropdown.tsx'
import { Input } from '../../ui/fields.tsx'
import { AgentText } from '../items/agent-text.tsx'
import { AnswerForm } from '../items/answer-form.tsx'
import { PanelClaimant } from '../items/claimant.tsx'
import { useHistory } from '../items/finished.ts'
import { taskDetails } from '../../../shared/work/item-text.ts'
import { currentTitle, taskRole } from '../items/item-text.ts'
import { chipToneForState, movesFrom, stateLabel } from '../items/lanes.ts'
import { OnItsWayChip } from '../items/on-its-way.tsx'
import { nodeOfSeat } from '../items/seats.ts'
import { enterPanel, PanelSection, SidePanel } from '../items/side-panel.tsx'
import { Speaker } from '../items/speaker.tsx'
import { Thread } from '../items/thread.tsx'
import { useBoard, useIsPending } from './board.ts'
import { StalledChip, useClaimantRetired } from './task-card.tsx'
import css from './task-detail-panel.module.css'

/** Made anew for each task. */
export function TaskDetailPanel({ task }: { task: Task }) {
  const { state$ } = useBoard()
  const isRetired = useClaimantRetired(task)
  const isRemote = useIsRemote()
  const title = currentTitle(task)
  return (
    <SidePanel
      label={`Details for ${title}`}
      chips={
        <>
          <OnItsWayChip itemId={task.id}>
            <Chip tone={chipToneForState(task.state)}>{stateLabel(task.state)}</Chip>
          </OnItsWayChip>
          {isRetired && <StalledChip />}
        </>
      }
      title={title}
      closeLabel="Close task details"
      onClose={() => state$.setState({ selectedTaskId: undefined })}
      identity={
        <>
          <span data-tooltip="Task ID">#{task.id}</span>
          <PanelClaimant seatId={task.claimedBy} />
          <span>{taskRole(task) ?? 'No task role'}</span>
        </>
      }
      footer={!isRemote && <StatusSection task={task} />}
    >
      <ResponseSection task={task} />
      {!isRemote && <TitleSection task={task} title={title} />}
      <PanelSection title="Description">
        <p className={css.description}>
          <AgentText>{taskDetails(task) ?? 'No long-form description was provided.'}</AgentText>
        </p>
      </PanelSection>
      <ActivitySection task={task} />
    </SidePanel>
  )
}

/**
 * Wording and icons for one kind of waiting. ResponseSection picks one of the two constants below
 * and reads everything that differs between them from it.
 */
interface Question {
  readonly Icon: typeof KeyRound
  readonly eyebrow: string
  readonly heading: string
  readonly contextLabel: string
  /**
   * Shown when the question's messages yield no text.
   */
  readonly noContext: string
  /**
   * Taken from AnswerForm's own props, so renaming one there makes these constants fail the type
   * check and not go unnoticed.
   */
  readonly form: Pick<Parameters<typeof AnswerForm>[0], 'label' | 'placeholder' | 'accept' | 'refuse'>
}

/**
 * Has no refuse entry: a request for input is offered only the accepting answer, which moves the
 * task to 'working'.
 */
const INPUT: Question = {
  Icon: MessageSquareWarning,
  eyebrow: 'Operator response',
  heading: 'Input required',
  contextLabel: 'Worker is waiting on',
  noContext: 'The worker asked for more context before continuing.',
  form: {
    label: 'Your response',
    placeholder: 'Give the worker the context, decision, or answer needed to continue…',
    accept: { label: 'Send input & resume', Icon: Reply },
  },
}

/**
 * The refuse entry adds a second way to answer, and that one moves the task to 'rejected'.
 */
const AUTHORIZATION: Question = {
  Icon: KeyRound,
  eyebrow: 'Operator decision',
  heading: 'Authorization required',
  contextLabel: 'Requested action',
  noContext: 'The worker needs your approval to proceed.',
  form: {
    label: 'Decision note',
    placeholder: 'Record constraints, scope, or the reason for this decision…',
    accept: { label: 'Authorize & resume', Icon: ShieldCheck },
    refuse: { label: 'Deny request', Icon: ShieldX },
  },
}

/**
 * Stays in view for longer than the task asks. Say a task in 'auth-required' goes on to 'working'
 * while the draft reads "only for": asked is still 'auth-required', so the authorization wording
 * remains, with a note that the task has gone on and the form held. With a blank draft the section
 * disappears instead.
 */
function ResponseSection({ task }: { task: Task }) {
  const { respondToTask } = useBoard()
  const isPending = useIsPending(task.id)
  const asks = isAttentionState(task.state)
  // While an answer is being written, its field stays, whatever the agent does meanwhile.
  const [draft] = unsentWork.useText(answerTo(task))
  // Starts as undefined for a task that is not asking when the panel opens, so a draft left from
  // earlier does not bring the section up by itself.
  const [asked, setAsked] = useState(asks ? task.state : undefined)
  // Setting state while drawing makes React draw again at once with the new value, and the
  // comparison keeps that from looping. Nothing sets it back to undefined, which is how the
  // section still knows its wording after the task has moved on.
  if (asks && asked !== task.state) setAsked(task.state)
  const workerId = usePageState((state) => nodeOfSeat(state, task.claimedBy))
  // The last message's id also goes to AnswerForm to tell which question is being answered; the
  // task's state takes its place when there is no message.
  const question = questionOf(task, workerId)
  // Has to stay below the hooks, since React needs the same hooks to run in the same order on each
  // draw.
  if (!asked || (!asks && !draft?.trim())) return null

  // Only 'auth-required' gets the authorization wording; any other attention state falls to the
  // one for input.
  const { Icon, eyebrow, heading, contextLabel, noContext, form } =
    asked === 'auth-required' ? AUTHORIZATION : INPUT
  return (
    <section className={css.question} aria-label={heading}>
      <header>
        <Icon aria-hidden="true" />
        <Eyebrow tone="amber">{eyebrow}</Eyebrow>
        <h3>{heading}</h3>
      </header>
      {asks ? (
        <>
          <p className={css.caption}>{contextLabel}</p>
          <p className={css.context}>
            <AgentText>{question.map(textOfMessage).join(' ') || noContext}</AgentText>
          </p>
        </>
      ) : (
        <p>The task has gone on without an answer: {stateLabel(task.state).toLowerCase()}.</p>
      )}
      <AnswerForm
        itemId={task.id}
        about={answerTo(task)}
        rows={5}
        isPending={isPending}
        question={question.at(-1)?.messageId ?? task.state}
        isHeld={!asks}
        onAnswer={(text, way) => respondToTask(task, text, way === 'accept' ? 'working' : 'rejected')}
        {...form}
      />
    </section>
  )
}

/**
 * Key of the answer's draft, built in one place because ResponseSection reads the draft by it and
 * hands the same key to AnswerForm.
 */
const answerTo = (task: Task): string => `answer to ${task.id}`

function TitleSection({ task, title }: { task: Task; title: string }) {
  const { saveTaskTitle } = useBoard()
  const isPending = useIsPending(task.id)
  const [draft, setDraft] = unsentWork.useText(`title of ${task.id}`)
  // Trimmed for the comparison and the save, while the field shows the raw draft, so a space typed
  // between two words is not taken away. With the title "Fix login", a draft of "Fix login "
  // counts as unchanged and the button stays disabled.
  const text = (draft ?? title).trim()
  const isDisabled = isPending || !text || text === title
  const onSubmit = async (event: FormEvent) => {
    event.preventDefault()
    // A failed save keeps the draft. After a successful one the field falls back to the title from
    // the task.
    if (!isDisabled && (await saveTaskTitle(task, text))) setDraft(undefined)
  }
  return (
    <PanelSection title="Title">
      <form className={css.title} onSubmit={onSubmit}>
        <Input
          aria-label="Title"
          value={draft ?? title}
          readOnly={isPending}
          onChange={(event) => setDraft(event.target.value)}
        />
        <Button type="submit" disabled={isDisabled}>
          Save title
        </Button>
      </form>
    </PanelSection>
  )
}

function ActivitySection({ task }: { task: Task }) {
  const { nodeId } = useBoard()
  // Either the text 'missing', a list of messages, or some other value for which the section shows
  // only its heading. The first message is left out of the list, so a history of one message reads
  // "No activity yet."
  const history = useHistory(nodeId, task)
  return (
    <PanelSection
      title={
        <>
          <Activity aria-hidden="true" /> Activity
        </>
      }
    >
      {history === 'missing' && <p className={css.nothing}>The activity cannot be read.</p>}
      {typeof history === 'object' && <Messages task={task} messages={history.slice(1)} />}
    </PanelSection>
  )
}

function Messages({ task, messages }: { task: Task; messages: readonly Message[] }) {
  if (messages.length === 0) return <p className={css.nothing}>No activity yet.</p>
  // Amber marks the operator's messages and cyan all others. The const assertions keep the two
  // tones as literal types and not plain strings.
  const entries = messages.map((message) => ({
    id: message.messageId,
    tone: isOperator(message) ? ('amber' as const) : ('cyan' as const),
    name: <Speaker item={task} message={message} />,
    text: textOfMessage(message),
  }))
  return <Thread entries={entries} />
}

function StatusSection({ task }: { task: Task }) {
  const { transitionTask } = useBoard()
  const isPending = useIsPending(task.id)
  // Only the moves that the present state allows are offered, so the value the dropdown hands back
  // is one of these states and the cast to TaskState further down holds.
  const options = movesFrom(task.state).map(({ state, label }) => ({ value: state, label }))
  const asks = isAttentionState(task.state)
  // Having no moves left is what counts as closed here, not a list of states.
  const isClosed = options.length === 0
  // Runs after the draw in which isClosed changes, and once when the panel opens. Focus is moved
  // only if it has fallen back to the body or rests on a disabled control; someone typing in
  // another field keeps their place.
  useEffect(() => {
    // The list that closed the task is switched off, and has lost the keyboard.
    if (isClosed && document.activeElement?.matches('body, :disabled')) enterPanel()
  }, [isClosed])
  return (
    <section className={css.status} aria-label="Status">
      <div>
        <h3>{asks ? 'Other status changes' : 'Status'}</h3>
        <p>
          {asks
            ? 'Use this only when the task should leave the response workflow without resuming.'
            : 'Move this task to another valid stage in its lifecycle.'}
        </p>
      </div>
      <Dropdown
        aria-label="Change task status"
        align="start"
        value=""
        options={options}
        placeholder="Choose a status…"
        emptyLabel="No available transitions"
        disabled={isPending || isClosed}
        onChange={(state) => void transitionTask(task, state as TaskState)}
      />
    </section>
  )
}
