/*
 * Lists what is held up, one row for each cause, and takes the operator to the place where it can
 * be dealt with. HeldUpList reads heldUp$, joins entries with a common cause and shows them in
 * portions. A click on a row runs goTo, which changes canvas if it has to, focuses the node and
 * then opens the fitting surface. Rows for agents without cards carry two further answers, which
 * go to the main process.
 */
import { useState } from 'react'
import type { MouseEvent } from 'react'
import { useStore } from 'zustand'
import { nodeKind } from '../../../shared/canvas/kinds.ts'
import { formatNodeRef } from '../../../shared/canvas/node-ref.ts'
import type { HeldUp } from '../../../shared/ipc/records/factory.ts'
import { messageOf } from '../../../shared/message-of.ts'
import { getOrlendApi } from '../../app/bridge.ts'
import { confirmDestructive } from '../../app/document/questions.ts'
import { withAdvice } from '../../app/kernel.ts'
import { followNodeRef } from '../../app/node-ref-navigation.ts'
import { focusNode } from '../../app/selection.ts'
import { state$, usePageState } from '../../app/state.ts'
import { nodePart } from '../../app/subsystem-parts.ts'
import { openWorkDetail } from '../../cards/card-requests.ts'
import { chatAgentKeyOf, openChatSurface } from '../../chat/index.ts'
import { apart } from '../../ui/apart.ts'
import { Button } from '../../ui/button.tsx'
import { heldUp$ } from '../attention/held-up.ts'
import css from './held-up-list.module.css'

const FIRST_SHOWN = 20
const SHOWN_AT_ONCE = 100

/** What stands still on any canvas, and what to do about it. Says so when nothing does. */
export function HeldUpList() {
  const all = useStore(heldUp$)
  const [shown, setShown] = useState(FIRST_SHOWN)
  // No list yet is not the same as an empty one: nothing is claimed until there is one.
  if (!all) return null
  if (all.length === 0) return <p className={css.nothing}>Nothing is held up.</p>
  const heldUp = onceForEachCause(all)
  // Counted after the joining, in rows. With 250 causes 20 are shown and 230 remain; one press
  // shows 120 and leaves 130.
  const more = heldUp.length - shown
  const showMore = ({ currentTarget }: MouseEvent) => {
    // The keyboard goes on from the last row to the new ones.
    currentTarget.parentElement!.previousElementSibling!.querySelector('button')!.focus()
    setShown(shown + SHOWN_AT_ONCE)
  }
  return (
    <ul aria-label="Held up" className={css.list}>
      {heldUp.slice(0, shown).map((one) => (
        <HeldUpRow key={one.id} heldUp={one} />
      ))}
      {more > 0 && (
        <li>
          <button type="button" className={css.more} onClick={showMore}>
            +{more} more
          </button>
        </li>
      )}
    </ul>
  )
}

function onceForEachCause(all: readonly HeldUp[]): readonly HeldUp[] {
  // An entry without a cause is grouped under its own id and so stays alone.
  const groups = Map.groupBy(all, ({ cause, id }) => cause ?? id)
  return Array.from(groups.values(), ([first, ...others]) => {
    const { cause, who } = first!
    if (!cause || others.length === 0) return first!
    // The row keeps the id, place and advice of the first entry. Three entries with one cause read
    // "for" the first "and 2 more", under the name of the cause.
    return { ...first!, who: cause, what: `for ${apart(who)} and ${others.length} more` }
  })
}

function HeldUpRow({ heldUp }: { heldUp: HeldUp }) {
  const { kind, canvasName, who, what, todo, lostCardsOf } = heldUp
  // An entry with an empty canvas name gets no canvas prefix.
  const isElsewhere = usePageState((state) => canvasName !== '' && state.canvasName !== canvasName)
  return (
    <li>
      <button
        type="button"
        className={css.row}
        data-kind={kind}
        data-tooltip={withAdvice(`${apart(who)} ${what}`, heldUp)}
        onClick={() => void goTo(heldUp)}
      >
        <span>
          <strong>{who}</strong> {what}
        </span>
        <small>
          {isElsewhere && `${canvasName} · `}
          {todo}
        </small>
      </button>
      {lostCardsOf && <LostCards hostId={lostCardsOf} who={who} />}
    </li>
  )
}

/** What becomes of agents that have lost their cards. The row leaves when it is done. */
function LostCards({ hostId, who }: { hostId: string; who: string }) {
  // Undefined means ready for an answer. A failure leaves the buttons enabled, so the operator can
  // try again.
  const [state, setState] = useState<'busy' | { readonly failure: string }>()
  const settle = async (answer: 'bring-back' | 'end') => {
    setState('busy')
    try {
      const result = await getOrlendApi()?.hostsSettleLostCards?.(hostId, answer)
      // Only an explicit ok of false is a failure by result; a thrown error is caught below.
      setState(result?.ok === false ? { failure: result.message } : undefined)
    } catch (error) {
      setState({ failure: messageOf(error) })
    }
  }
  const end = async () => {
    const question = `End everything on ${who} that has no card here?\nWhat its agents are at is lost.`
    // Ending loses work, so it needs a yes first. Bringing the cards back goes ahead without a
    // question.
    if (await confirmDestructive(question)) await settle('end')
  }
  return (
    <div className={css.answers}>
      <Button size="xs" disabled={state === 'busy'} onClick={() => void settle('bring-back')}>
        Go on, with their cards
      </Button>
      <Button size="xs" disabled={state === 'busy'} onClick={() => void end()}>
        End them
      </Button>
      {typeof state === 'object' && <small role="alert">{state.failure}</small>}
    </div>
  )
}

/** To the place where the operator deals with it, and opens it there. */
async function goTo({ kind, canvasName, nodeId, agentId }: HeldUp): Promise<void> {
  // Without a node there is no place to go to.
  if (nodeId === '') return
  if (canvasName === state$.getState().canvasName) focusNode(nodeId)
  else {
    const ref = formatNodeRef({ canvasName, nodeId })
    try {
      await followNodeRef({ ref, canvasName, nodeId })
    } catch {
      // The page shows the failure already.
      return
    }
  }
  // Read again after the move, because the document may be another one by now and may lack the
  // node.
  const node = state$.getState().doc.nodes.find(({ id }) => id === nodeId)
  if (!node) return
  // The node is not the agent itself here, but for instance the card where the agent asks. Its
  // work detail opens just for a question; otherwise the focus is enough.
  if (agentId !== nodeId) return kind === 'asks' ? openWorkDetail(nodeId) : undefined
  if (chatAgentKeyOf(node)) openChatSurface(node)
  else nodePart(nodeKind(node)).open?.(node)
}
