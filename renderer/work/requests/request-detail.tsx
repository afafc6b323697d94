/*
 * Shows one request in a side panel: its context, what was attached, what was said, and a form for
 * the answer. The history feeds two sections, since words go to the thread and other parts to the
 * attachments. The footer depends on both the request and the draft: it is there while the request
 * is pending or while unsent words remain. The answer itself goes out through onResolve, and the
 * caller reports back through isResolving.
 */
import { isOperator, textOfMessage } from '../../../shared/work/questions.ts'
import type { Message, Task } from '../../../shared/work/types.ts'
import { unsentWork } from '../../app/unsent-text.ts'
import { Chip } from '../../ui/captions.tsx'
import { AgentText } from '../items/agent-text.tsx'
import { AnswerForm } from '../items/answer-form.tsx'
import { PanelClaimant } from '../items/claimant.tsx'
import { useHistory } from '../items/finished.ts'
import { requestDetails, requestTitle } from '../items/item-text.ts'
import { OnItsWayChip } from '../items/on-its-way.tsx'
import { PartView } from '../items/part-view.tsx'
import { PanelSection, SidePanel } from '../items/side-panel.tsx'
import { Speaker } from '../items/speaker.tsx'
import { Thread } from '../items/thread.tsx'
import type { ThreadEntry } from '../items/thread.tsx'
import css from './request-detail.module.css'
import { chipOf, isPending, toneOf } from './request-states.ts'

interface RequestDetailProps {
  request: Task
  inboxId: string
  /** An answer is on its way. */
  isResolving: boolean
  onClose: () => void
  /** Answers whether the request has taken it. */
  onResolve: (request: Task, text: string, disposition: 'completed' | 'rejected') => Promise<boolean>
}

export function RequestDetail({ request, inboxId, isResolving, onClose, onResolve }: RequestDetailProps) {
  const title = requestTitle(request)
  // The key under which the unsent answer is kept. AnswerForm gets the same one, so the draft read
  // here is the text in its field.
  const about = `answer to ${request.id}`
  // While an answer is being written, its field stays, whatever becomes of the request meanwhile.
  const [draft] = unsentWork.useText(about)
  // While the operator's own answer is being sent, the request may already have left the pending
  // state. That must not count as having been resolved by others, hence the second condition.
  const isTooLate = !isPending(request) && !isResolving
  // Either half may be missing. Filtering first avoids a blank gap: with a reason alone, the
  // context is just that reason.
  const context = [requestDetails(request), request.reason].filter(Boolean).join('\n\n')
  const history = useHistory(inboxId, request)
  // The history can also be a word such as 'missing' instead of a list. Both sections then work
  // with an empty one, and the Activity section tells of the failure.
  const said = typeof history === 'object' ? history : []
  // Collected over all messages in their order, and numbered in that order for the file names: the
  // second attachment of "Budget" is saved as "Budget-2", whichever message it came with.
  const attachments = said.flatMap(({ parts }) => parts.filter(({ kind }) => kind !== 'text'))
  return (
    <SidePanel
      label={`Request details for ${title}`}
      chips={
        <OnItsWayChip itemId={request.id}>
          <Chip tone={toneOf(request)}>{chipOf(request)}</Chip>
        </OnItsWayChip>
      }
      title={title}
      closeLabel="Close request details"
      onClose={onClose}
      identity={
        <>
          <span data-tooltip="Request ID">#{request.id}</span>
          <PanelClaimant seatId={request.claimedBy} />
        </>
      }
      footer={
        (isPending(request) || draft?.trim()) && (
          <>
            {isTooLate && (
              <p className={css.late}>This request was resolved without your answer: {request.state}.</p>
            )}
            <AnswerForm
              itemId={request.id}
              about={about}
              label="Your response"
              placeholder="Provide the decision, information, or authorization the agent needs…"
              rows={7}
              isPending={isResolving}
              isHeld={isTooLate}
              accept={{ label: 'Send response' }}
              refuse={{ label: 'Reject' }}
              onAnswer={(text, way) => onResolve(request, text, way === 'accept' ? 'completed' : 'rejected')}
            />
          </>
        )
      }
    >
      <PanelSection title="Context">
        <p className={css.context}>
          <AgentText>{context || 'No additional context was provided.'}</AgentText>
        </p>
      </PanelSection>
      {attachments.length > 0 && (
        <PanelSection title="Attachments">
          {attachments.map((part, index) => (
            <PartView key={index} part={part} filename={`${title}-${index + 1}`} />
          ))}
        </PanelSection>
      )}
      <PanelSection title="Activity">
        {history === 'missing' && <p>The activity cannot be read.</p>}
        <Thread entries={said.map((message, index) => threadEntry(request, message, index))} />
      </PanelSection>
    </SidePanel>
  )
}

/**
 * Turns a message into a line of the thread. The first one is taken as the opening of the request,
 * whoever sent it, so the history has to come oldest first. After that, green marks the operator
 * and cyan everybody else.
 */
function threadEntry(request: Task, message: Message, index: number): ThreadEntry {
  const { messageId: id } = message
  const text = textOfMessage(message)
  if (index === 0) return { id, text, tone: 'amber', name: 'Request opened' }
  const tone = isOperator(message) ? 'green' : 'cyan'
  return { id, text, tone, name: <Speaker item={request} message={message} /> }
}
