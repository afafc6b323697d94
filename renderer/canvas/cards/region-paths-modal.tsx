/*
 * Edits the folder that a region gives to new agents and terminals, one row per host. The modal
 * finds the region in the page state and mounts the form under a key made from the stored paths.
 * The form works on its own copy as rows, and the document changes only on saving. Submitting
 * checks the folders first, then writes and closes; a problem keeps the form open with a message.
 */
import { Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { KeyboardEvent } from 'react'
import type { GroupNode } from '../../../shared/canvas/types.ts'
import { setRegionPaths } from '../../app/document/setters.ts'
import { usePageState } from '../../app/state.ts'
import { useTypedEdit } from '../../app/use-typed-edit.ts'
import { Button, IconButton } from '../../ui/button.tsx'
import { FieldLabel, Input } from '../../ui/fields.tsx'
import { FocusSurface } from '../../ui/focus-surface.tsx'
import { OverlayHeader } from '../../ui/overlay-header.tsx'
import { Select } from '../../ui/select.tsx'
import { THIS_MACHINE, useHostList } from '../../cards/host-options.ts'
import {
  addRow,
  folderProblem,
  hostOptions,
  optionsForRow,
  pathsFingerprint,
  pathsFromRows,
  rowsFromPaths,
} from './region-paths.ts'
import type { PathRow } from './region-paths.ts'
import css from './region-paths-modal.module.css'

/**
 * An id and not the node, so that the panel follows the region as the document changes.
 */
interface RegionPathsModalProps {
  nodeId: string
  onClose: () => void
}

/** Where agents and terminals that are made in a region start to work, on each machine. */
export function RegionPathsModal({ nodeId, onClose }: RegionPathsModalProps) {
  const node = usePageState(({ doc }) => doc.nodes.find(({ id }) => id === nodeId))
  // Covers a region that is deleted while the panel is open as well: nothing is drawn then.
  if (node?.type !== 'group') return null
  return (
    <FocusSurface label="Region folder paths" measure="form" height="fit" layer="detail" onClose={onClose}>
      <OverlayHeader
        eyebrow="region · paths"
        title="Folder paths"
        status={`${node.label?.trim() || 'unnamed region'} · per-host cwd for agents & terminals`}
        actions={
          <IconButton aria-label="Close folder paths" data-tooltip="Close" onClick={onClose}>
            ×
          </IconButton>
        }
      />
      {/* Paths that change elsewhere start the form anew. */}
      <PathsForm key={pathsFingerprint(storedPaths(node))} node={node} onClose={onClose} />
    </FocusSurface>
  )
}

const storedPaths = (node: GroupNode) => node.devev?.region?.defaults?.paths

function PathsForm({ node, onClose }: { node: GroupNode; onClose: () => void }) {
  const stored = storedPaths(node)
  // Built once per mount. Each call of rowsFromPaths gives out new row keys, so doing it on every
  // render would remount the fields and lose what was typed.
  const [rows, setRows] = useState(() => rowsFromPaths(stored))
  // Lets the selects offer this machine and the hosts with stored paths until the host list
  // arrives.
  const [options, setOptions] = useState(() => hostOptions([THIS_MACHINE_RECORD], stored))
  useHostList((hosts) => setOptions(hostOptions(hosts, stored)))

  // Finds the row by identity, so `row` has to be an object out of the current `rows`. The copy
  // keeps its key, and thereby React keeps the field and its focus.
  const update = (row: PathRow, patch: Partial<PathRow>) =>
    setRows(rows.map((other) => (other === row ? { ...row, ...patch } : other)))
  const [problem, setProblem] = useState('')
  // Writes without looking at the folders, and rows that lack a host or a path are dropped on the
  // way. Submit puts the folder check before it.
  const save = () => setRegionPaths(node.id, pathsFromRows(rows))
  useTypedEdit(save)
  const submit = async () => {
    // The rows are checked at the same time, but Promise.all keeps their order, so the message
    // shown is that of the topmost bad row. For results of undefined, "A", "B" it is "A".
    const problems = await Promise.all(rows.map(folderProblem))
    const first = problems.find(Boolean)
    // Also clears the message of an earlier try once the rows pass.
    setProblem(first ?? '')
    if (first) return
    save()
    onClose()
  }

  return (
    <form
      className={css.form}
      onKeyDown={keepFromField}
      onSubmit={(event) => {
        // The browser would otherwise send the form itself and load the page anew.
        event.preventDefault()
        void submit()
      }}
    >
      <small>
        Agents and terminals inside this region start in the folder of their machine. A change counts from
        their next start on.
      </small>
      {rows.length === 0 ? (
        <p role="status" className={css.empty}>
          No host paths yet. Add one so agents and terminals spawn in the right folder on each machine.
        </p>
      ) : (
        <ul className={css.rows} aria-label="Host folder paths">
          {rows.map((row, index) => {
            // Counts from 1 for the spoken labels, which fall back on it while a row has no host
            // or needs telling apart.
            const number = index + 1
            return (
              <li key={row.key} className={css.row}>
                <FieldLabel>
                  Host
                  <Select
                    aria-label={`Host for path ${number}`}
                    value={row.host.trim()}
                    options={optionsForRow(row, rows, options).map(({ id, label }) => ({ value: id, label }))}
                    onChange={(host) => update(row, { host })}
                  />
                </FieldLabel>
                <FieldLabel>
                  Default path
                  <Input
                    aria-label={`Default path for ${row.host || `path ${number}`}`}
                    placeholder="/path/to/project"
                    spellCheck={false}
                    autoComplete="off"
                    autoFocus={index === 0}
                    value={row.path}
                    onChange={(event) => update(row, { path: event.target.value })}
                  />
                </FieldLabel>
                <IconButton
                  tone="danger"
                  aria-label={`Remove path for ${row.host || `row ${number}`}`}
                  data-tooltip="Remove path"
                  onClick={() => setRows(rows.filter((other) => other !== row))}
                >
                  <Trash2 />
                </IconButton>
              </li>
            )
          })}
        </ul>
      )}
      {problem && (
        <p role="alert" className={css.problem}>
          {problem}
        </p>
      )}
      <footer>
        <Button autoFocus={rows.length === 0} onClick={() => setRows(addRow(rows, options))}>
          <Plus className={css.plus} /> add host
        </Button>
        <Button onClick={onClose}>cancel</Button>
        <Button variant="primary" type="submit">
          save
        </Button>
      </footer>
    </form>
  )
}

/**
 * For React the form is part of its region's card, and so is the menu of a select: its arrow keys would move
 * the region. Escape and Tab are the panel's.
 */
function keepFromField(event: KeyboardEvent): void {
  // An arrow key pressed in a path field ends at the form; Escape goes on up to the surface around
  // it.
  if (event.key !== 'Escape' && event.key !== 'Tab') event.stopPropagation()
}

/**
 * This machine in the shape of a host record, as hostOptions takes it. It may stand below the form
 * because it is read only when the form renders, after the module has run.
 */
const THIS_MACHINE_RECORD = { ...THIS_MACHINE, kind: 'local', capabilities: [] } as const
