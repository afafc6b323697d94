/*
 * Draws the field in which the operator writes to an agent. The draft is kept in unsentChat under
 * the agent's key and not in the component, so it does not go when the component does. The button
 * and the save key end in the same send, which empties the field at once and puts the text back if
 * the agent did not get it.
 */
import { ArrowUp } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { isTextEditing } from '../../app/page-keys.ts'
import { unsentChat } from '../../app/unsent-text.ts'
import { isSaveKey } from '../../cards/card-editors.tsx'
import { Button } from '../../ui/button.tsx'
import { Kbd } from '../../ui/captions.tsx'
import { keyHint } from '../../ui/key-hint.ts'
import type { ContextBlock } from '../chat-actions.ts'
import css from './chat-composer.module.css'
import { ContextChips } from './context-chips.tsx'

interface ChatComposerProps {
  agentKey: string
  contextBlocks: readonly ContextBlock[]
  /** The agent can be spoken to; what is written until then stays. */
  isLive: boolean
  /** Answers whether the agent got the text. */
  onSend: (text: string) => Promise<boolean>
}

export function ChatComposer({ agentKey, contextBlocks, isLive, onSend }: ChatComposerProps) {
  const [draft = '', setDraft] = unsentChat.useText(agentKey)
  const field = useRef<HTMLTextAreaElement>(null)
  // Runs when the field appears and whenever isLive changes, not on each keystroke.
  useEffect(() => {
    // Not when the agent comes back while the operator types elsewhere.
    if (isLive && !isTextEditing(document.activeElement)) field.current!.focus()
  }, [isLive])
  const text = draft.trim()
  const send = async () => {
    // The button is disabled in these cases, but the save key gets here without it.
    if (!text || !isLive) return
    // Emptied before the await: done afterwards, it would wipe what was typed in the meantime.
    setDraft(undefined)
    if (!(await onSend(text))) unsentChat.putBack(agentKey, text)
  }
  return (
    <form
      className={css.composer}
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault()
        void send()
      }}
    >
      <textarea
        ref={field}
        aria-label="Message"
        placeholder="Message the agent…"
        rows={2}
        value={draft}
        onChange={(event) => setDraft(event.target.value)}
        onKeyDown={(event) => {
          if (!isSaveKey(event)) return
          event.preventDefault()
          void send()
        }}
      />
      <footer>
        <ContextChips blocks={contextBlocks} />
        <Kbd className={css.hint}>{keyHint('⌘↵ send')}</Kbd>
        <Button variant="primary" type="submit" disabled={!text || !isLive}>
          <ArrowUp aria-hidden="true" />
          send
        </Button>
      </footer>
    </form>
  )
}
