/** JSON in which each member, and each item of a list, has a line of its own: short, and whole for `grep` and `head`. */
export function linesOf(value: object): string {
  const members = Object.entries(value).map(
    ([name, member]) => `  ${JSON.stringify(name)}: ${textOf(member)}`,
  )
  return `{\n${members.join(',\n')}\n}\n`
}

function textOf(value: unknown): string {
  if (!Array.isArray(value) || value.length === 0) return JSON.stringify(value)
  return `[\n${value.map((item) => `    ${JSON.stringify(item)}`).join(',\n')}\n  ]`
}
