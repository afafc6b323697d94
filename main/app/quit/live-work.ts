/*
 * Adds up what the parts of the application report as running and words the question that comes
 * before a quit. The reports become one snapshot of plain counts; a quit asks only when one of
 * them is above zero, and the prompt is built from the same snapshot. No state is kept, so a
 * snapshot is only as fresh as its call.
 */
import type { LiveWork } from '../../base/subsystem.ts'

export interface LiveWorkSnapshot {
  readonly armedRegionCount: number
  readonly scheduledTimerCount: number
  readonly attachedHerdrStreamCount: number
  readonly localTerminalSessionCount: number
  readonly workingChatCount: number
}

/**
 * Index of 'Quit' in the prompt's buttons; reordering them must change this too.
 */
export const QUIT_CONFIRM_ACCEPT_INDEX = 1

/**
 * 'a::r1' gives 'a'; a key without '::' comes back whole.
 */
const canvasOf = (key: string) => key.split('::', 1)[0]!

export function assessLiveWork(work: readonly LiveWork[]): LiveWorkSnapshot {
  const armed = work.flatMap((part) => [...(part.armed ?? [])].filter(([, on]) => on).map(([key]) => key))
  const timers = work.flatMap((part) => [...(part.nextFire?.keys() ?? [])])
  // A timer counts only when its canvas has an armed region: with only a armed, 'a::alpha' counts
  // and 'b::beta' does not.
  const armedCanvases = new Set(armed.map(canvasOf))
  // Each part is cleaned before it is added: -1 gives 0, 2.9 gives 2, and NaN or a missing count
  // gives 0.
  const total = (count: (part: LiveWork) => number | undefined) =>
    work.reduce((sum, part) => sum + Math.max(0, Math.trunc(count(part) ?? 0) || 0), 0)
  return {
    armedRegionCount: armed.length,
    scheduledTimerCount: timers.filter((key) => armedCanvases.has(canvasOf(key))).length,
    attachedHerdrStreamCount: total((part) => part.attachedHerdrStreams),
    localTerminalSessionCount: total((part) => part.localTerminalSessions),
    workingChatCount: total((part) => part.workingChats),
  }
}

export const hasLiveWork = (snapshot: LiveWorkSnapshot): boolean =>
  Object.values(snapshot).some((count) => count > 0)

export function buildQuitConfirmPrompt(snapshot: LiveWorkSnapshot) {
  const lines = [
    counted(snapshot.armedRegionCount, 'armed region', ' (watchers + pulses)'),
    counted(snapshot.scheduledTimerCount, 'running timer'),
    counted(snapshot.attachedHerdrStreamCount, 'attached herdr surface'),
    counted(snapshot.localTerminalSessionCount, 'local terminal session'),
    counted(snapshot.workingChatCount, 'chat', ' in which an agent works'),
  ].filter((line) => line !== undefined)

  return {
    type: 'warning' as const,
    title: 'Quit Orlend Ruvoded?',
    message: 'Live work is present. Quit pauses the factory for this machine.',
    detail: [
      ...(lines.length > 0 ? lines : ['• live work']),
      '',
      'Pauses on quit:',
      '• Watchers, pulses, and kernel timers',
      '• Local control sockets',
      '',
      'Stops on quit:',
      '• Local terminal sessions (including detached sessions)',
      '• Agents that chat',
      '',
      'Survives quit:',
      '• Herdr panes and sessions detach and keep running on the host — they are never killed.',
    ].join('\n'),
    buttons: ['Cancel', 'Quit'],
    defaultId: 0,
    cancelId: 0,
  }
}

/**
 * Zero gives undefined, which the prompt filters out.
 */
function counted(count: number, what: string, more = ''): string | undefined {
  return count > 0 ? `• ${count} ${what}${count === 1 ? '' : 's'}${more}` : undefined
}
