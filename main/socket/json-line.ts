/** One protocol frame. Big integers travel as decimal text. */
export function jsonLine(value: unknown): string {
  return `${JSON.stringify(value, (_key, member: unknown) => (typeof member === 'bigint' ? member.toString() : member))}\n`
}
