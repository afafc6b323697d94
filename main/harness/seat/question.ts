/** Around it stand the frames of dialogs and the marks of menus. */
const QUESTION = /^[\s┃│❯›>]*([^\s?][^?]*\?)(?=\s|$)/

/** The last question on a screen. */
export function questionOn(lines: readonly string[]): string | undefined {
  const line = lines.findLast((text) => QUESTION.test(text))
  return line && QUESTION.exec(line)![1]
}
