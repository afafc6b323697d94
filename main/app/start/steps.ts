import { inPlainWords } from '../../base/plain-words.ts'
import type { StartStep } from '../../base/subsystem.ts'

interface Options {
  readonly quitting: () => boolean
  readonly exit: (status: number, reason: string, error: unknown) => Promise<void>
}

/** Runs the steps one after another, until a quit begins. Answers whether the start came to its end. */
export async function runStart(steps: readonly StartStep[], { quitting, exit }: Options): Promise<boolean> {
  for (const step of steps) {
    try {
      await step.run()
    } catch (error) {
      // The quit has taken away what the step stands on.
      if (quitting()) return false
      if (step.failure === undefined) throw error
      console.error(step.failure.message, inPlainWords(error))
      if (step.failure.exitReason === undefined) continue
      await exit(1, step.failure.exitReason, error)
      return false
    }
    if (quitting()) {
      step.onQuit?.()
      return false
    }
  }
  return true
}
