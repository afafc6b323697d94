import type { Artifact, Part, Task, WorkMetadata } from './types.ts'

/** A canvas knows of no more parts of a result. */
export const MOST_LISTED_PARTS = 100

export const textsOf = (parts: readonly Part[]): readonly string[] =>
  parts.flatMap((part) => (part.kind === 'text' ? part.text : []))

export const textOf = (parts: readonly Part[]): string => textsOf(parts).join('\n')

const briefs = new WeakMap<Task, string>()

/** The one-line title of a task or request: the first line of its brief, or its id. Asked for thousands at a time. */
export function taskBrief(task: Task): string {
  const known = briefs.get(task)
  if (known !== undefined) return known
  const brief = readBrief(task)
  briefs.set(task, brief)
  return brief
}

function readBrief(task: Task): string {
  for (const part of task.history[0]?.parts ?? []) {
    const brief = part.kind === 'text' ? firstLine(part.text) : ''
    if (brief !== '') return brief
  }
  return task.id
}

export function metadataText(metadata: WorkMetadata | undefined, key: string): string | undefined {
  const value = metadata?.[key]
  return (typeof value === 'string' && value.trim()) || undefined
}

/** What the operator has written about a task besides its title. */
export const taskDetails = (task: Task): string | undefined => metadataText(task.metadata, 'details')

// What the text node of a sink shows for its items.

export const mirrorTasksText = remembered<Task>((tasks) =>
  tasks.length === 0 ? 'tasks' : tasks.map(taskBrief).join('\n'),
)

export const mirrorRequestsText = remembered<Task>((requests) =>
  [
    `${requests.filter(({ state }) => state === 'input-required').length} pending`,
    ...requests.map(taskBrief),
  ].join('\n'),
)

export const mirrorArtifactsText = remembered<Artifact>((artifacts) =>
  artifacts.length === 0
    ? 'artifacts'
    : artifacts.map(({ name, artifactId }) => name?.trim() || artifactId).join('\n'),
)

/** A list may hold thousands of items, and every edit of its canvas asks for its text again. */
function remembered<Item>(textOf: (items: readonly Item[]) => string): (items: readonly Item[]) => string {
  const texts = new WeakMap<readonly Item[], string>()
  return (items) => {
    const text = texts.get(items) ?? textOf(items)
    texts.set(items, text)
    return text
  }
}

export function firstLine(text: string): string {
  const end = text.indexOf('\n')
  return (end < 0 ? text : text.slice(0, end)).trim()
}
