/** A line longer than this never fits; a text of any length may come in, and some take the page minutes to draw. */
const LINE_LIMIT = 300

export const oneLine = (text: string): string =>
  text.length > LINE_LIMIT ? `${text.slice(0, LINE_LIMIT)}…` : text
