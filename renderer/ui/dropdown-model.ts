/**
 * Pure rules for a dropdown: which option is highlighted, what typed letters find and where the
 * menu goes. Nothing is remembered here; the caller keeps the highlight, the typed text and the
 * box, and passes in what the next step needs. Highlights are indexes into the full list, disabled
 * options included, so they can be used on it directly.
 */
export interface DropdownOption {
  readonly value: string
  readonly label: string
  /** More about it, in the list alone. */
  readonly detail?: string
  readonly disabled?: boolean
}

type Options = readonly DropdownOption[]

export function enabledIndexes(options: Options): number[] {
  return options.flatMap((option, index) => (option.disabled ? [] : [index]))
}

/**
 * Ends at 0 when nothing can be chosen, so the result may point at a disabled option or into an
 * empty list.
 */
export function firstHighlight(options: Options, value: string): number {
  const enabled = enabledIndexes(options)
  return enabled.find((index) => options[index]!.value === value) ?? enabled[0] ?? 0
}

/** Wraps around and skips disabled options. */
export function moveHighlight(options: Options, highlight: number, step: number): number {
  const enabled = enabledIndexes(options)
  if (enabled.length === 0) return highlight
  // A highlight that is not on an enabled option counts as the first enabled place.
  const place = Math.max(0, enabled.indexOf(highlight))
  // Adding the length keeps a step of -1 from going negative: with three enabled, (0 - 1 + 3) % 3
  // is 2.
  return enabled[(place + step + enabled.length) % enabled.length]!
}

const TYPE_AHEAD_MS = 700

export interface TypeAhead {
  readonly text: string
  readonly at: number
}

export function typeAhead(buffer: TypeAhead, key: string, now: number): TypeAhead {
  const text = now - buffer.at > TYPE_AHEAD_MS ? '' : buffer.text
  return { text: text + key.toLowerCase(), at: now }
}

/**
 * The prefix must be in lower case already, as typeAhead leaves it. The highlighted option may
 * match again, so a longer prefix does not move off it.
 */
export function findByPrefix(options: Options, highlight: number, prefix: string): number {
  const matches = enabledIndexes(options).filter((index) =>
    options[index]!.label.toLowerCase().startsWith(prefix),
  )
  return matches.find((index) => index >= highlight) ?? matches[0] ?? highlight
}

export interface MenuBox {
  readonly left: number
  readonly minWidth: number
  readonly maxHeight: number
  /** The menu's top edge, or its bottom edge when it opens upwards. */
  readonly edge: number
  readonly above: boolean
}

const GAP = 6
const MARGIN = 12

export function placeMenu(
  trigger: { readonly left: number; readonly right: number; readonly top: number; readonly bottom: number },
  window: { readonly innerWidth: number; readonly innerHeight: number },
  align: 'start' | 'end',
): MenuBox {
  const below = window.innerHeight - trigger.bottom - GAP - MARGIN
  const above = trigger.top - GAP - MARGIN
  // Flips only when it is tight below and there is more room above.
  const opensAbove = below < 120 && below < above
  const minWidth = Math.max(trigger.right - trigger.left, 148)
  const left = align === 'end' ? trigger.right - minWidth : trigger.left
  return {
    left: Math.max(8, Math.min(left, window.innerWidth - minWidth - 8)),
    minWidth,
    maxHeight: Math.max(96, Math.min(280, opensAbove ? above : below)),
    edge: opensAbove ? trigger.top - GAP : trigger.bottom + GAP,
    above: opensAbove,
  }
}
