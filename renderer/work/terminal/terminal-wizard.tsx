/*
 * Shows the form for a new terminal: the operator chooses a host, and the button or Enter creates
 * the node, opens its terminal and closes the form. The hosts arrive later than the first drawing,
 * so the form starts with this machine alone and corrects its choice when the list comes. While a
 * terminal is being created the form is busy and takes no second order.
 */
import { useEffect, useRef, useState } from 'react'
import type { KeyboardEvent } from 'react'
import { addNode } from '../../app/document/document.ts'
import { makeTerminalNode } from '../../app/document/factories.ts'
import type { Point } from '../../app/document/placement.ts'
import { resolveRegionCwd } from '../../../shared/canvas/region-defaults.ts'
import { state$ } from '../../app/state.ts'
import { openTerminal } from './terminals.ts'
import { Button } from '../../ui/button.tsx'
import dialog from '../../ui/dialog.module.css'
import { FieldLabel } from '../../ui/fields.tsx'
import { FocusSurface } from '../../ui/focus-surface.tsx'
import { OverlayHeader } from '../../ui/overlay-header.tsx'
import { Select } from '../../ui/select.tsx'
import {
  hostLabel,
  LOCAL_HOST_ID,
  sortHosts,
  terminalHosts,
  THIS_MACHINE,
  useHostList,
} from '../../cards/host-options.ts'

/**
 * Size used to find the middle of the new node: with its corner at 100, 50 the middle is at 230,
 * 105.
 */
const TERMINAL_SIZE = { width: 260, height: 110 }

interface TerminalWizardProps {
  /** The field position of the new node's top left corner. It may change while the wizard is open. */
  readonly anchor: Point
  /** Created, cancelled or dismissed. */
  readonly onClose: () => void
}

/** Asks where a new terminal runs, places its node and opens it. */
export function TerminalWizard({ anchor, onClose }: TerminalWizardProps) {
  const [hosts, setHosts] = useState([THIS_MACHINE])
  // Starts with the host from the settings; an empty one means the local host.
  const [hostId, setHostId] = useState(() => state$.getState().settings.station.hostId || LOCAL_HOST_ID)
  const [busy, setBusy] = useState(false)

  useHostList((list) => {
    const found = sortHosts(terminalHosts(list).map((host) => ({ id: host.id, label: hostLabel(host) })))
    // Keeps at least one option, on which the last choice below relies when it takes the first.
    const options = found.length > 0 ? found : [THIS_MACHINE]
    setHosts(options)
    const offers = (id: string) => options.some((option) => option.id === id)
    // A choice that is still offered stays. Otherwise the local host is taken if the list has it,
    // and the first option if not.
    if (!offers(hostId)) setHostId(offers(LOCAL_HOST_ID) ? LOCAL_HOST_ID : options[0]!.id)
  })

  // A ref, because create goes on after its wait with the values of an old render and could not
  // see a newer state.
  const isShown = useRef(true)
  useEffect(
    () => () => {
      isShown.current = false
    },
    [],
  )

  const create = async () => {
    // The disabled buttons do not cover this case: Enter calls create directly.
    if (busy) return
    setBusy(true)
    const host = hostId || LOCAL_HOST_ID
    const centre = { x: anchor.x + TERMINAL_SIZE.width / 2, y: anchor.y + TERMINAL_SIZE.height / 2 }
    // Asks with the middle of the node and not its corner, so a node that reaches over the edge of
    // a region gets the directory of the region that holds its middle.
    const cwd = resolveRegionCwd(state$.getState().doc, centre.x, centre.y, host)
    // Without a directory the key is left out altogether, and not set to an empty value.
    const launch = { kind: 'shell', ...(cwd && { cwd }) } as const
    const node = makeTerminalNode(anchor.x, anchor.y, launch, 'terminal', host)
    // The node is placed before its terminal is opened, and nothing here takes it away again if
    // the start fails.
    addNode(node, { edit: false })
    await openTerminal(node)
    // Dismissed meanwhile, it must not close the wizard of the next terminal.
    if (isShown.current) onClose()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // The buttons and the open list know themselves what Enter means; other keys open the list.
    const hasOwnUse = event.target instanceof Element && event.target.closest('footer, [role=listbox]')
    // This runs in the capture phase, before the closed host list gets the key, so Enter there
    // creates the terminal and does not open the list.
    if (event.key !== 'Enter' || hasOwnUse) return
    event.preventDefault()
    event.stopPropagation()
    void create()
  }

  return (
    <FocusSurface label="New terminal" measure="form" height="fit" layer="detail" onClose={onClose}>
      <OverlayHeader eyebrow="terminal · create" title="New terminal" />
      <div className={dialog.dialog} onKeyDownCapture={onKeyDown}>
        <FieldLabel>
          Host
          <Select
            aria-label="Host"
            value={hostId}
            options={hosts.map(({ id, label }) => ({ value: id, label }))}
            onChange={setHostId}
          />
        </FieldLabel>
        <footer>
          <Button disabled={busy} onClick={onClose}>
            cancel
          </Button>
          <Button variant="primary" disabled={busy} autoFocus onClick={() => void create()}>
            {busy ? 'Creating…' : 'Create terminal'}
          </Button>
        </footer>
      </div>
    </FocusSurface>
  )
}
