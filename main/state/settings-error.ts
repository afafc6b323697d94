import { Data } from 'effect'
import type { SettingsErrorCode } from '../../shared/settings/types.ts'

/** The operator reads the message as it stands. */
export class SettingsError extends Data.TaggedError('SettingsError')<{
  readonly message: string
  readonly code: SettingsErrorCode
}> {}
