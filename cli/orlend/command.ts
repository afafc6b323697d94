import type { ChangingWorkOp, WorkOpName } from '../../shared/canvas/work-operations.ts'

export interface Option {
  readonly means: string
  readonly required?: true
  /** One of these texts, or JSON of any form. Without it any text. */
  readonly takes?: readonly string[] | 'JSON'
}

/** What was given for each option. */
export type Given = { readonly [option: string]: unknown }

interface Usage {
  readonly does: string
  readonly options: { readonly [name: string]: Option }
  readonly examples: readonly string[]
  /** Where the application uses other names than the options. */
  readonly toArgs?: (given: Given) => Given
}

/** What changes something must not happen twice when it was asked for once. */
type Asked =
  | { readonly op: ChangingWorkOp; readonly changes: true }
  | { readonly op: Exclude<WorkOpName, ChangingWorkOp>; readonly changes?: undefined }

/** Asks the application for work. */
export type WorkCommand = Usage &
  Asked & {
    /** What is printed of the answer, when it is not all of it, and what the tool itself has to say. */
    readonly shows?: (answer: any) => object
  }

/** Does something in a web page. Every option is a text. */
export interface PageCommand extends Usage {
  readonly perform: (given: { readonly [option: string]: string }) => Promise<object>
}

export type Command = WorkCommand | PageCommand
