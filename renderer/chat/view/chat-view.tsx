/*
 * Draws the conversation with one agent from its entry in chatState$. The state is read in one
 * place and handed down to header, transcript, composer and rail; what the operator does goes to
 * the functions of chat-actions, and its effect comes back through the store. The status decides
 * between the transcript and the panel for attaching, and whether anything has been said decides
 * if composer and rail stay when the agent is gone.
 */
import { useCallback, useEffect } from 'react'
import type { ReactNode } from 'react'
import { useStore } from 'zustand'
import { SILENT_MINUTES } from '../../../shared/ipc/records/chat.ts'
import { getAgentIdentity, useAgentAnswer } from '../../cards/agent-identity.ts'
import { Button } from '../../ui/button.tsx'
import { Dropdown } from '../../ui/dropdown.tsx'
import { chatActivity } from '../../ui/marks/activity.ts'
import { ActivityMark, ActivityMarkFromSpec } from '../../ui/marks/activity-mark.tsx'
import { OverlayHeader } from '../../ui/overlay-header.tsx'
import {
  answerPermission,
  beginNewChat,
  couldNotGoOn,
  openChat,
  recallChat,
  reconnectChat,
  sendPrompt,
  setModel,
} from '../chat-actions.ts'
import type { ContextBlock } from '../chat-actions.ts'
import { chatState$ } from '../chat-state.ts'
import { initialAgentChatState, isBusyTool } from '../conversation.ts'
import type { AgentChatState } from '../conversation.ts'
import { ChatComposer } from './chat-composer.tsx'
import { ChatTranscript } from './chat-transcript.tsx'
import css from './chat-view.module.css'
import { formatUsage } from './format.ts'
import { SessionRail } from './session-rail.tsx'
import { StatusOrb } from './status-orb.tsx'

interface ChatViewProps {
  agentKey: string
  displayName?: string
  contextBlocks?: readonly ContextBlock[]
  /** At the end of the header. */
  actions?: ReactNode
}

/**
 * One array for all renders; a default of [] in the parameters would be a new one each time.
 */
const NO_BLOCKS: readonly ContextBlock[] = []

/** The operator's window on the conversation with one agent. */
export function ChatView({ agentKey, displayName, contextBlocks = NO_BLOCKS, actions }: ChatViewProps) {
  // Selects this agent's entry alone, so the view is not drawn again for other chats as long as
  // the entry is the same object.
  const chat = useStore(chatState$, (chats) => chats[agentKey]) ?? initialAgentChatState
  // An empty name counts as none: first the agent's own, then the one handed in, then the key.
  const name = useAgentAnswer(agentKey, getAgentIdentity)?.displayName || displayName || agentKey
  // Kept the same until the agent changes, so the rows do not get a new handler with each piece of
  // text.
  const answer = useCallback(
    (requestId: string, optionId: string) => void answerPermission(agentKey, requestId, optionId),
    [agentKey],
  )
  // Runs when the view opens and when it turns to another agent. The void matters: React would
  // take a returned promise for a cleanup function.
  useEffect(() => void recallChat(agentKey), [agentKey])
  const { status, transcript, isCut, isSilent, sessionId } = chat
  const isLive = status === 'live'
  // True for a live chat with nothing in it yet, and also for an ended one with something in it,
  // so that text can still be read and written there.
  const hasBegun = isLive || transcript.length > 0
  return (
    <>
      <ChatHeader agentKey={agentKey} name={name} chat={chat} actions={actions} />
      <div className={css.session}>
        <div className={css.ledger}>
          {!isLive ? (
            <Detached agentKey={agentKey} chat={chat} />
          ) : transcript.length > 0 ? (
            <ChatTranscript items={transcript} isCut={isCut} onAnswerPermission={answer} />
          ) : (
            <p className={css.empty}>Connected. Message {name} to begin.</p>
          )}
          {isLive && isSilent && (
            <div role="status" className={css.silent}>
              <span>
                {name} has said nothing for {SILENT_MINUTES} minutes and may hang.
              </span>
              <Button onClick={() => void reconnectChat(agentKey)}>reconnect</Button>
            </div>
          )}
          {/* The field stays when the agent ends while the operator is writing. */}
          {hasBegun && (
            <ChatComposer
              agentKey={agentKey}
              contextBlocks={contextBlocks}
              isLive={isLive}
              onSend={(text) => sendPrompt(agentKey, text, contextBlocks)}
            />
          )}
        </div>
        {hasBegun && (
          <SessionRail sessionId={sessionId} contextBlocks={contextBlocks} transcript={transcript} />
        )}
      </div>
    </>
  )
}

interface ChatHeaderProps {
  agentKey: string
  name: string
  chat: AgentChatState
  actions: ReactNode
}

function ChatHeader({ agentKey, name, chat, actions }: ChatHeaderProps) {
  const { status, models, selectedModelId, usage, turnBusy, pendingPermission, transcript } = chat
  const hasPermission = pendingPermission !== undefined
  // isBusyTool has decided already, so each one is passed on with the same status, whatever its
  // own says.
  const busyTools = transcript.filter(isBusyTool).map(() => ({ status: 'in_progress' }))
  const tokens = usage && formatUsage(usage)
  const activity = chatActivity({
    status,
    pendingPermission: hasPermission,
    sending: turnBusy,
    tools: busyTools,
  })
  // The eyebrow shows the key up to its first colon: 'a:b:c' gives 'a', and an empty beginning
  // gives 'local'. The stop button calls the same reconnectChat as the notice about a silent
  // agent. The model menu appears only with at least one model, so there is a first one to show
  // when none is selected.
  return (
    <OverlayHeader
      className={css.header}
      eyebrow={`${agentKey.split(':', 1)[0] || 'local'} · ACP · ${status}`}
      title={
        <span className={css.title}>
          <StatusOrb
            status={status}
            hasPermission={hasPermission}
            hasBusyTools={busyTools.length > 0}
            turnBusy={turnBusy}
          />
          <span className={css.name} title={name}>
            {name}
          </span>
          <ActivityMarkFromSpec size="inline" spec={activity} />
        </span>
      }
      actions={
        <>
          {status === 'live' && turnBusy && (
            <Button variant="danger" onClick={() => void reconnectChat(agentKey)}>
              stop
            </Button>
          )}
          {status === 'live' && models.length > 0 && (
            <Dropdown
              aria-label="Model"
              align="end"
              className={css.models}
              value={selectedModelId ?? models[0]!.modelId}
              options={models.map(({ modelId, name, description }) => ({
                value: modelId,
                label: name || description || modelId,
                detail: name && description,
              }))}
              onChange={(modelId) => void setModel(agentKey, modelId)}
            />
          )}
          {tokens && <span className={css.usage}>{tokens}</span>}
          {actions}
        </>
      }
    />
  )
}

function Detached({ agentKey, chat }: { agentKey: string; chat: AgentChatState }) {
  const { status, error } = chat
  // Without a button, so that nobody asks for a second attempt while the first is under way.
  if (status === 'connecting') {
    return (
      <div className={css.detached}>
        <ActivityMark mode="wave" tone="amber" label="connecting" />
      </div>
    )
  }
  // Only these two states have a line of their own. For any other the lookup gives undefined in
  // spite of the cast, and the general line is shown.
  const lines = { error: error || 'Chat failed to open.', closed: 'ACP session closed.' }
  // 'reconnect' and 'attach' are two names for the same openChat. The offer of a new conversation
  // depends on couldNotGoOn, not on the status shown here.
  return (
    <div className={css.detached}>
      <p data-failed={status === 'error'}>{lines[status as keyof typeof lines] ?? 'ACP is not attached.'}</p>
      <Button variant="primary" onClick={() => void openChat(agentKey)}>
        {status === 'closed' ? 'reconnect' : 'attach'}
      </Button>
      {couldNotGoOn(chat) && (
        <Button onClick={() => void beginNewChat(agentKey)}>begin a new conversation</Button>
      )}
    </div>
  )
}
