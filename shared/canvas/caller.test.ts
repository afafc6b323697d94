/*
 * Looks up connecting processes on three small canvases and compares the node found, or the
 * failure code and message, with one line of text. The canvases share the name "k", repeat "twin"
 * within one canvas and hold nodes that are no actors, so that bound and unbound searches give
 * different answers.
 */
import { expect, it } from 'vitest'
import { resolveCallerAcrossCanvases } from './caller.ts'
import type { ProcessPrincipal } from './caller.ts'
import { agent, canvas, note, region } from './fixtures.ts'

/**
 * Each node gets a binding of its own, so "bind-seat-b" finds a single node although the name "k"
 * exists twice.
 */
const named = (id: string, name: string) =>
  agent(id, { entity: { kind: 'agent', name }, terminal: { bindingId: `bind-${id}` } })
const documents = [
  { canvasName: 'a', doc: canvas([named('seat-a', 'k'), named('twin-1', 'twin'), named('twin-2', 'twin')]) },
  { canvasName: 'b', doc: canvas([named('seat-b', 'k'), named('lone', 'lone')]) },
  {
    canvasName: 'c',
    doc: canvas([
      region('group', { devev: { entity: { kind: 'agent', name: 'no actor' } } }),
      note('shell', { entity: { kind: 'terminal' }, terminal: { bindingId: 'shell' } }),
    ]),
  },
]

// The same name can fail in two ways. "twin" is ambiguous when the process is bound to canvas "a",
// but not found without a canvas, because the wide search drops canvases that give no single
// match. "k" matches once on "a" and once on "b", which makes the wide search ambiguous.
it.each<[ProcessPrincipal, string]>([
  [{ canvasName: 'a', nodeId: 'seat-a', agentKey: 'k' }, 'a/seat-a'],
  [{ agentKey: 'lone' }, 'b/lone'],
  [{ bindingId: 'bind-seat-b' }, 'b/seat-b'],
  [{ canvasName: 'gone', nodeId: 'seat-a' }, 'not_found: bound canvas is missing from live authority'],
  [{ canvasName: 'b', nodeId: 'seat-a', agentKey: 'k' }, 'not_found: no agent node for k on canvas "b"'],
  [{ canvasName: 'a' }, 'not_found: no agent node for unknown on canvas "a"'],
  [
    { canvasName: 'a', agentKey: 'twin' },
    'ambiguous: multiple canvas nodes match the connecting process on canvas "a"',
  ],
  [{ agentKey: 'twin' }, 'not_found: no agent node for twin on any live canvas'],
  [
    { agentKey: 'k' },
    'ambiguous: connecting process matches multiple canvas nodes — keep one actor card per process',
  ],
  [{ agentKey: 'no actor' }, 'not_found: no agent node for no actor on any live canvas'],
  [{ bindingId: 'shell' }, 'not_found: no agent node for shell on any live canvas'],
])('%j is %s', (principal, answer) => {
  const found = resolveCallerAcrossCanvases(documents, principal)
  expect(
    found.ok ? `${found.caller.canvasName}/${found.caller.nodeId}` : `${found.code}: ${found.message}`,
  ).toBe(answer)
})
