/*
 * Draws the row that tells who or what the selected node is, with a line of live facts under the
 * name. NodeIdentity picks one of three rows by the node's kind, and they share IdentityRow for
 * the markup. An agent row is pieced together from identity answers, the latest snapshot and the
 * terminal seat. A herdr row comes from the herdr store and carries a key that asks for fresh
 * facts.
 */
import { RefreshCw } from 'lucide-react'
import type { ReactNode } from 'react'
import { useStore } from 'zustand'
import { nodeKind } from '../../../shared/canvas/kinds.ts'
import { findFreshEntity } from '../../../shared/canvas/snapshots.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { nodeTitle, nodeTypeLabel } from '../../app/document/node-text.ts'
import { nativeBinding } from '../../app/document/terminal-binding.ts'
import { usePageState } from '../../app/state.ts'
import { getAgentAvatar, getAgentIdentity, useAgentAnswer } from '../../cards/agent-identity.ts'
import { useNodeFacts } from '../../cards/node-facts.ts'
import { herdr$, refreshHerdrMeta } from '../../herdr/index.ts'
import { HarnessMark } from '../../ui/marks/harness-mark.tsx'
import { Picture } from '../../ui/picture.tsx'
import { agentSeat$ } from '../../work/terminal/index.ts'
import { KindKey } from '../kind-key.tsx'
import css from './kind-surface.module.css'

/** Who or what the node stands for, and how it is. */
export function NodeIdentity({ node }: { node: CanvasNode }) {
  // The kind may be undefined, for a plain note or a region; such a node falls through to the row
  // made from its own title and type.
  const kind = nodeKind(node)
  if (kind === 'agent') return <AgentIdentityRow node={node} />
  if (kind === 'herdr') return <HerdrGlance node={node} />
  return <IdentityRow name={nodeTitle(node)} live={nodeTypeLabel(node)} />
}

interface IdentityRowProps {
  mark?: ReactNode
  name: string
  live: string
  tooltip?: string
  children?: ReactNode
}

/**
 * The tooltip falls back to the name, so a caller passes one only when it has something more
 * exact, such as the agent's user id.
 */
function IdentityRow({ mark, name, live, tooltip = name, children }: IdentityRowProps) {
  return (
    <div className={css.identity} data-tooltip={tooltip}>
      {mark}
      <div>
        <strong className={css.name}>{name}</strong>
        <span className={css.live}>{live}</span>
      </div>
      {children}
    </div>
  )
}

function AgentIdentityRow({ node }: { node: CanvasNode }) {
  // An empty key stands in for a missing entity, so that the hooks below still run in the same
  // order on each render. The row is given up only after them, at the check on agentKey.
  const agentKey = node.devev?.entity?.name ?? ''
  const identity = useAgentAnswer(agentKey, getAgentIdentity)
  const avatar = useAgentAnswer(agentKey, getAgentAvatar)
  const entity = usePageState(({ snapshots }) => findFreshEntity(snapshots, 'hermes', agentKey))
  const binding = nativeBinding(node)
  const seat = useStore(agentSeat$, ({ byBindingId }) => byBindingId[binding?.bindingId ?? '']?.state)
  if (!agentKey) return null

  // Missing parts are dropped before joining: status 'idle' without a model gives 'idle', and
  // neither gives ''. The empty text is falsy, so the live line moves on to the harness and seat,
  // then to a note that depends on whether a snapshot entity was found.
  const stats = [entity?.stats['status'], entity?.stats['model']].filter(Boolean).join(' · ')
  const inTerminal = binding?.harness && [binding.harness, seat].filter(Boolean).join(' · ')
  return (
    <IdentityRow
      mark={
        avatar ? (
          <Picture className={css.avatar} src={avatar} alt="" />
        ) : (
          binding?.harness && <HarnessMark agent={binding.harness} size={22} title={false} />
        )
      }
      name={identity?.displayName || nodeTitle(node)}
      live={stats || inTerminal || (entity ? 'no live data' : 'hermes · stale')}
      tooltip={identity?.matrixUserId || agentKey}
    />
  )
}

function HerdrGlance({ node }: { node: CanvasNode }) {
  const { title = nodeTitle(node) } = useNodeFacts(node)
  // Without an entry for this node both values are undefined, which reads as nothing known yet and
  // not as an error.
  const { meta, error } = useStore(herdr$, (state) => state.metaByNodeId[node.id]) ?? {}
  const connection = useStore(herdr$, (state) => state.connectionByNodeId[node.id]?.state)
  const binding = node.devev?.herdr
  if (!binding) return null
  const { agent, agentStatus, focused } = meta ?? {}
  // What the agent did last says nothing once nobody answers.
  const state = error ? ['no answer'] : [agent && agentStatus, connection ?? 'connected']
  // Empty parts leave no stray separators. Host 'local', agent 'a', status 'working' and no
  // connection record give 'local · a · working · connected'; with an error the same node reads
  // 'local · a · no answer'. A status without an agent is left out.
  const live = [binding.host, agent, ...state].filter(Boolean)
  return (
    <IdentityRow
      mark={<HarnessMark agent={agent} size={22} focused={focused} title={false} />}
      name={title}
      live={live.join(' · ')}
    >
      <KindKey
        label="Refresh herdr meta"
        tooltip="refresh pane meta"
        onClick={() => void refreshHerdrMeta(node.id, binding)}
      >
        <RefreshCw />
      </KindKey>
    </IdentityRow>
  )
}
