export interface LiveWorkSnapshot {
  readonly armedRegionCount: number
  readonly scheduledTimerCount: number
  readonly attachedHerdrStreamCount: number
  readonly localTerminalSessionCount: number
}

export interface LiveWorkInput {
  /** Keys are a canvas name, `::` and a node id. */
  readonly armed: ReadonlyMap<string, boolean>
  readonly nextFire: ReadonlyMap<string, unknown>
  readonly attachedHerdrStreams: number
  readonly localTerminalSessions: number
}

export const QUIT_CONFIRM_ACCEPT_INDEX = 1

const canvasOf = (key: string) => key.split('::', 1)[0]!
const wholeNumber = (value: number) => Math.max(0, Math.trunc(value) || 0)

export function assessLiveWork(input: LiveWorkInput): LiveWorkSnapshot {
  const armed = [...input.armed].filter(([, on]) => on === true).map(([key]) => key)
  const armedCanvases = new Set(armed.map(canvasOf))
  return {
    armedRegionCount: armed.length,
    scheduledTimerCount: [...input.nextFire.keys()].filter((key) => armedCanvases.has(canvasOf(key))).length,
    attachedHerdrStreamCount: wholeNumber(input.attachedHerdrStreams),
    localTerminalSessionCount: wholeNumber(input.localTerminalSessions),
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
      '',
      'Survives quit:',
      '• Herdr panes and sessions detach and keep running on the host — they are never killed.',
    ].join('\n'),
    buttons: ['Cancel', 'Quit'],
    defaultId: 0,
    cancelId: 0,
    noLink: true,
  }
}

function counted(count: number, what: string, more = ''): string | undefined {
  return count > 0 ? `• ${count} ${what}${count === 1 ? '' : 's'}${more}` : undefined
}
