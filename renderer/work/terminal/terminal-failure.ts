/** What the main process answers, and what it means for the operator. */
const REASONS: readonly (readonly [RegExp, string])[] = [
  [/^orlend:[\w-]+: /, ''],
  [
    /^.*(shutting down|is stopping)$/,
    'Orlend Ruvoded has begun to quit and starts no more programs. Quit it and open it again.',
  ],
  [/^.*closed for maintenance$/, 'Terminals are closed for maintenance. Try again in a while.'],
  [
    /^.*working directory does not exist: (.+)$/,
    'there is no folder $1 on its machine. Give its region a folder that is there.',
  ],
  [/^host (.+) is not a remote.*$/, 'This station does not know the host "$1".'],
]

const TITLE_CHARS = 60

/** Why a terminal did not start, in the operator's words where there are some. */
export function startFailure(title: string, message: string): string {
  const reason = REASONS.reduce((text, [pattern, words]) => text.replace(pattern, words), message)
  return `${named(title)} could not start: ${reason}`
}

export const notHere = (title: string, reason: string): string =>
  `${named(title)} cannot be used here: ${reason}.`

const named = (title: string): string =>
  `"${title.length > TITLE_CHARS ? `${title.slice(0, TITLE_CHARS)}…` : title}"`
