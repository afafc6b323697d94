/*
 * Turns an unknown value into the input for opening a session, reading known members one by one so
 * that extra ones are dropped.
 */
import { terminalLaunch } from '../../shared/canvas/decode-canvas.ts'
import type { DevevTerminalLaunch } from '../../shared/canvas/types.ts'
import { decode } from '../../shared/work/strict-decoder.ts'
import type { SessionOpenInput } from './session-host.ts'

/** What the page or another program wants opened. Members of the wrong kind count as absent; a bad launch throws. */
export function openInputOf(value: unknown): SessionOpenInput {
  // A value that is no object is read as an empty one, which leads to an empty bindingId instead
  // of an error here.
  const given = (typeof value === 'object' && value !== null ? value : {}) as Record<string, unknown>
  const textOf = (name: string) => (typeof given[name] === 'string' ? given[name] : undefined)
  const numberOf = (name: string) => (typeof given[name] === 'number' ? given[name] : undefined)
  return {
    bindingId: textOf('bindingId') ?? '',
    hostId: textOf('hostId'),
    cols: numberOf('cols'),
    rows: numberOf('rows'),
    canvasName: textOf('canvasName'),
    nodeId: textOf('nodeId'),
    label: textOf('label'),
    title: textOf('title'),
    launch: launchOf(given.launch),
  }
}

function launchOf(value: unknown): DevevTerminalLaunch | undefined {
  // JSON has no undefined, so null counts as absent too.
  if (value === undefined || value === null) return undefined
  const launch = decode(terminalLaunch, value)
  if (!launch.ok) throw new Error(`terminal launch ${launch.message}`)
  return launch.value
}
