export const isMac = /^mac/i.test(navigator.platform)

type Key = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'shiftKey' | 'altKey'>

// macOS keeps Ctrl+F6 for itself, and knows no key for the menu of a right-click.

/** Leads out of a terminal or a web page. */
export const LEAVE_KEY = isMac ? 'Option+F6' : 'Ctrl+F6'

export const isLeaveKey = ({ key, ctrlKey, altKey }: Key, mac = isMac): boolean =>
  key === 'F6' && (mac ? altKey : ctrlKey)

export const MENU_KEY = isMac ? 'Option+F10' : 'Shift+F10'

/** Whether the page has to open the menu of a right-click itself. Elsewhere the browser does. */
export const isOwnMenuKey = ({ key, altKey }: Key, mac = isMac): boolean => mac && altKey && key === 'F10'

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
