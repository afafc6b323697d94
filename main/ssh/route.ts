import { SshInputError } from './failures.ts'

export type SshHostKeyPolicy = 'system' | 'accept-new'

/** Where to connect, and how. Only the functions below make one, so nothing else gets into the words of ssh. */
export class SshRoute {
  /** A host, led by a user's name perhaps, or an alias of the user's own ssh settings. */
  readonly endpoint: string
  readonly identityFile: string | undefined
  readonly hostKeyPolicy: SshHostKeyPolicy

  private constructor(endpoint: string, identityFile?: string, hostKeyPolicy: SshHostKeyPolicy = 'system') {
    this.endpoint = endpoint
    this.identityFile = identityFile
    this.hostKeyPolicy = hostKeyPolicy
    Object.freeze(this)
  }

  static parse({ endpoint, identityFile, hostKeyPolicy }: SshRouteInput): SshRoute {
    if (typeof endpoint !== 'string' || !ENDPOINT_PATTERN.test(endpoint)) {
      refuse('SSH endpoint must be a bounded option-safe host or SSH config alias')
    }
    if (identityFile !== undefined && !isIdentityFile(identityFile)) {
      refuse('SSH identity file must be a bounded absolute path')
    }
    if (hostKeyPolicy !== undefined && hostKeyPolicy !== 'system' && hostKeyPolicy !== 'accept-new') {
      refuse('SSH host-key policy is invalid')
    }
    return new SshRoute(endpoint as string, identityFile as string | undefined, hostKeyPolicy)
  }
}

export interface SshRouteInput {
  readonly endpoint: unknown
  readonly identityFile?: unknown
  readonly hostKeyPolicy?: unknown
}

const ENDPOINT_PATTERN = /^[A-Za-z0-9._:@%+[\]][A-Za-z0-9._:@%+[\]-]{0,254}$/

const isIdentityFile = (value: unknown): boolean =>
  typeof value === 'string' && value.length <= 1024 && /^\/[^\0\r\n]*$/.test(value)

function refuse(message: string): never {
  throw new SshInputError({ message })
}

export const parseSshRoute = (input: SshRouteInput): SshRoute => SshRoute.parse(input)

/** For the hosts of the registry. */
export const parseHostSshRoute = (host: {
  readonly sshEndpoint?: string | undefined
  readonly sshIdentityFile?: string | undefined
  readonly sshHostKeyPolicy?: SshHostKeyPolicy | undefined
}): SshRoute =>
  SshRoute.parse({
    endpoint: host.sshEndpoint,
    identityFile: host.sshIdentityFile,
    hostKeyPolicy: host.sshHostKeyPolicy,
  })
