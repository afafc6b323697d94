const MAX_STAGES = 24
const MAX_STAGE_BYTES = 192

/** What was done so far, for the operator. */
export class Stages {
  readonly lines: string[] = []

  constructor(before: readonly string[]) {
    for (const line of before) this.add(line)
  }

  add(line: string): void {
    if (this.lines.length < MAX_STAGES) this.lines.push(shortened(line))
  }
}

function shortened(line: string): string {
  const bytes = Buffer.from(line)
  if (bytes.length <= MAX_STAGE_BYTES) return line
  // Half a character at the cut is no character.
  const start = bytes.toString('utf8', 0, MAX_STAGE_BYTES - 3).replace(/\uFFFD+$/, '')
  return `${start}...`
}
