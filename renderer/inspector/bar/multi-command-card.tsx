/*
 * Offers what can be done with several selected nodes at once: flag them or delete them. The ids
 * come straight from the page state, and each key hands the whole list to one document function.
 */
import { Trash2 } from 'lucide-react'
import { deleteNodes } from '../../app/document/delete-nodes.ts'
import { setFlagForNodes } from '../../app/document/setters.ts'
import { usePageState } from '../../app/state.ts'
import { KeyRow } from '../key-row.tsx'
import { KindKey } from '../kind-key.tsx'
import { BarPanel } from './bar-panel.tsx'
import css from './command-card.module.css'
import { FLAG_META } from './flags.tsx'

export function MultiCommandCard() {
  const ids = usePageState((state) => state.selectedNodeIds)
  return (
    <BarPanel label="command · multi" meta={`${ids.length} selected`}>
      <strong className={css.title}>selection</strong>
      <KeyRow aria-label="Multi-select actions" className={css.keys}>
        {FLAG_META.map(({ flag, tone, Icon }) => (
          <KindKey key={flag} label={`Flag ${flag}`} tone={tone} onClick={() => setFlagForNodes(ids, flag)}>
            <Icon />
          </KindKey>
        ))}
        <KindKey danger label="Delete selection" onClick={() => deleteNodes(ids)}>
          <Trash2 />
        </KindKey>
      </KeyRow>
    </BarPanel>
  )
}
