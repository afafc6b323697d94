/*
 * Lets a node's work role be typed or picked. The roles already in the document are offered twice,
 * as suggestions of the field and as buttons, and both ways end in the same setter. Which button
 * is pressed follows from the role on the node, not from the text being typed.
 */
import { useId, useMemo } from 'react'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { workRoleOf, workRolesInDoc } from '../../../shared/canvas/work-roles.ts'
import { MAX_WORK_ROLE_LENGTH, setNodeWorkRole } from '../../app/document/setters.ts'
import { usePageState } from '../../app/state.ts'
import { DraftField } from './draft-field.tsx'
import css from './form.module.css'
import { ToggleButton } from './toggle-button.tsx'

/** Tasks with a role go only to agents of the same role. */
export function WorkRoleField({ node }: { node: CanvasNode }) {
  const doc = usePageState((state) => state.doc)
  const known = useMemo(() => workRolesInDoc(doc), [doc])
  // Pressing the button of this role stores undefined, which clears it; another button replaces
  // it.
  const role = workRoleOf(node)
  // Ties the input to its datalist, and stays unique if several of these fields are drawn.
  const listId = useId()
  return (
    <div className={css.group}>
      <DraftField
        caption="work role · routes task claims"
        aria-label="Work role for claim routing"
        placeholder="type a role or pick below"
        maxLength={MAX_WORK_ROLE_LENGTH}
        list={listId}
        stored={role ?? ''}
        onCommit={(text) => setNodeWorkRole(node.id, text)}
      />
      <datalist id={listId}>
        {known.map((one) => (
          <option key={one} value={one} />
        ))}
      </datalist>
      {known.length > 0 && (
        <div className={css.chips}>
          {known.map((one) => (
            <ToggleButton
              key={one}
              tone="amber"
              pressed={one === role}
              data-tooltip={one === role ? 'click to clear this role' : `assign role "${one}"`}
              onClick={() => setNodeWorkRole(node.id, one === role ? undefined : one)}
            >
              {one}
            </ToggleButton>
          ))}
        </div>
      )}
    </div>
  )
}
