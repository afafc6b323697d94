/**
 * Makes a text safe to be typed into a terminal: an escape sequence in it could end the paste early, and what
 * follows would be taken for keys. Of the control characters only line feeds stay.
 */
export function cleanTypedText(text: string): string {
  return text.replace(/[\x00-\x09\x0b-\x1f\x7f-\x9f]/g, ' ')
}
