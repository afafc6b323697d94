/*
 * Gives whatever goes wrong one shape, a Failure, from which a caller takes the kind, the message,
 * the details and the exit code. Code that knows the reason calls `fail`; `Failure.of` wraps
 * errors that were thrown by others. Exit code and default advice both come from the one table, by
 * the kind.
 */
import type { WorkErrorBody, WorkErrorType, WorkErrorDetails } from '../../shared/work/types.ts'

export type FailureType = WorkErrorType | 'PageError'

interface FailureBody extends Omit<WorkErrorBody, 'type'> {
  readonly type: FailureType
}

/** Each kind of failure with its exit code, and with what to do when the application does not say. */
export const FAILURES: {
  /**
   * The mapped type asks for a row per kind, so a kind added to the shared types does not compile
   * until it has its code and advice here.
   */
  readonly [type in FailureType]: readonly [exitCode: number, next_step: string]
} = {
  InternalError: [1, 'try once more; if it fails again, tell the operator'],
  InputError: [2, 'correct the call: `orlend <command> --help` shows how it is meant'],
  ScopeError: [3, 'do only what `orlend onboard` grants you; only the operator can draw edges'],
  UnknownTarget: [4, 'take ids from `orlend onboard` and `orlend tasks list`'],
  ClaimConflict: [5, 'leave the task to its holder and claim another one'],
  InvalidTransition: [
    6,
    'claim a task to make it working; one that is completed, failed, canceled or rejected stays so',
  ],
  Paused: [7, 'wait until the operator presses play'],
  Blocked: [8, 'stop work until the operator has answered your request'],
  RuntimeDown: [9, 'stop and say that Orlend Ruvoded does not answer; the operator has to start it'],
  AuthError: [10, 'call `orlend` from a program that runs in your own terminal in Orlend Ruvoded'],
  StaleNodeRef: [11, 'tell the operator that your card is no longer on the canvas'],
  ProtocolError: [12, 'tell the operator that this tool and the application do not understand each other'],
  PageError: [
    13,
    'see with `orlend browser pages` what is open, and with `orlend browser screenshot` how it looks',
  ],
}

/** Why there is no answer, as the agent is told. */
export class Failure extends Error {
  readonly type: FailureType
  readonly details: WorkErrorDetails

  constructor({ type, message, details }: FailureBody) {
    super(message)
    this.type = type
    // The details are spread last, so a next_step of their own replaces the one from the table.
    this.details = { next_step: FAILURES[type][1], ...details }
  }

  static of(error: unknown): Failure {
    // A foreign error keeps only its text: new Error('x') becomes the message "Error: x" and ends
    // with exit code 1.
    return error instanceof Failure ? error : new Failure({ type: 'InternalError', message: String(error) })
  }

  get exitCode(): number {
    return FAILURES[this.type][0]
  }
}

export function fail(type: FailureType, message: string, details?: WorkErrorDetails): never {
  throw new Failure({ type, message, details })
}
