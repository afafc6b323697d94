import { type ChannelKey, IPC_CHANNELS } from './channels.ts'

/** Events from the main process to the page. */
export const PUSHES = [
  'updateStateChanged',
  'canvasChanged',
  'snapshotsChanged',
  'usageChanged',
  'kernelChanged',
  'factoryPauseChanged',
  'agentSeatStateChanged',
  'machineLinksChanged',
  'settingsChanged',
  'chatEvent',
  'herdrStreamEvent',
  'herdrMirrorEvent',
  'herdrServiceMapEvent',
  'terminalEvent',
  'browserSessionChanged',
  'browserOverviewChanged',
] as const satisfies readonly ChannelKey[]

/** The messages of the four exchanges that the bridge answers for the page. */
const HANDSHAKES = [
  'rendererSurfaceChallenge',
  'rendererSurfaceReady',
  'nodeRefOpened',
  'nodeRefOpenedAck',
  'canvasFlushRequested',
  'canvasFlushComplete',
  'canvasQuiesceAndFlushRequested',
  'canvasQuiesceAndFlushStarted',
  'canvasQuiesceAndFlushComplete',
] as const satisfies readonly ChannelKey[]

const RESERVED = ['terminalShutdown'] as const satisfies readonly ChannelKey[]

export type PushKey = (typeof PUSHES)[number]
/** A call of the page that a handler of the main process answers. */
export type CallKey = Exclude<ChannelKey, PushKey | (typeof HANDSHAKES)[number] | (typeof RESERVED)[number]>

const notCalls: ReadonlySet<ChannelKey> = new Set([...PUSHES, ...HANDSHAKES, ...RESERVED])

export const CALLS = Object.keys(IPC_CHANNELS).filter(
  (key): key is CallKey => !notCalls.has(key as ChannelKey),
)
