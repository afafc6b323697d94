/*
 * Gives the page fixed replies to calls whose services are still to come. A table maps call keys
 * to replies, either an empty result or a refusal, and answerForAbsentServices registers one
 * handler for each entry. Two further calls get handlers that throw. Nothing is looked up or
 * stored, and the arguments of a call are ignored.
 */
import type { Channels } from '../../platform/index.ts'
import type { CallKey } from '../../shared/ipc/channel-uses.ts'
import { IPC_CHANNELS } from '../../shared/ipc/channels.ts'
import type { OrlendRendererApi } from '../../shared/ipc/page-api.ts'

/**
 * Each reply is checked against the awaited result of the page's own method, so a change to that
 * method's result type shows up here as a type error. The keys are optional, which lets a line be
 * taken out once a service answers for itself.
 */
type Answers = {
  readonly [Key in CallKey & keyof OrlendRendererApi]?: Awaited<ReturnType<OrlendRendererApi[Key]>>
}

const message = 'This version of Orlend cannot do that yet.'
/**
 * The refusals differ because the calls expect different shapes: some only an error text, others a
 * code with a message. "as const" keeps false and the codes as literal types, which the result
 * types can require.
 */
const refused = { ok: false, error: message } as const
const noWork = { ok: false, code: 'invalid', message } as const
const noHerdr = { ok: false, code: 'missing', message } as const
const noBrowser = { ok: false, code: 'unsupported_capability', message } as const
const noHosts = { ok: false, code: 'io', message } as const
const noBox = { ok: false, code: 'unavailable', message } as const
/**
 * A function, because the running version is known only when the handlers are registered. It
 * reports an idle updater with nothing to install.
 */
const noUpdates = (currentVersion: string) => ({ phase: 'idle', currentVersion, canInstall: false }) as const

/**
 * What the page is told about services that are still to come: nothing known, or a refusal in the form that it
 * understands. A service that arrives registers its own handlers and takes its lines from here.
 */
const answers = (version: string): Answers => ({
  getSnapshots: { bundles: [] },
  refreshSnapshots: { bundles: [] },
  agentIdentity: null,
  agentAvatar: null,
  agentMessage: refused,

  getKernelState: { canvases: {}, pulseLog: [] },
  factoryPauseState: { playing: false, everPlayed: false, pausedNodes: [], pausedRegions: [] },
  factoryPauseSet: refused,
  armRegion: refused,

  workTaskCreate: noWork,
  workTaskDescribe: noWork,
  workTaskTransition: noWork,
  workTaskRespond: noWork,
  workTaskClaim: noWork,
  workRequestResolve: noWork,

  chatOpen: refused,
  chatPrompt: refused,
  chatPermission: { ok: false },
  chatSetModel: refused,
  chatClose: { ok: true, clean: true },
  chatBeginNodeDelete: refused,
  chatFinishNodeDelete: refused,

  herdrHosts: [],
  herdrEnsureServer: noHerdr,
  herdrListSessions: noHerdr,
  herdrListWorkspaces: noHerdr,
  herdrListTabs: noHerdr,
  herdrListPanes: noHerdr,
  herdrListAgents: noHerdr,
  herdrGetMeta: noHerdr,
  herdrMarkPaneSeen: noHerdr,
  herdrCreateWorkspace: noHerdr,
  herdrCreateTab: noHerdr,
  herdrCreatePane: noHerdr,
  herdrKillPane: noHerdr,
  herdrKillTab: noHerdr,
  herdrMirrorState: [],
  herdrStreamOpen: { ok: false, message },
  herdrStreamInput: refused,
  herdrStreamPasteImage: refused,
  herdrStreamResize: refused,
  herdrStreamScroll: refused,
  herdrStreamClose: { ok: true },
  herdrObserveTouch: { pooled: false },
  herdrServiceMapGet: noHerdr,
  herdrServiceMapProbe: noHerdr,
  herdrServeCatalogGet: noHerdr,
  herdrServeCatalogRefresh: noHerdr,

  demoState: { active: false, autoroll: false },
  demoCommand: refused,
  demoWriteEdl: refused,

  browserProfiles: { ok: true, data: [] },
  browserSurfaceConfig: noBrowser,
  browserOpen: noBrowser,
  browserClose: noBrowser,
  browserStop: noBrowser,
  browserWipeProfile: noBrowser,
  browserSessionState: noBrowser,
  browserSessionList: { ok: true, data: [] },
  browserSetBounds: noBrowser,

  hostsList: {
    ok: true,
    hosts: [
      {
        id: 'local',
        label: 'local',
        kind: 'local',
        capabilities: ['terminal', 'browser', 'herdr', 'hermes'],
      },
    ],
  },
  hostsDiscoverPeers: { ok: true, peers: [] },
  hostsUpsert: noHosts,
  hostsRemove: noHosts,
  hostsTest: { ok: false, detail: message },
  hostsConfigureRemote: { ok: false, detail: message },
  hostsDeployRemote: { ok: false, detail: message },
  hostsDeployCapabilities: noHosts,
  boxAvailability: { ok: false, available: false, authenticated: false, healthy: false, detail: message },
  boxListOwned: { ok: true, boxes: [] },
  boxCreate: noBox,
  boxRefresh: noBox,
  boxPrepareSsh: noBox,
  boxStop: noBox,
  boxResume: noBox,

  updateGetState: noUpdates(version),
  updateCheck: noUpdates(version),
  updateRestartAndInstall: noUpdates(version),
})

export function answerForAbsentServices(channels: Pick<Channels, 'handle'>, version: string): void {
  // The table is built once, so repeated calls are handed the same object and a handler must not
  // change it. Object.entries widens the keys to string, hence the cast.
  for (const [key, answer] of Object.entries(answers(version))) {
    channels.handle(IPC_CHANNELS[key as CallKey], () => answer)
  }
  // These two have no entry in the table, so they fail with the message instead of returning a
  // value. The error is thrown when the page calls, not during registration.
  for (const key of ['pulseRegion', 'herdrObserveRetained'] as const) {
    channels.handle(IPC_CHANNELS[key], () => {
      throw new Error(message)
    })
  }
}
