export const isMac = /^mac/i.test(navigator.platform)

const NAMES: { readonly [sign: string]: string } = {
  '⌘': 'Ctrl',
  '⌥': 'Alt',
  '⇧': 'Shift',
  '↵': 'Enter',
  '⌫': 'Backspace',
}

/** A hint that names keys, in the words of this system's keyboard. It is written with the signs that a Mac has. */
export function keyHint(hint: string, mac = isMac): string {
  if (mac) return hint
  return hint.replace(/([⌘⌥⇧])(?=\S)/g, '$1+').replace(/[⌘⌥⇧↵⌫]/g, (sign) => NAMES[sign]!)
}
