/*
 * Turns the typed words into a command and its arguments. The name is found first, since its
 * options decide how readOptions reads the remaining words; then the required options are checked,
 * and toArgs gives them the names that the application uses. Each fault found on the way throws an
 * InputError, so nothing has been asked of the application by then.
 */
import type { Command, Given } from './command.ts'
import { COMMANDS } from './commands.ts'
import { fail } from './failures.ts'
import { readStandardInput } from './input.ts'

/** What is asked for, with the arguments as the application takes them. */
export async function readCommandLine(
  words: readonly string[],
): Promise<{ readonly command: Command; readonly args: Given }> {
  const name = commandIn(words)
  if (name === undefined) return refuseCommand(words)
  const command = COMMANDS[name]!
  const misused = (fault: string): never =>
    fail('InputError', `orlend ${name}: ${fault}`, {
      expected: Object.keys(command.options).map((option) => `--${option}`),
      next_step: `such as: ${command.examples[0]}`,
    })

  // Skips as many words as the name has: two for "tasks list", one for "onboard".
  const given = await readOptions(words.slice(name.split(' ').length), command, misused)
  for (const [option, { means, required }] of Object.entries(command.options)) {
    const value = given[option] ?? ''
    // Blank text counts as missing, but a value of another type from --json, such as 0, does not.
    if (required && typeof value === 'string' && value.trim() === '') {
      misused(`--${option} is missing: ${means}`)
    }
  }
  // Runs after the check, which needs the option names: toArgs may turn task into taskId.
  return { command, args: command.toArgs?.(given) ?? given }
}

/** The name of the command with which the words begin. */
export const commandIn = (words: readonly string[]): string | undefined =>
  [words.slice(0, 2).join(' '), String(words[0])].find((name) => Object.hasOwn(COMMANDS, name))

/**
 * For "tasks foo" it lists only the commands that begin with "tasks"; for an unknown first word it
 * lists them all.
 */
function refuseCommand([first, second = '']: readonly string[]): never {
  const names = Object.keys(COMMANDS)
  const related = names.filter((name) => name.startsWith(`${first} `))
  return fail('InputError', `"${`${first} ${second}`.trim()}" is not a command`, {
    expected: related.length > 0 ? related : names,
    next_step: '`orlend --help` explains them all',
  })
}

async function readOptions(
  words: readonly string[],
  { options }: Command,
  misused: (fault: string) => never,
): Promise<Given> {
  const isOption = (name: string) => name === 'json' || Object.hasOwn(options, name)
  const given: { [option: string]: unknown } = {}
  for (let index = 0; index < words.length; index++) {
    const word = words[index]!
    // The name ends at the first equals sign, so --text=a=b gives "a=b", and the s flag lets a
    // value span lines. A word of another form leaves the name empty, which is no option.
    const [, name = '', inline] = /^--([^=]+)(?:=(.*))?$/s.exec(word) ?? []
    if (!isOption(name)) misused(`"${word}" is not one of its options`)
    if (Object.hasOwn(given, name)) misused(`--${name} is given twice`)
    const value = inline ?? words[++index]
    // Only the name of a known option shows that the value was forgotten; other text that begins
    // with two dashes is a value.
    if (value === undefined || (value.startsWith('--') && isOption(value.slice(2)))) {
      misused(`--${name} has no value`)
    }
    const text = value === '-' ? await readStandardInput() : value
    const isJson = name === 'json' || options[name]!.takes === 'JSON'
    given[name] = isJson ? parsed(text, (problem) => misused(`--${name} is not JSON: ${problem}`)) : text
  }

  const { json = {}, ...others } = given
  if (typeof json !== 'object' || json === null || Array.isArray(json)) misused('--json must be an object')
  const unknown = Object.keys(json).find((name) => !Object.hasOwn(options, name))
  if (unknown !== undefined) misused(`--json holds "${unknown}", which is not one of its options`)
  // An option of its own wins over the same name inside --json.
  return { ...json, ...others }
}

function parsed(text: string, refuse: (problem: string) => never): unknown {
  try {
    return JSON.parse(text)
  } catch (error) {
    return refuse((error as Error).message)
  }
}
