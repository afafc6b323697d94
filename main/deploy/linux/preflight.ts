/*
 * Asks a Linux machine, with one shell script over ssh, whether a given release could be installed
 * there, and turns its single line of answer into a typed report or a refusal. The release goes in
 * through standard input, and the file root is written into the script as quoted assignments. The
 * decoder trusts nothing but an exact line whose fields also agree with each other; anything else
 * becomes `malformed`.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { makeRemoteCommand, makeRemoteStdin, oneShot, quoteRemoteToken } from '../../ssh/index.ts'
import type { RemoteCommand, SshRoute, SshTransport } from '../../ssh/index.ts'

/**
 * Both paths are absolute and are appended to the file root, so an empty root gives the real
 * places.
 */
export const LINUX_RELEASE_INSTALLER_PATH = '/usr/libexec/orlend-release-installer'
export const LINUX_RELEASE_BRIDGE_PATH = '/usr/libexec/orlend-release-bridge'

/** What a Linux machine says about itself before anything is sent to it. */
export interface LinuxRemotePreflight {
  readonly ok: true
  readonly availableBytes: number
  /**
   * Left out when the machine reports `none`, so its absence means that no package is installed.
   */
  readonly installedVersion?: string
  readonly serviceEnabled: boolean
  readonly serviceActive: boolean
  readonly lingerEnabled: boolean
  readonly helperInstalled: boolean
  readonly bridgeInstalled: boolean
  /**
   * True only together with an enabled and active service and a generation; the decoder rejects
   * other combinations.
   */
  readonly currentReady: boolean
  readonly generation?: string
  readonly uid: number
  readonly gid: number
  readonly host: string
  /**
   * Kept as text, since as a number 2.40 would become 2.4.
   */
  readonly libcVersion: string
  readonly unitState: 'not-found' | 'present'
}

export interface LinuxRemotePreflightRefusal {
  readonly ok: false
  readonly reason: keyof typeof REFUSALS
}

/**
 * The keys are also the list of reasons that the decoder accepts from the script, so a new reason
 * there needs an entry here or it is read as `malformed`.
 */
const REFUSALS = {
  os: 'Linux Remote requires Ubuntu 24.04',
  release: 'Linux Remote requires Ubuntu 24.04',
  architecture: 'Linux Remote requires x86_64',
  libc: 'Linux Remote requires glibc 2.39 or newer',
  commands: 'Linux Remote prerequisites are incomplete',
  'systemd-user': 'the Remote systemd user manager or unit state is malformed',
  disk: 'the Remote has insufficient bounded staging, install, and forward-repair reserve',
  package: 'the installed Orlend Remote package state is malformed',
  version: 'the admitted package version is invalid',
  linger: 'the Remote linger state could not be proven',
  identity: 'the Remote POSIX identity is unsupported',
  malformed: 'the Remote preflight receipt is malformed',
}

export const preflightDetail = (reason: LinuxRemotePreflightRefusal['reason']): string => REFUSALS[reason]

interface Release {
  /**
   * The script derives the disk space it demands from this size.
   */
  readonly bundleBytes: number
  readonly version: string
  /** Of the package. */
  readonly sha256: string
  readonly manifestSha256: string
}

export async function runPreflight(
  ssh: SshTransport,
  route: SshRoute,
  { bundleBytes, version, sha256, manifestSha256 }: Release,
  remoteFiles: string,
): Promise<LinuxRemotePreflight | LinuxRemotePreflightRefusal> {
  // The script reads these by position, one on each line, so the order must stay as it is.
  const input = makeRemoteStdin(`${bundleBytes}\n${version}\n${sha256}\n${manifestSha256}\n`)
  const { stdout, stderr } = await ssh.run(
    oneShot(route, compileLinuxRemotePreflight(remoteFiles), { input }),
  )
  // Any text on standard error spoils the answer, even when a good report came with it.
  if (stderr !== '') throw new Error('fixed Ubuntu preflight returned diagnostics')
  return decodeLinuxRemotePreflight(stdout)
}

export const compileLinuxRemotePreflight = (remoteFiles: string): RemoteCommand =>
  makeRemoteCommand('/bin/sh', [
    '-c',
    compileLinuxRemotePreflightSource(remoteFiles),
    'orlend-plan:linux-remote-preflight',
  ])

/**
 * Read once when the module is loaded, so the script must lie beside it.
 */
const SCRIPT = readFileSync(join(import.meta.dirname, 'preflight.sh'), 'utf8')

/**
 * The assignments come before the script because it uses them. Quoting keeps a root with spaces or
 * shell signs a single value.
 */
export const compileLinuxRemotePreflightSource = (remoteFiles: string): string =>
  [
    `files=${quoteRemoteToken(remoteFiles)}`,
    `installer=${quoteRemoteToken(remoteFiles + LINUX_RELEASE_INSTALLER_PATH)}`,
    `bridge=${quoteRemoteToken(remoteFiles + LINUX_RELEASE_BRIDGE_PATH)}`,
    SCRIPT,
  ].join('\n')

/**
 * Fixed order, single spaces and a required line end. Disk, uid and gid must begin with 1 to 9, so
 * a user id of 0 does not match and root is refused.
 */
const REPORT = new RegExp(
  '^LINUX_REMOTE_PREFLIGHT_V3 ' +
    [
      'disk=(?<disk>[1-9]\\d{0,19})',
      'current=(?<current>none|\\d+\\.\\d+\\.\\d+)',
      ...['enabled', 'active', 'linger', 'helper', 'bridge', 'ready'].map(
        (flag) => `${flag}=(?<${flag}>[01])`,
      ),
      'generation=(?<generation>none|[0-9a-f]{32})',
      'uid=(?<uid>[1-9]\\d{0,9})',
      'gid=(?<gid>[1-9]\\d{0,9})',
      'host=(?<host>[a-z0-9](?:[a-z0-9.-]{0,251}[a-z0-9])?)',
      'libc=(?<libc>\\d+\\.\\d+)',
      'unit=(?<unit>not-found|present)\\n$',
    ].join(' '),
)

export function decodeLinuxRemotePreflight(
  stdout: string,
): LinuxRemotePreflight | LinuxRemotePreflightRefusal {
  const reason = /^LINUX_REMOTE_PREFLIGHT_REFUSED_V3 reason=([a-z-]+)\n$/.exec(stdout)?.[1]
  // hasOwn keeps inherited names such as `constructor` from counting as a reason. `malformed` is
  // the decoder's own word and is not taken from the machine.
  if (reason !== undefined && reason !== 'malformed' && Object.hasOwn(REFUSALS, reason)) {
    return { ok: false, reason: reason as LinuxRemotePreflightRefusal['reason'] }
  }
  // With no match or a contradiction the whole line is dropped; no field of it is used.
  const report = REPORT.exec(stdout)?.groups
  if (!report || !isConsistent(report)) return { ok: false, reason: 'malformed' }
  return Object.freeze({
    ok: true,
    availableBytes: Number(report.disk),
    ...(report.current !== 'none' && { installedVersion: report.current! }),
    serviceEnabled: report.enabled === '1',
    serviceActive: report.active === '1',
    lingerEnabled: report.linger === '1',
    helperInstalled: report.helper === '1',
    bridgeInstalled: report.bridge === '1',
    currentReady: report.ready === '1',
    ...(report.generation !== 'none' && { generation: report.generation! }),
    uid: Number(report.uid),
    gid: Number(report.gid),
    host: report.host!,
    libcVersion: report.libc!,
    unitState: report.unit as LinuxRemotePreflight['unitState'],
  })
}

/**
 * Checks what the pattern cannot. A package and its unit are there together or not at all; without
 * a package the three flags read `000`; ready goes with a generation and needs enabled and active.
 * The pattern allows 20 digits for the disk, so the number must also be a safe integer.
 */
function isConsistent({ disk, current, enabled, active, ready, generation, unit }: Record<string, string>) {
  const isInstalled = current !== 'none'
  return (
    Number.isSafeInteger(Number(disk)) &&
    isInstalled === (unit === 'present') &&
    (isInstalled || `${enabled}${active}${ready}` === '000') &&
    (ready === '1') === (generation !== 'none') &&
    (ready === '0' || `${enabled}${active}` === '11')
  )
}
