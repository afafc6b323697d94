import { callApplication } from './call.ts'
import { readCommandLine } from './command-line.ts'
import { Failure } from './failures.ts'
import { answerHere } from './help.ts'
import { linesOf } from './lines.ts'

// An agent's way to its work. It starts hundreds of times a day, so it is small and loads nothing that it does not need.

async function run(words: readonly string[]): Promise<string> {
  const answer = answerHere(words)
  if (answer !== undefined) return answer
  const { command, args } = await readCommandLine(words)
  if ('perform' in command) return linesOf(await command.perform(args as { [option: string]: string }))
  const result = await callApplication(command, args)
  return linesOf(command.shows ? command.shows(result) : result)
}

function complain(error: unknown): void {
  const { type, message, details, exitCode } = Failure.of(error)
  process.stderr.write(linesOf({ error: type, message, ...details }))
  process.exitCode = exitCode
}

process.stdout.on('error', ({ code, message }: NodeJS.ErrnoException) => {
  // The reader of the output may stop early, as `head` does.
  if (code === 'EPIPE') return
  const next_step = 'what you asked for is done: do not repeat it, and look for room on the disk'
  complain(new Failure({ type: 'InternalError', message: `no answer: ${message}`, details: { next_step } }))
})
run(process.argv.slice(2)).then((answer) => process.stdout.write(answer), complain)
