/*
 * Draws the card of an agent or other entity from its node, the live snapshots and what is known
 * of the agent's identity. An agent with a terminal harness gets the harness mark and badges,
 * while one known just by its entity name gets an avatar and a dot for the freshness of its
 * snapshot. Both end in one foot line, which tells the most pressing of several things about the
 * node.
 */
import { findFreshEntity } from '../../../shared/canvas/snapshots.ts'
import { resolveNodeHostId, runsElsewhere } from '../../../shared/canvas/station-hosts.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { workRoleOf } from '../../../shared/canvas/work-roles.ts'
import { isHarnessId, templateFor } from '../../../shared/harness/templates.ts'
import type { SnapshotState } from '../../../shared/ipc/records/factory.ts'
import { nodePart } from '../../app/subsystem-parts.ts'
import { usePageState } from '../../app/state.ts'
import { Chip } from '../../ui/captions.tsx'
import { HarnessMark } from '../../ui/marks/harness-mark.tsx'
import { accentColor } from '../../ui/palette.ts'
import { Picture } from '../../ui/picture.tsx'
import { getAgentAvatar, getAgentIdentity, useAgentAnswer } from '../../cards/agent-identity.ts'
import { oneLine } from '../../../shared/one-line.ts'
import { CardBody, CardLine, CardName, nodeName } from '../../cards/card-body.tsx'
import { MachineTag } from '../../cards/machine-tag.tsx'
import { StatusLine } from '../../cards/held-up.tsx'
import css from './entity-card.module.css'

/**
 * Cuts the list from the end: a harness with five labels shows its first three.
 */
const MAX_BADGES = 3

/** An agent: a managed seat with its terminal, or one that the operator chats with. */
export function EntityCard({ node, kind }: { node: CanvasNode; kind: string }) {
  const name = nodeName(node)
  const role = workRoleOf(node)
  // Empty for other kinds and for an agent without an entity name. A seat with a harness can have
  // a key too, and then takes its display name and live line by it.
  const agentKey = (kind === 'agent' && node.devev?.entity?.name) || ''
  const harness = kind === 'agent' ? node.devev?.terminal?.harness : undefined
  // The harness decides: an agent that has both an entity name and a harness gets no avatar and no
  // chat marks.
  const isChatAgent = agentKey !== '' && !harness
  const live = usePageState(({ snapshots }) => liveLine(snapshots, agentKey))
  const displayName = useAgentAnswer(agentKey, getAgentIdentity)?.displayName || name
  // A harness without a template still shows its name in the caption, just no badges.
  const badges = isHarnessId(harness) ? templateFor(harness).capabilityBadges.labels.slice(0, MAX_BADGES) : []
  const elsewhere = usePageState(({ settings }) => runsElsewhere(resolveNodeHostId(node), settings.station))
  // The first that applies wins: running elsewhere, then the harness hint, then the live line. So
  // a seat with a harness that has the live line "idle" shows the hint, and "idle" stands in the
  // tooltip.
  const foot = elsewhere ?? (harness ? 'double-click to open terminal' : live || 'no live data')
  return (
    <CardBody
      caption={
        <>
          {harness ? `agent · ${harness}` : kind}
          {role && <span className={css.role}> · {role}</span>}
        </>
      }
      captionTip={role && `work role: ${role}`}
      aside={
        <>
          {kind === 'agent' && <MachineTag node={node} />}
          {isChatAgent && <ChatMarks node={node} agentKey={agentKey} />}
        </>
      }
    >
      <div className={css.who}>
        {harness && <HarnessMark agent={harness} size={20} title={false} />}
        {isChatAgent && <Avatar agentKey={agentKey} />}
        <CardName tip={name} color={node.color && accentColor(node.color)}>
          {oneLine(displayName)}
        </CardName>
      </div>
      <StatusLine nodeId={node.id}>
        {badges.length > 0 && !elsewhere && (
          <div className={css.badges}>
            {badges.map((label) => (
              <Chip key={label} tone="steel" title={label}>
                {label}
              </Chip>
            ))}
          </div>
        )}
        <CardLine dim lines={2} tip={live || undefined}>
          {foot}
        </CardLine>
      </StatusLine>
    </CardBody>
  )
}

/** Also from a snapshot that is out of date. */
function liveLine({ bundles }: SnapshotState, key: string): string {
  if (!key) return ''
  const hermes = bundles.find(({ source }) => source === 'hermes')
  const stats = hermes?.entities.find((entity) => entity.key === key)?.stats
  // Stats can be missing or of another type, so just texts that are not empty are joined: status
  // "idle" with a model of 3 gives "idle", and neither gives an empty text.
  const parts = [stats?.['status'], stats?.['model']]
  return parts.filter((part) => typeof part === 'string' && part !== '').join(' · ')
}

function ChatMarks({ node, agentKey }: { node: CanvasNode; agentKey: string }) {
  const { Mark } = nodePart('agent')
  // The live line also reads old snapshots, so this dot is what tells the two apart: the card can
  // show a status and be marked stale.
  const fresh = usePageState(({ snapshots }) => findFreshEntity(snapshots, 'hermes', agentKey) !== undefined)
  return (
    <span className={css.marks}>
      {Mark && <Mark node={node} />}
      <i
        className={css.fresh}
        data-fresh={fresh || undefined}
        data-tooltip={`hermes · ${fresh ? 'fresh' : 'stale'}`}
      />
    </span>
  )
}

function Avatar({ agentKey }: { agentKey: string }) {
  const image = useAgentAnswer(agentKey, getAgentAvatar)
  // Stands in while there is no image, and goes to Picture as its `instead`, so both cases carry
  // the same class.
  const empty = <i className={css.avatar} />
  return image ? <Picture className={css.avatar} src={image} alt="" instead={empty} /> : empty
}
