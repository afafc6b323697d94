/**
 * Names the settings sections in the order in which the navigation lists them, with the title and
 * short description that the panel shows.
 */
export const SECTIONS = [
  { key: 'station', label: 'Machine', blurb: 'Ruvoded Center or Remote role' },
  { key: 'appearance', label: 'Appearance', blurb: 'theme, density, motion' },
  { key: 'canvas', label: 'Canvas', blurb: 'defaults for the portfolio field' },
  { key: 'hosts', label: 'Hosts', blurb: 'fleet + network services' },
  { key: 'audio', label: 'Audio', blurb: 'RTS alert SFX mute and levels' },
  { key: 'kernel', label: 'Kernel', blurb: 'pulse retention and debug' },
  { key: 'browser', label: 'Browser', blurb: 'surface and warm-session limits' },
  { key: 'advanced', label: 'Advanced', blurb: 'startup and recovery prefs' },
] as const

/**
 * Derived from the list, so a new entry widens it, and BODIES in the panel then fails to compile
 * until it has a component for that key.
 */
export type SectionKey = (typeof SECTIONS)[number]['key']
