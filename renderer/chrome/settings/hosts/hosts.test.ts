/*
 * Checks the plain functions behind the hosts settings by passing records in and comparing what
 * comes back. A draft goes through hostFrom, which answers with either a host record or a refusal
 * text, so its cases compare against both shapes. The remaining cases cover the wording of a
 * deployment's answer, the limits of a password and the sorting of a served catalog.
 */
import { expect, test } from 'vitest'
import type { HerdrServeEntry } from '../../../../shared/ipc/records/herdr.ts'
import type { HostDeployResult, RemoteHost } from '../../../../shared/ipc/records/hosts.ts'
import { isValidLinuxAdministratorPassword, presentDeployResult } from './deploy-answer.ts'
import { draftOf, emptyHostDraft, hostFrom } from './host-draft.ts'
import { openableEntries } from './served-entries.ts'

/**
 * Carries more than a newly typed machine has, such as a key policy and a colour, so a field lost
 * between draft and record would show. It is also the existing machine that duplicates are checked
 * against.
 */
const studio: RemoteHost = {
  id: 'studio',
  label: 'Studio',
  kind: 'remote',
  sshEndpoint: 'ada@studio',
  sshIdentityFile: '~/.ssh/box',
  sshHostKeyPolicy: 'accept-new',
  appearance: { color: 'cyan' },
  capabilities: ['terminal', 'hermes'],
  hermesId: 'studio-2',
}

test('an edit keeps what the editor does not show', () => {
  // The third argument of hostFrom is the machine being edited, so finding its own id in the list
  // is no duplicate. The label is trimmed: ' Loft ' becomes 'Loft'.
  const draft = { ...draftOf(studio), label: ' Loft ' }
  expect(hostFrom(draft, [studio], studio)).toEqual({ ...studio, label: 'Loft' })
})

test('a new machine is called by its id and takes only what was typed', () => {
  // The blank hermesId must not reach the record. The draft never mentions hermes, yet the result
  // has it, so an empty draft starts with that capability on.
  const draft = { ...emptyHostDraft(), id: ' attic ', endpoint: ' attic ', terminal: false, hermesId: '  ' }
  expect(hostFrom(draft, [studio], undefined)).toEqual({
    id: 'attic',
    label: 'attic',
    kind: 'remote',
    sshEndpoint: 'attic',
    capabilities: ['hermes'],
  })
})

// Each row spoils one valid draft in one respect, so the reason that comes back can only stem from
// that row. An endpoint of a single space counts as missing.
test.each([
  ['Host id and SSH endpoint are required.', { endpoint: ' ' }],
  ['Enable at least one host capability.', { terminal: false, hermes: false }],
  ['Id "local" is reserved.', { id: 'local' }],
  ['duplicate host id: studio', { id: 'studio' }],
])('%s', (reason, fields) => {
  const draft = { ...emptyHostDraft(), id: 'attic', endpoint: 'attic', ...fields }
  expect(hostFrom(draft, [studio], undefined)).toBe(reason)
})

test('a deployment that stopped says what to do next', () => {
  // A count of 1 asks for the singular "session". The line shows detail, recovery and then stages,
  // while the notice holds only the detail behind the machine's id.
  const answer: HostDeployResult = {
    ok: false,
    detail: 'terminals are open',
    stages: ['copied'],
    recoveryAction: { kind: 'close-active-orlend-terminals', activeTerminalSessions: 1 },
  }
  expect(presentDeployResult('studio', answer)).toEqual({
    line: 'terminals are open\nRecovery: Close 1 active Orlend terminal session, then retry deployment.\n· copied',
    notice: { kind: 'error', message: 'studio: terminals are open' },
  })
})

test('after a password was sent, nothing of the answer is repeated', () => {
  // The third argument says that a password was sent. Turning the whole presentation into text
  // covers the line and the notice with one search.
  const shown = JSON.stringify(presentDeployResult('studio', { ok: false, detail: 'hunter2 is wrong' }, true))
  expect(shown).toContain('not accepted')
  expect(shown).not.toContain('hunter2')
})

test('a password has no line breaks and an end', () => {
  // Lengths 1 and 256 are the accepted edges, 0 and 257 the first refused ones. Line feed,
  // carriage return and NUL are refused wherever the length would do.
  const passwords = ['x', 'x'.repeat(256), '', 'x'.repeat(257), 'a\nb', 'a\rb', 'a\0b']
  expect(passwords.map(isValidLinuxAdministratorPassword)).toEqual([
    true,
    true,
    false,
    false,
    false,
    false,
    false,
  ])
})

test('what a machine serves can be opened where it has an address', () => {
  const entry = (id: string, fields: Partial<HerdrServeEntry>): HerdrServeEntry => ({
    id,
    label: id,
    kind: 'web',
    https: true,
    publicUrl: 'https://studio.test',
    ...fields,
  })
  // The same record stands in both lists, as a service and as an entry. Its kind keeps it out of
  // roots and forwards, so it is shown once, and it stays although it has no address.
  const service = entry('docs', { kind: 'svc', publicUrl: undefined })
  const { services, roots, forwards } = openableEntries({
    services: [service],
    entries: [
      service,
      entry('root', { path: '/' }),
      entry('bare', {}),
      entry('deep', { path: '/deep' }),
      entry('dark', { publicUrl: undefined }),
      entry('ssh', { kind: 'tcp-forward' }),
      entry('closed', { kind: 'tcp-forward', publicUrl: undefined }),
    ],
  })
  const ids = [services, roots, forwards].map((list) => list.map(({ id }) => id))
  // 'bare' is a root because a missing path counts as '/'. 'deep' falls out by its path, 'dark'
  // and 'closed' by their missing address.
  expect(ids).toEqual([['docs'], ['root', 'bare'], ['ssh']])
})
