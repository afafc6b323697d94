/*
 * Checks how the output of the herdr command line becomes envelopes, failures and rows, with plain
 * strings and objects and no process. The tables pair an input with the exact result, messages
 * included, so a changed wording fails here too.
 */
import { expect, test } from 'vitest'
import { mapCliFailure, parseCliEnvelope, refusedEnvelope } from './envelopes.ts'
import { parseCreateIds, parsePaneList, parseSessionList } from './lists.ts'

// Covers a log line behind the JSON, two documents of which the last counts, and one document
// spread over lines. The quoted text is cut at 200 characters: 'no ' and 197 times x.
test.each([
  ['{"result":{"a":1}}\nlog line\n', { ok: true, result: { a: 1 } }],
  ['{"result":1}\n{"result":2}', { ok: true, result: 2 }],
  ['{\n  "result": null\n}', { ok: true, result: null }],
  ['[1]', { ok: true, result: [1] }],
  [' \n', { ok: false, code: 'empty', message: 'herdr returned empty output' }],
  [`no ${'x'.repeat(300)}`, { ok: false, code: 'parse', message: `herdr non-JSON: no ${'x'.repeat(197)}` }],
  ['null', { ok: false, code: 'parse', message: 'herdr envelope is not an object' }],
  ['{"error":{}}', { ok: false, code: 'error', message: 'herdr error' }],
])('the output %j is read', (output, envelope) => {
  expect(parseCliEnvelope(output)).toEqual(envelope)
})

// The order of the reasons matters for 'timeout: Connection refused', which fits two of them and
// must count as a timeout. An exit code without a meaning of its own keeps its text without a
// prefix.
test.each([
  ['spawn herdr ENOENT', 'missing', 'herdr not available on box: '],
  ['ssh operation exited with code 127', 'missing', 'herdr not available on box: '],
  ['adapter command timed out after 8000ms', 'timeout', 'herdr timeout on box: '],
  ['timeout: Connection refused', 'timeout', 'herdr timeout on box: '],
  ['ssh operation exited with code 255', 'unreachable', 'host box unreachable: '],
  ['No route to host', 'unreachable', 'host box unreachable: '],
  ['ssh operation exited with code 1', 'failed', ''],
  [undefined, 'failed', ''],
])('the failure %j is %s', (error, code, prefix) => {
  const message = prefix + (error ?? 'herdr command failed')
  expect(mapCliFailure({ ok: false, stdout: '', error }, 'box')).toEqual({ ok: false, code, message })
})

test('what herdr does not know is not a failure of herdr', () => {
  const refusal = (code: string) => refusedEnvelope({ ok: false, code, message: 'gone' }).code
  expect(['pane_not_found', 'unknown_tab', 'busy'].map(refusal)).toEqual(['not_found', 'not_found', 'failed'])
})

test('rows without an id are left out, and fields of the wrong kind', () => {
  // Null and an empty id lose the whole row. In the last one only the numeric status and the empty
  // agent session go, while the empty scroll object stays.
  const rows = [null, { pane_id: '' }, { paneId: 'a', agent_status: 7, scroll: {}, agent_session: {} }]
  expect(parsePaneList({ panes: rows })).toEqual([{ paneId: 'a', scroll: {} }])
  expect(parseSessionList({ result: { sessions: [{ name: 'x' }] } })).toEqual([])
})

test('the ids of what was made are found wherever herdr tells them', () => {
  const pane = { pane_id: 'p', tab_id: 't', workspace_id: 'w', terminal_id: 'x' }
  const ids = { workspaceId: 'w', tabId: 't', paneId: 'p', terminalId: 'x' }
  // The ids may lie flat, under `pane`, or under `root_pane` beside an empty tab and workspace.
  for (const result of [pane, { pane }, { root_pane: pane, tab: {}, workspace: {} }]) {
    expect(parseCreateIds(result)).toEqual(ids)
  }
})
