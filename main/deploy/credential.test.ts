/*
 * Follows a password from minting to its single use. A look does not use it up, an attempt to take
 * it does, and unfit passwords or bindings are refused at minting.
 */
import { expect, it } from 'vitest'
import {
  destroyLinuxAdministratorCredential,
  linuxAdministratorCredentialMatches,
  mintLinuxAdministratorCredential,
  takeLinuxAdministratorPasswordLine,
} from './credential.ts'

const binding = {
  hostId: 'studio',
  endpoint: 'me@box',
  version: '1.2.9',
  manifestSha256: 'a'.repeat(64),
  debSha256: 'b'.repeat(64),
  inventorySha256: 'c'.repeat(64),
}
/**
 * Valid in itself and different in one digest, so a refusal comes from the comparison and not from
 * the form.
 */
const other = { ...binding, debSha256: 'd'.repeat(64) }

it('gives a password once, and for what it was typed for', () => {
  const credential = mintLinuxAdministratorCredential('päss', binding)
  expect(JSON.stringify(credential)).toBe('{}')
  expect(linuxAdministratorCredentialMatches(credential, other)).toBe(false)
  expect(linuxAdministratorCredentialMatches(credential, binding)).toBe(true)
  const line = takeLinuxAdministratorPasswordLine(credential, binding)
  // The `ä` takes two bytes, so the line has six; a buffer sized by characters would lose the line
  // feed.
  expect(line.toString()).toBe('päss\n')
  expect(linuxAdministratorCredentialMatches(credential, binding)).toBe(false)
  expect(() => takeLinuxAdministratorPasswordLine(credential, binding)).toThrow(
    'Linux administrator credential is unavailable',
  )
  // The line left the store when it was taken, so destroying the credential no longer overwrites
  // it.
  destroyLinuxAdministratorCredential(credential)
  expect(line.toString()).toBe('päss\n')
})

it('is worth nothing after an attempt to use it elsewhere', () => {
  const credential = mintLinuxAdministratorCredential('secret', binding)
  expect(() => takeLinuxAdministratorPasswordLine(credential, other)).toThrow(
    'Linux administrator authorization binding changed',
  )
  expect(linuxAdministratorCredentialMatches(credential, binding)).toBe(false)
})

// The limit is 256 bytes: 257 letters are one too many, and 129 times `ä` makes 258 bytes.
it.each(['', 'a\nb', 'a\rb', 'a\0b', 'a'.repeat(257), 'ä'.repeat(129)])(
  'refuses the password %j',
  (password) => {
    expect(() => mintLinuxAdministratorCredential(password, binding)).toThrow(
      'Linux administrator credential is invalid',
    )
  },
)

// In turn: a digest in capitals, a version with a leading zero, an endpoint that a program could
// read as an option, and no host.
it.each([
  { manifestSha256: 'A'.repeat(64) },
  { version: '01.2.3' },
  { endpoint: '-oProxyCommand=x' },
  { hostId: '' },
])('refuses to bind a password to %j', (wrong) => {
  expect(() => mintLinuxAdministratorCredential('secret', { ...binding, ...wrong })).toThrow(
    'Linux administrator authorization binding is invalid',
  )
})
