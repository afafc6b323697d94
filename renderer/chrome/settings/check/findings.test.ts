/*
 * Pins down how findingOf turns a raw doctor row into the name, reason and advice that the
 * operator reads. A table feeds it rows of status "warning", each picked for one rule or for the
 * order between two, and a last test covers a station whose trouble field is empty.
 */
import { expect, test } from 'vitest'
import type { DoctorResult } from '../../../../shared/ipc/records/application.ts'
import { findingOf } from './findings.ts'

/**
 * Leaves `metadata` out altogether when no trouble is given, so that an absent trouble and an
 * empty one stay two different inputs. For a station findingOf tells them apart.
 */
const row = (id: string, detail: string, trouble?: string): DoctorResult => ({
  id,
  label: 'Some Service',
  status: 'warning',
  detail,
  ...(trouble !== undefined && { metadata: { trouble } }),
})

test.each([
  [row('codex', 'spawn codex ENOENT'), 'Codex', 'Codex is not installed.'],
  [row('kernel', 'gave no answer within 25 seconds'), 'Factory', 'It gave no answer in time.'],
  [
    row('canvases', 'another program has locked the database; nothing is saved until it lets go'),
    'Canvases',
    'Another program has locked the database. Nothing is saved until it lets go.',
  ],
  [
    row('remote-hosts', 'local: missing hermes on PATH', ''),
    'Machines and tools',
    'Hermes is not installed here.',
  ],
  [
    row('remote-hosts', 'local: herdr: it ended with 2 · local: hermes 0.9', ''),
    'Machines and tools',
    'herdr does not start.',
  ],
  [
    row('remote-hosts', 'local: missing hermes on PATH', 'box: no route'),
    'Machines and tools',
    'box: no route',
  ],
  [
    row('station', 'role · Station session disconnected', 'Station session disconnected'),
    'Work with other machines',
    'The Ruvoded Center is not connected.',
  ],
  [
    row('backups', 'the disk is too full; make 12 MB of room · none yet'),
    'Backups',
    'The disk has no room for a backup.',
  ],
  [
    row(
      'browser-readiness',
      'agents cannot use web pages: the review that came with this version is not in force',
    ),
    'Web pages for agents',
    'Agents cannot use web pages: the review that came with this version is not in force.',
  ],
  [row('new', 'out of tea'), 'Some Service', 'out of tea'],
])('%o', (given, name, reason) => {
  // The advice is not pinned word for word, it only has to end with a full stop.
  expect(findingOf(given)).toMatchObject({
    name,
    status: 'warning',
    reason,
    advice: expect.stringMatching(/\.$/),
  })
})

// The row goes in as "warning" and comes out as "ok": the empty trouble outweighs the status, and
// also a detail that would match /session disconnected/.
test('a station whose report names no trouble works', () => {
  expect(findingOf(row('station', 'Station session disconnected', ''))).toMatchObject({
    status: 'ok',
    reason: '',
  })
})
