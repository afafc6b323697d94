/*
 * Holds what agents read about the tool against the tool itself. The calls in those texts are cut
 * out, split into words and given to `answerHere` and `readCommandLine`, with no application
 * running; the other tests compare help, examples and manifest with the command table and the
 * skill.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { CLI_CONTRACT } from '../../shared/harness/doctrine.ts'
import { readCommandLine } from './command-line.ts'
import { COMMANDS } from './commands.ts'
import { answerHere } from './help.ts'

// Agents believe every word of what they are told about the tool.
const station = join(import.meta.dirname, '..', '..', 'station')
const skill = readFileSync(join(station, 'skills', 'orlend', 'SKILL.md'), 'utf8')
const examples = Object.values(COMMANDS).flatMap((command) => command.examples)
const texts = [CLI_CONTRACT, skill, ...examples].join('\n')
/**
 * A call begins at a line's start, after a pipe or after a backquote, and ends before a pipe, a
 * redirection, a comment or the closing backquote: `orlend tasks list | head -1` leaves `orlend
 * tasks list`. The set tests repeated calls once.
 */
const calls = new Set(texts.match(/(?<=^|\| |`)orlend \S.*?(?=\s+[|<#]\s|`|$)/gm))

/** As a shell hands them over, with something in place of what comes from files. */
const wordsOf = (call: string): string[] =>
  Array.from(call.matchAll(/'([^']*)'|"([^"]*)"|(\S+)/g), (match) => match[1] ?? match[2] ?? match[3]!)
    .map((word) => (word === '-' ? 'text' : word === 'page.png' ? import.meta.filename : word))
    .slice(1)

it.each([...calls])('knows "%s"', async (call) => {
  const words = wordsOf(call)
  const understood = Promise.resolve(answerHere(words) ?? readCommandLine(words))
  // Some are only mentioned, without their options.
  if (!call.includes(' --')) await understood.catch(({ message }) => expect(message).toContain(' is missing'))
  else await understood
})

it('every command explains itself', () => {
  for (const [name, { does, options, examples }] of Object.entries(COMMANDS)) {
    const help = answerHere([...name.split(' '), '--help'])
    for (const word of [does, examples[0], ...Object.keys(options)]) expect(help).toContain(word)
  }
})

it('every agent can read how to work here', () => {
  // The text opens with `---`, so the first piece is empty and the second is the head; joining the
  // rest restores later rules.
  const [, , ...taught] = skill.split('---\n')
  const told = answerHere(['examples'])
  for (const text of [taught.join('---\n').trim(), ...examples]) expect(told).toContain(text)
  expect(told).toMatch(/^# /)
})

it('the manifest names the skill', () => {
  const { skills } = JSON.parse(readFileSync(join(station, 'plugin.json'), 'utf8')) as { skills: string[] }
  expect(skills.map((folder) => readFileSync(join(station, folder, 'SKILL.md'), 'utf8'))).toEqual([skill])
})
