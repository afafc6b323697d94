/*
 * Turns ops into short colon-separated tags for the record of a take. opTag puts the kind first
 * and then a count, an id or a state, and leaves the inner part of a herdr op to commandTag.
 */
import type { DemoCommand } from '../../shared/ipc/records/demo.ts'
import type { DemoOp } from './scenario.ts'

/** What the record of a take says of an op. */
export function opTag(op: DemoOp): string {
  switch (op.kind) {
    case 'add-nodes':
      return `${op.kind}:${op.nodes.length}`
    case 'add-edges':
      return `${op.kind}:${op.edges.length}`
    case 'remove-nodes':
      return `${op.kind}:${op.ids.length}`
    case 'flag':
      // Two nodes flagged as blockers give "flag:blocker:on:2".
      return `${op.kind}:${op.flag}:${op.on ? 'on' : 'off'}:${op.nodeIds.length}`
    case 'select':
      return `${op.kind}:${op.nodeIds.length}`
    case 'herdr':
      return `${op.kind}:${commandTag(op.command)}`
    case 'camera-fit':
      // A missing list means the whole canvas and reads "all"; an empty list would read 0.
      return `${op.kind}:${op.nodeIds?.length ?? 'all'}`
    case 'camera-center':
      return `${op.kind}:${op.x},${op.y}`
    case 'sfx':
      return `${op.kind}:${op.id}`
    case 'hud':
      return `${op.kind}:${op.show ? 'on' : 'off'}`
    case 'tween-nodes':
      return `${op.kind}:${op.moves.length}`
    case 'open-terminal':
    case 'page-open':
      return `${op.kind}:${op.nodeId}`
    case 'alert-cycle':
    case 'close-terminal':
      return op.kind
  }
}

/**
 * Pane ids may hold a colon themselves: "set-status:w1:p03:done" has four pieces but three values,
 * so a tag cannot be taken apart by splitting at colons.
 */
export function commandTag(command: DemoCommand): string {
  switch (command.kind) {
    case 'ensure-pane':
      return `${command.kind}:${command.pane.host}:${command.pane.paneId}`
    case 'set-status':
      return `${command.kind}:${command.paneId}:${command.status}`
    case 'reset-host':
      return `${command.kind}:${command.host}`
  }
}
