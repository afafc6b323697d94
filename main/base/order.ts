/**
 * In which order the subsystems' steps run when the application starts. What agents call stands before agents start,
 * and what starts agents comes last but for the doors through which others look in.
 */
export const START_ORDER = [
  'login environment',
  'peer helper',
  // Opens the database as well: without it nothing below makes sense.
  'installation',
  'chats',
  'hosts',
  'demo',
  'seats',
  'settings',
  'pause',
  'snapshots',
  'usage',
  'work control',
  'canvases',
  'terminals',
  'herdr',
  'canvas control',
  'kernel',
  'terminal control',
  'station control',
  'fleet',
  'web pages',
  'updates',
  'backups',
] as const

/** All that an installation without a window needs to be enrolled. Its next start knows what it is. */
export const ENROLMENT_START: readonly StartName[] = [
  'login environment',
  'peer helper',
  'installation',
  'station control',
]

/** In which order they end: first what runs for the operator, last what all the others stand on. */
export const END_ORDER = [
  'terminals',
  'canvas control',
  'fleet',
  'station control',
  'work control',
  'web pages',
  'chats',
  'herdr',
  'hosts',
  'adapters',
  'processes',
] as const

/** In which order the doctor report lists what it found. */
export const CHECK_ORDER = [
  'folder',
  'tavik',
  'codex',
  'canvases',
  'snapshots',
  'kernel',
  'region-rollup',
  'usage',
  'browser-profiles',
  'browser-readiness',
  'settings',
  'backups',
  'remote-hosts',
  'terminal',
  'station',
] as const

export type StartName = (typeof START_ORDER)[number]
export type EndName = (typeof END_ORDER)[number]
export type CheckName = (typeof CHECK_ORDER)[number]

export const inOrder = <Name extends string, Item extends { readonly name: Name }>(
  order: readonly Name[],
  items: readonly Item[],
): readonly Item[] => items.toSorted((a, b) => order.indexOf(a.name) - order.indexOf(b.name))
