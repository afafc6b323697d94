/*
 * Edits the host and browser profile that a page is bound to. Both controls write through
 * setPageBinding, and each sends the other's current value along, so changing one does not lose
 * the other.
 */
import { resolveNodeHostId } from '../../../shared/canvas/station-hosts.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { setPageBinding } from '../../app/document/setters.ts'
import { DraftField } from './draft-field.tsx'
import css from './form.module.css'
import { HostSelect } from './host-select.tsx'
import { Section } from './section.tsx'

/** On which machine a page opens, and with which browser profile. */
export function PageBindingControl({ node }: { node: CanvasNode }) {
  const host = resolveNodeHostId(node)
  // The fallback is also what gets written: picking a host on a page without a profile stores
  // 'personal' with it. The host list offers machines with the 'browser' capability, but
  // HostSelect keeps the current host in it even if that one lacks it.
  const profile = node.devev?.browser?.profile ?? 'personal'
  return (
    <Section label="browser binding">
      <HostSelect
        caption="host"
        aria-label="Page browser host"
        host={host}
        offers={({ capabilities }) => capabilities.includes('browser')}
        onPick={(picked) => setPageBinding(node.id, { profile, host: picked })}
      />
      <DraftField
        required
        caption="profile"
        aria-label="Page browser profile"
        stored={profile}
        onCommit={(text) => setPageBinding(node.id, { profile: text, host })}
      />
      <p className={css.note}>The page opens only on this exact registered browser host.</p>
    </Section>
  )
}
