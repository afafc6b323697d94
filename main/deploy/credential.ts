/*
 * Holds an administrator's password in memory and hands it out once, for the very target it was
 * typed for. Minting stores the password under an empty object, which is all the caller gets.
 * Matching only looks, whereas taking removes the entry before it compares. A line that was taken
 * belongs to the taker; one that was not is overwritten by `destroyLinuxAdministratorCredential`.
 */
import { timingSafeEqual } from 'node:crypto'
import { isValidStationHostId } from '../../shared/canvas/station-hosts.ts'
import { SHA256_PATTERN } from '../../shared/work/strict-decoder.ts'
import { isVersion } from './version.ts'

/** The one machine and the one signed release that a password was typed for. */
export interface LinuxAdministratorCredentialBinding {
  readonly hostId: string
  readonly endpoint: string
  readonly version: string
  readonly manifestSha256: string
  readonly debSha256: string
  readonly inventorySha256: string
}

/**
 * Known to the type checker alone; it keeps ordinary objects from passing as credentials.
 */
declare const credentialBrand: unique symbol

/** Stands for a password that can be taken once. Nothing can be read from it. */
export interface LinuxAdministratorCredential {
  readonly [credentialBrand]: true
}

interface Secret {
  readonly binding: LinuxAdministratorCredentialBinding
  /** With the line feed at its end. */
  readonly passwordLine: Buffer
}

const MAX_PASSWORD_BYTES = 256
/**
 * The map does not keep a handle alive: when nobody holds the handle any more, its entry can go
 * too.
 */
const credentials = new WeakMap<object, Secret>()

export function mintLinuxAdministratorCredential(
  password: string,
  binding: LinuxAdministratorCredentialBinding,
): LinuxAdministratorCredential {
  if (!isBinding(binding)) throw new Error('Linux administrator authorization binding is invalid')
  // A line feed within the password would end the line early for whoever reads it.
  const isPassword = typeof password === 'string' && /^[^\0\r\n]+$/.test(password)
  // Counts UTF-8 bytes and not characters, so 128 times `ä` just fits.
  if (!isPassword || Buffer.byteLength(password) > MAX_PASSWORD_BYTES) {
    throw new Error('Linux administrator credential is invalid')
  }
  // One byte longer than the password and filled with line feeds, so the last byte stays a line
  // feed after the write.
  const passwordLine = Buffer.alloc(Buffer.byteLength(password) + 1, '\n')
  passwordLine.write(password)
  const credential = Object.freeze({}) as LinuxAdministratorCredential
  // The binding is copied, so a later change to the caller's object does not move the password to
  // another target.
  credentials.set(credential, { binding: { ...binding }, passwordLine })
  return credential
}

export function linuxAdministratorCredentialMatches(
  credential: LinuxAdministratorCredential | undefined,
  binding: LinuxAdministratorCredentialBinding,
): boolean {
  const secret = credential && credentials.get(credential)
  return secret !== undefined && bindingsEqual(secret.binding, binding)
}

/** Whoever takes the line overwrites it after its use. */
export function takeLinuxAdministratorPasswordLine(
  credential: LinuxAdministratorCredential,
  binding: LinuxAdministratorCredentialBinding,
): Buffer {
  const secret = credentials.get(credential)
  if (!secret) throw new Error('Linux administrator credential is unavailable')
  // Removed before the comparison, so that a wrong attempt uses the credential up as well.
  credentials.delete(credential)
  // This is the stored buffer itself and not a copy; nothing here can overwrite it any more.
  if (bindingsEqual(secret.binding, binding)) return secret.passwordLine
  // Nobody receives the line in this case, so it is overwritten here.
  secret.passwordLine.fill(0)
  throw new Error('Linux administrator authorization binding changed')
}

export function destroyLinuxAdministratorCredential(
  credential: LinuxAdministratorCredential | undefined,
): void {
  // May be called without a credential, twice, or after the line was taken; it then changes
  // nothing.
  if (!credential) return
  credentials.get(credential)?.passwordLine.fill(0)
  credentials.delete(credential)
}

function isBinding(binding: LinuxAdministratorCredentialBinding): boolean {
  const { hostId, endpoint, version, manifestSha256, debSha256, inventorySha256 } = binding
  // The types are checked first, because the later tests expect strings. An endpoint has 1 to 255
  // characters and may not begin with a dash, which a command could take for an option.
  return (
    [hostId, endpoint, version, manifestSha256, debSha256, inventorySha256].every(
      (field) => typeof field === 'string',
    ) &&
    isValidStationHostId(hostId) &&
    /^(?!-)[A-Za-z0-9._:@%+[\]-]{1,255}$/.test(endpoint) &&
    isVersion(version) &&
    [manifestSha256, debSha256, inventorySha256].every((digest) => SHA256_PATTERN.test(digest))
  )
}

function bindingsEqual(
  left: LinuxAdministratorCredentialBinding,
  right: LinuxAdministratorCredentialBinding,
): boolean {
  // Only the right side is checked, as the left one is the stored copy that passed at minting.
  if (!isBinding(right)) return false
  const [a, b] = [left, right].map(encodedBinding) as [Buffer, Buffer]
  // `timingSafeEqual` throws when the lengths differ, so they are compared first.
  return a.length === b.length && timingSafeEqual(a, b)
}

/**
 * The order of the fields is fixed here, so the order of the properties in the object has no
 * influence.
 */
const encodedBinding = (binding: LinuxAdministratorCredentialBinding): Buffer => {
  const { hostId, endpoint, version, manifestSha256, debSha256, inventorySha256 } = binding
  return Buffer.from([hostId, endpoint, version, manifestSha256, debSha256, inventorySha256].join('\n'))
}
