import { Data } from 'effect'

/** Something was refused before anything ran. Never repeats what was refused. */
export class SshInputError extends Data.TaggedError('SshInputError')<{ readonly message: string }> {}

interface At {
  readonly endpoint: string
  /** The step that failed. */
  readonly operation: SshOperation
}

export type SshOperation =
  | 'one-shot'
  | 'stream'
  | 'transfer'
  | 'transaction'
  | 'forward-master'
  | 'forward-check'
  | 'forward-request'
  | 'forward'
  | 'daemon-handoff'
  | 'master-warm'

export class SshSetupError extends Data.TaggedError('SshSetupError')<{
  readonly endpoint: string
  readonly message: string
}> {}

export class SshSpawnError extends Data.TaggedError('SshSpawnError')<At & { readonly message: string }> {}

export class SshIoError extends Data.TaggedError('SshIoError')<At & { readonly message: string }> {}

export class SshTimeoutError extends Data.TaggedError('SshTimeoutError')<
  At & { readonly timeoutMs: number }
> {
  override readonly message = `ssh operation timed out after ${this.timeoutMs}ms`
}

export class SshOutputLimitError extends Data.TaggedError('SshOutputLimitError')<
  At & { readonly stream: 'stdout' | 'stderr'; readonly limitBytes: number }
> {
  override readonly message = `ssh operation printed more than ${this.limitBytes} bytes on ${this.stream}`
}

/** The code is that of the remote command, or 255 when ssh itself failed, or -1 after a signal. */
export class SshExitError extends Data.TaggedError('SshExitError')<
  At & { readonly code: number; readonly stderr?: string }
> {
  override readonly message = `ssh operation exited with code ${this.code}`
}

export class SshForwardError extends Data.TaggedError('SshForwardError')<{
  readonly endpoint: string
  readonly message: string
}> {}

export class SshTransferExitError extends Data.TaggedError('SshTransferExitError')<{
  readonly endpoint: string
  readonly code: number
  readonly stdout: string
  readonly stderr: string
}> {
  override readonly message = `SSH transfer exited with code ${this.code}`
}

export type SshFailure =
  | SshInputError
  | SshSetupError
  | SshSpawnError
  | SshIoError
  | SshTimeoutError
  | SshOutputLimitError
  | SshExitError
  | SshForwardError
  | SshTransferExitError
