import { SshInputError } from './failures.ts'

const MAX_ARGS = 256
const MAX_ARG_BYTES = 64 * 1024
const MAX_COMMAND_BYTES = 128 * 1024
const MAX_REMOTE_STDIN_BYTES = 16 * 1024 * 1024

/** A program on the far side with its arguments, each of which arrives as it is. */
export class RemoteCommand {
  readonly #words: readonly string[]

  private constructor(words: readonly string[]) {
    this.#words = words
  }

  static of(executable: string, args: readonly string[] = []): RemoteCommand {
    // oxlint-disable-next-line no-control-regex
    if (!/^[^-\0-\x1f\x7f][^\0-\x1f\x7f]*$/.test(executable) || Buffer.byteLength(executable) > 1024) {
      throw new SshInputError({ message: 'remote executable must be a bounded option-safe token' })
    }
    const sizes = args.map((arg) => Buffer.byteLength(arg))
    const total = [Buffer.byteLength(executable), ...sizes].reduce((sum, size) => sum + size + 1, 0)
    const fits = args.length <= MAX_ARGS && sizes.every((size) => size <= MAX_ARG_BYTES)
    if (!fits || total > MAX_COMMAND_BYTES || args.some((arg) => arg.includes('\0'))) {
      throw new SshInputError({ message: 'remote command arguments exceed the SSH command boundary' })
    }
    return new RemoteCommand([executable, ...args])
  }

  /** The text that the login shell of the remote account reads. */
  render(): string {
    return this.#words.map(quoteRemoteToken).join(' ')
  }
}

export const makeRemoteCommand = (executable: string, args?: readonly string[]): RemoteCommand =>
  RemoteCommand.of(executable, args)

export const quoteRemoteToken = (token: string): string => `'${token.replaceAll("'", `'"'"'`)}'`

/** What a remote command reads. Later changes to the caller's bytes do not reach it. */
export function makeRemoteStdin(input: string | Uint8Array): Buffer {
  const bytes = Buffer.from(input as Uint8Array)
  if (bytes.length > MAX_REMOTE_STDIN_BYTES) {
    throw new SshInputError({ message: 'remote stdin exceeds the 16 MiB operation boundary' })
  }
  return bytes
}

const REMOTE_SOCKET_PATTERN = /^\/[A-Za-z0-9._+@/-]{1,102}$/

export function parseRemoteUnixSocketPath(path: unknown): string {
  if (typeof path === 'string' && REMOTE_SOCKET_PATTERN.test(path)) return path
  throw new SshInputError({
    message:
      'Remote Unix socket path must be absolute, at most 103 UTF-8 bytes, and contain only forwarding-safe characters',
  })
}
