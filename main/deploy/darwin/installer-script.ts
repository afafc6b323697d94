/*
 * Turns the facts of one installation into a single bash program and wraps it as a remote command.
 * buildRemoteDeployScript puts shell assignments in front of the text of install.sh, so paths,
 * tools and expected identities reach it as variables. compileDarwinRemoteDeployScript then checks
 * size and markers before it makes the command. The application is not part of the program: it
 * arrives on standard input.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { launchAgent } from '../../../platform/index.ts'
import { SshInputError, makeRemoteCommand, quoteRemoteToken } from '../../ssh/index.ts'
import type { RemoteCommand } from '../../ssh/index.ts'
import { BUNDLE_LABEL, designatedRequirement, INSTALLED_APP, PRODUCT_NAME } from '../../base/product.ts'
import type { Maker } from '../../base/product.ts'

const SCRIPT = readFileSync(join(import.meta.dirname, 'install.sh'), 'utf8')

export type DeployTransfer =
  | { readonly kind: 'app-tar' }
  | { readonly kind: 'release-zip'; readonly expectedArchiveSha256: string }

/** Where things are on the Mac. */
export interface DeployScriptRuntime {
  readonly appPath: string
  readonly lockPath: string
  /**
   * The keys are shell variable names, so TAR is $TAR in the script.
   */
  readonly tools: Readonly<Record<string, string>>
}

export const PRODUCTION_DEPLOY_SCRIPT_RUNTIME: DeployScriptRuntime = {
  appPath: INSTALLED_APP,
  lockPath: '/Applications/.orlend-command-deploy.lock',
  tools: {
    UNAME: '/usr/bin/uname',
    ID: '/usr/bin/id',
    ENV: '/usr/bin/env',
    PS: '/bin/ps',
    LAUNCHCTL: '/bin/launchctl',
    LSOF: '/usr/sbin/lsof',
    UUIDGEN: '/usr/bin/uuidgen',
    TAR: '/usr/bin/tar',
    DITTO: '/usr/bin/ditto',
    SHASUM: '/usr/bin/shasum',
    CODESIGN: '/usr/bin/codesign',
    FIND: '/usr/bin/find',
    PLUTIL: '/usr/bin/plutil',
    STAT: '/usr/bin/stat',
    OSASCRIPT: '/usr/bin/osascript',
    SLEEP: '/bin/sleep',
  },
}

interface Installation {
  readonly remoteHome: string
  /** Tells this very build from all others. */
  readonly cdHash: string
  readonly transfer: DeployTransfer
  readonly maker: Maker
  readonly runtime?: DeployScriptRuntime
}

export function buildRemoteDeployScript({
  remoteHome,
  cdHash,
  transfer,
  maker,
  runtime: { appPath, lockPath, tools } = PRODUCTION_DEPLOY_SCRIPT_RUNTIME,
}: Installation): string {
  const plist = launchAgent({
    label: BUNDLE_LABEL,
    command: [`${appPath}/Contents/MacOS/${PRODUCT_NAME}`],
    logs: `${remoteHome}/Library/Logs/${PRODUCT_NAME}`,
  })
  // The property names become the names of shell variables. The plist travels as base64, so that
  // its many lines of XML are one plain word.
  const values = {
    home: remoteHome,
    app: appPath,
    lock: lockPath,
    transfer: transfer.kind,
    archive_sha256: transfer.kind === 'release-zip' ? transfer.expectedArchiveSha256 : '',
    cd_hash: cdHash,
    requirement: designatedRequirement(maker),
    label: BUNDLE_LABEL,
    team: maker.teamIdentifier,
    authority: maker.signingAuthority,
    plist_base64: Buffer.from(plist).toString('base64'),
    ...tools,
  }
  // The assignments must come first, because the script below them uses the variables. Quoting
  // matters for values such as an authority with an apostrophe in it.
  return [
    ...Object.entries(values).map(([name, value]) => `${name}=${quoteRemoteToken(value)}`),
    SCRIPT,
  ].join('\n')
}

const MAX_SCRIPT_BYTES = 256 * 1024
/**
 * Renaming one of these words in install.sh makes the compile step throw, so both must change
 * together.
 */
const MARKERS = [
  'begin_candidate_activation()',
  'UNBOUND_DEPLOY_PATH_PRESENT',
  'IN_STATION_EXE=',
  'STATION_READY',
  'CONTROL_SOCKET_TIMEOUT',
]

/** Lets nothing through but the script above. */
export function compileDarwinRemoteDeployScript(script: string): RemoteCommand {
  // The limit of 262144 counts UTF-8 bytes, not characters.
  if (script === '' || Buffer.byteLength(script) > MAX_SCRIPT_BYTES) {
    throw new SshInputError({ message: 'darwin deploy script exceeds product bounds' })
  }
  if (!MARKERS.every((marker) => script.includes(marker))) {
    throw new SshInputError({ message: 'darwin deploy script is not a product stream program' })
  }
  // The program is an argument of bash and not its input, because standard input carries the
  // application.
  return makeRemoteCommand('/bin/bash', ['-lc', script])
}
