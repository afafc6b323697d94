/*
 * Holds the table of all commands, in which the command line is looked up and from which its
 * options are checked. An entry for the application names an operation; toArgs reshapes the
 * options before the call, and shows trims or extends the answer after it. Entries marked with
 * changes get a ping ahead of the real request in callOnce, so that a change is not sent twice.
 * The page commands are spread in at the end and do their work in their own perform.
 */
import { LEGAL_TRANSITIONS } from '../../shared/work/task-states.ts'
import { PAGE_COMMANDS } from './browser/commands.ts'
import type { Command, Given, WorkCommand } from './command.ts'
import { fail } from './failures.ts'
import { nameOf, partsOf } from './parts.ts'

/**
 * The states that some transition leads to, each once, though several states may lead to the same
 * one. A state that nothing leads to cannot be asked for and is not listed.
 */
const NEW_STATES = [...new Set(Object.values(LEGAL_TRANSITIONS).flat())]

/**
 * Agents type --task, but the application takes taskId. Without --task the value is undefined,
 * which JSON.stringify leaves out of the request.
 */
const taskToTaskId = ({ task, ...others }: Given): Given => ({ ...others, taskId: task })

/**
 * Throws and never returns, so it can stand on the right of ?? where a queue is expected.
 */
const missingQueue = (): never =>
  fail('InputError', 'orlend artifact publish: --task needs --queue, the id of the node that holds the task')

/**
 * Shared by "request create" and "escalate", which differ in operation and answer. With satisfies
 * the form is checked while options and changes stay present in the type; a Partial annotation
 * would make them optional, and the entries that spread this would no longer fit Command.
 */
const question = {
  options: {
    target: { means: 'the id of a requests node', required: true },
    brief: { means: 'the question, with all that the operator needs to answer it', required: true },
    reason: { means: 'why you ask' },
    metadata: { means: 'an object with anything else, such as a "title"', takes: 'JSON' },
  },
  changes: true,
} satisfies Partial<WorkCommand>

/** For those who are joined to a web page. */
function withPages(answer: { readonly connected?: readonly { readonly grants?: readonly string[] }[] }) {
  // One node with this grant is enough. An answer without connected, or nodes without grants,
  // count as having no pages, and the answer then passes through unchanged.
  const hasPages = answer.connected?.some(({ grants }) => grants?.includes('browser.automate'))
  return hasPages
    ? {
        ...answer,
        web_pages: 'you can use the pages that you are connected to: `orlend browser open --help`',
      }
    : answer
}

/**
 * The names that outcomeOf keeps, at the top level only: {id, state, brief} becomes {id, state}. A
 * new field in an answer stays hidden from agents until it is added here.
 */
const OUTCOME = ['id', 'messageId', 'artifactId', 'state', 'disposition']

/** What became of a change. What it consists of, the agent has just written: it would fill its context with it again. */
const outcomeOf = (answer: object): object =>
  Object.fromEntries(Object.entries(answer).filter(([name]) => OUTCOME.includes(name)))

/**
 * A key is one or two words, since commandIn tries the first two words and then the first alone.
 * The option names are also the only ones that --json may hold.
 */
export const COMMANDS: { readonly [words: string]: Command } = {
  onboard: {
    op: 'onboard',
    does: 'Shows who you are, which nodes you are connected to, and what you may do there. Call it first.',
    options: {},
    examples: ['orlend onboard'],
    shows: withPages,
  },
  capabilities: {
    op: 'capabilities',
    does: 'Shows what you may do on each connected node at this moment.',
    options: {},
    examples: ['orlend capabilities'],
  },
  doctor: {
    op: 'doctor',
    does: 'Shows whether the application answers, and which changes still wait for another machine or were turned down by it.',
    options: {},
    examples: ['orlend doctor'],
  },
  'tasks list': {
    op: 'tasks.list',
    does: 'Shows the open tasks of a queue and its newest settled ones, one a line, each with its messages. The first message is the brief.',
    options: {
      target: { means: 'the id of a task queue', required: true },
      settled: {
        means: 'which of the settled tasks to show, too (newest); all come with their titles alone',
        takes: ['newest', 'all'],
      },
    },
    examples: [
      'orlend tasks list --target todo',
      `orlend tasks list --target todo | grep '"state":"submitted"'`,
    ],
    // The default stands before the spread, so a given --settled all replaces it; the other way
    // round it would overwrite the agent's choice.
    toArgs: (given) => ({ settled: 'newest', ...given }),
  },
  'tasks claim': {
    op: 'tasks.claim',
    does: 'Takes a submitted task. From then on it is yours, and working.',
    options: {
      target: { means: 'the id of the task queue', required: true },
      task: { means: 'the id of the task', required: true },
    },
    examples: ['orlend tasks claim --target todo --task 01K3ZQ'],
    changes: true,
  },
  'tasks update': {
    op: 'tasks.update',
    does: 'Says how your task goes, or that it is over.',
    options: {
      target: { means: 'the id of the task queue', required: true },
      task: { means: 'the id of the task', required: true },
      state: { means: 'its new state', required: true, takes: NEW_STATES },
      note: { means: 'what you did, or what you need' },
    },
    examples: [
      'orlend tasks update --target todo --task 01K3ZQ --state working --note "Half of the tests pass."',
      'orlend tasks update --target todo --task 01K3ZQ --state completed --note "Merged as 4f2a91c."',
    ],
    changes: true,
    shows: outcomeOf,
  },
  'msg list': {
    op: 'msg.list',
    does: 'Shows the messages to another agent, or those about one task or request.',
    options: {
      target: {
        means: 'the id of an agent, queue or requests node; your own mail is typed to you',
        required: true,
      },
      task: { means: 'the id of a task or request on that node' },
      delivered: {
        means: 'which of the messages that the agent has got to show, too (newest)',
        takes: ['newest', 'all'],
      },
    },
    examples: ['orlend msg list --target todo --task 01K3ZQ'],
    // Fills in the default and renames task to taskId in one step. The given options come last
    // here as well, so --delivered all wins.
    toArgs: (given) => ({ delivered: 'newest', ...taskToTaskId(given) }),
  },
  'msg send': {
    op: 'msg.send',
    does: 'Writes to another agent, who gets it typed, or adds to a task or request.',
    options: {
      target: { means: 'the id of an agent, queue or requests node', required: true },
      text: { means: 'the message', required: true },
      task: { means: 'the id of the task or request on that node that it is about' },
    },
    examples: [
      'orlend msg send --target reviewer --text "The parser is ready for you."',
      'git diff --stat | orlend msg send --target todo --task 01K3ZQ --text -',
    ],
    changes: true,
    toArgs: taskToTaskId,
    shows: outcomeOf,
  },
  'request create': {
    op: 'request.create',
    does: 'Asks the operator something while you go on working.',
    ...question,
    examples: ['orlend request create --target ask --brief "May I delete the old migrations?"'],
    shows: outcomeOf,
  },
  escalate: {
    op: 'request.escalate',
    does: 'Asks the operator what you cannot go on without. Your seat is blocked until the answer: stop work.',
    ...question,
    examples: [
      'orlend escalate --target ask --brief "Which of the two schemas is right?" --reason "They differ."',
    ],
    // Only the request and the brief are cut down. What else the answer holds, and the rest of the
    // directive that tells the agent to stop, are shown whole.
    shows: ({ request, stop_directive, ...answer }) => {
      // Takes the brief out by naming it; the agent has just written it and need not read it
      // again.
      const { brief: _, ...directive } = stop_directive
      return { request: outcomeOf(request), ...answer, stop_directive: directive }
    },
  },
  'artifact publish': {
    op: 'artifact.publish',
    does: 'Hands in a result. It holds at least one of text, url, file and parts, and at most 250 KB in all.',
    options: {
      target: { means: 'the id of an artifacts node', required: true },
      name: { means: 'what the operator sees it as (the first line of the text)' },
      text: { means: 'a text to read' },
      url: { means: 'an address, also of what is too large to hand in' },
      file: { means: 'the path of a picture, or of a file to download' },
      parts: {
        means:
          'a list of {"kind":"text","text"}, {"kind":"url","url"}, {"kind":"data","data"} and {"kind":"raw","path","mediaType"}',
        takes: 'JSON',
      },
      task: { means: 'the id of the claimed task that it belongs to; needs queue' },
      queue: { means: 'the id of the task queue that holds the task' },
      id: { means: 'an id of your own choice' },
      metadata: { means: 'an object with anything else', takes: 'JSON' },
    },
    examples: [
      'orlend artifact publish --target results --name "Report" --text - < report.md',
      'orlend artifact publish --target results --name "New page" --file page.png --task 01K3ZQ --queue todo',
    ],
    changes: true,
    toArgs: ({ name, text, url, file, parts, task, queue, id, ...others }) => ({
      ...others,
      name: name ?? nameOf({ text, url, file }),
      artifactId: id,
      parts: partsOf({ text, url, file, parts }),
      task: task === undefined ? undefined : { target: queue ?? missingQueue(), id: task },
    }),
    shows: outcomeOf,
  },
  ...PAGE_COMMANDS,
}
