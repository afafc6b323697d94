/*
 * Answers from the command table and the skill's text alone, with no call to the application.
 * `answerHere` picks the schemas, the examples or a help text by the first word or a help flag;
 * undefined tells its caller to read the words as a real call. The texts are put together from
 * COMMANDS and FAILURES when asked for, so they follow a change in those tables.
 */
import skill from '../../station/skills/orlend/SKILL.md?raw'
import type { Command, Option } from './command.ts'
import { commandIn } from './command-line.ts'
import { COMMANDS } from './commands.ts'
import { FAILURES } from './failures.ts'
import { linesOf } from './lines.ts'

/** What the tool can tell without asking the application, if that is what the words ask for. */
export function answerHere(words: readonly string[]): string | undefined {
  const [first = 'help'] = words
  if (first === 'schema') return schema()
  if (first === 'examples') return examples()
  if (first !== 'help' && !words.includes('--help') && !words.includes('-h')) return undefined
  const name = commandIn(first === 'help' ? words.slice(1) : words)
  return name === undefined ? overview() : explain(name, COMMANDS[name]!)
}

const overview = (): string => `orlend: an agent's way to the work on its canvas.

${table([...Object.entries(COMMANDS).map(([name, { does }]) => [name, does] as const), ...OWN_COMMANDS])}

\`orlend <command> --help\` shows its options and an example.

The value - reads an option from standard input. --json '{"target": "todo"}' gives any options as one object.
An answer is JSON on standard output, a failure JSON on standard error: "error" is its kind, "next_step" says what to do.
Each kind has its exit code:

${table(Object.entries(FAILURES).map(([type, [exitCode, next]]) => [`${String(exitCode).padStart(2)} ${type}`, next] as const))}
`

const OWN_COMMANDS = [
  ['schema', 'Shows the options of all commands as JSON schemas, and all exit codes.'],
  ['examples', 'Shows how to work here, with examples of all commands.'],
] as const

/**
 * A command without options has an empty table, and the filter drops it, so no blank paragraph is
 * left.
 */
const explain = (name: string, { does, options, examples }: Command): string =>
  [
    `orlend ${name}: ${does}`,
    table(Object.entries(options).map(([option, about]) => [`--${option}`, meaningOf(about)] as const)),
    `Such as:\n${examples.map((example) => `  ${example}\n`).join('')}`,
  ]
    .filter((paragraph) => paragraph !== '')
    .join('\n\n')

function meaningOf({ means, required, takes }: Option): string {
  // A list of values that is needed reads like "The state; one of failed, completed (needed)"; a
  // plain word in `takes` is shown as it is.
  const form = typeof takes === 'object' ? `; one of ${takes.join(', ')}` : takes ? `; ${takes}` : ''
  return `${means}${form}${required ? ' (needed)' : ''}`
}

function table(rows: readonly (readonly [name: string, about: string])[]): string {
  // Names are padded to the longest: beside `examples`, `schema` gets two spaces more. With no
  // rows the width is -Infinity, but then no row uses it and the result is an empty string.
  const width = Math.max(...rows.map(([name]) => name.length))
  return rows.map(([name, about]) => `  ${name.padEnd(width)}  ${about}`).join('\n')
}

function schema(): string {
  const commands = Object.entries(COMMANDS).map(([name, { options }]) => {
    const required = Object.keys(options).filter((option) => options[option]!.required)
    // An option that takes JSON gets no type, so its schema admits a value of whatever kind; the
    // others are strings, limited to a list where `takes` is one.
    const properties = Object.fromEntries(
      Object.entries(options).map(([option, { means, takes }]) => [
        option,
        {
          ...(takes !== 'JSON' && { type: 'string' }),
          ...(typeof takes === 'object' && { enum: takes }),
          description: means,
        },
      ]),
    )
    return [name, { type: 'object', properties, required, additionalProperties: false }]
  })
  const exitCodes = Object.entries(FAILURES).map(([type, [exitCode]]) => [type, exitCode])
  return linesOf({ ...Object.fromEntries(commands), exit_codes: Object.fromEntries(exitCodes) })
}

/**
 * The `s` flag lets the dot cross lines, and the lazy `*?` stops at the first closing `---`, so a
 * later rule in the text stays.
 */
const WITHOUT_HEAD = /^---\n.*?\n---\n+/s

/** For agents whose tool knows nothing of the skill, too. */
const examples = (): string => {
  const calls = Object.values(COMMANDS).flatMap((command) => command.examples)
  return `${skill.replace(WITHOUT_HEAD, '')}\n## All commands\n\n\`\`\`sh\n${calls.join('\n')}\n\`\`\`\n`
}
