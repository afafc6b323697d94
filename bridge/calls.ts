import type { BridgeContext } from '../shared/ipc/bridge-context.ts'
import { CALLS, type CallKey } from '../shared/ipc/channel-uses.ts'
import { IPC_CHANNELS } from '../shared/ipc/channels.ts'

const IPC_TIMEOUT_MS = 45_000
const USAGE_REFRESH_TIMEOUT_MS = 120_000
const AGENT_MESSAGE_TIMEOUT_MS = 200_000
/** For calls that wait for the operator in a native dialog, or for an agent at work. */
const NEVER = Infinity

const TIMEOUTS: { readonly [Key in CallKey]?: number } = {
  selectFolder: NEVER,
  stateBackupExport: NEVER,
  browserWipeProfile: NEVER,
  updateRestartAndInstall: NEVER,
  refreshUsage: USAGE_REFRESH_TIMEOUT_MS,
  agentMessage: AGENT_MESSAGE_TIMEOUT_MS,
  chatPrompt: NEVER,
  chatTurn: NEVER,
  hostsDeployRemote: 1_200_000,
  hostsConfigureRemote: 180_000,
  hostsRemove: 120_000,
  boxCreate: 300_000,
  boxPrepareSsh: 180_000,
  boxStop: 180_000,
  boxResume: 300_000,
  boxRemove: 120_000,
}

export type Call = (...args: unknown[]) => Promise<unknown>

export function createCalls(context: Pick<BridgeContext, 'invoke'>): Record<CallKey, Call> {
  const call =
    (key: CallKey): Call =>
    (...args) =>
      invoke(context, IPC_CHANNELS[key], TIMEOUTS[key] ?? IPC_TIMEOUT_MS, ...args)
  return Object.fromEntries(CALLS.map((key) => [key, call(key)])) as Record<CallKey, Call>
}

/** A late answer is dropped; the handler in the main process runs on. */
function invoke(
  context: Pick<BridgeContext, 'invoke'>,
  channel: string,
  timeoutMs: number,
  ...args: unknown[]
): Promise<unknown> {
  const reply = context.invoke(channel, ...args)
  if (timeoutMs === NEVER) return reply
  return new Promise((resolve, reject) => {
    const late = `orlend: backend did not respond (${channel}). Try restarting the app.`
    const timer = setTimeout(() => reject(new Error(late)), timeoutMs)
    reply.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}
