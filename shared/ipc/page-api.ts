import type { CanvasDoc, HarnessId, NodeRef } from '../canvas/types.ts'
import type {
  SettingsOpResult,
  SettingsPatch,
  SettingsSectionKey,
  Settings,
  StationPatch,
} from '../settings/types.ts'
import type { Artifact, Message, Task, WorkMetadata, TaskState } from '../work/types.ts'
import type {
  DirectoryEntry,
  DoctorReport,
  DoctorResult,
  LoginItemResult,
  SelectedFolder,
  StateRecoveryExportResult,
  StateRecoveryListResult,
  UpdateStatus,
} from './records/application.ts'
import type {
  BrowserBounds,
  BrowserOverview,
  BrowserProfileRow,
  BrowserResult,
  BrowserSessionInfo,
  BrowserStopReceipt,
  BrowserSurfaceConfig,
  BrowserWipeReceipt,
} from './records/browser.ts'
import type {
  CanvasDigest,
  CanvasNews,
  CanvasRead,
  CanvasSummary,
  KnownCanvas,
  SentWork,
  WorkCallAnswer,
  WorkEndResult,
  WorkPlace,
} from './records/canvas.ts'
import type {
  AgentIdentity,
  AgentMessageResult,
  ChatEvent,
  ChatHistory,
  ChatOpenResult,
  ChatPromptResult,
  ChatResult,
  NodeDeleteLease,
  NodeDeleteResource,
} from './records/chat.ts'
import type { DemoCommand, DemoCommandResult, DemoEdl, DemoEdlResult, DemoState } from './records/demo.ts'
import type {
  IdentityHint,
  KernelSnapshot,
  PauseChange,
  PauseScope,
  PauseSetResult,
  PauseState,
  PulseOptions,
  RegionRollup,
  SnapshotState,
} from './records/factory.ts'
import type {
  HerdrCreated,
  HerdrHost,
  HerdrMirrorEvent,
  HerdrMirrorState,
  HerdrPaneMeta,
  HerdrPaneRow,
  HerdrPasteResult,
  HerdrOpResult,
  HerdrRetainedFrames,
  HerdrScrollPoint,
  HerdrServeCatalog,
  HerdrServiceProjection,
  HerdrSession,
  HerdrSessionRow,
  HerdrStreamEvent,
  HerdrStreamInput,
  HerdrStreamOpenResult,
  HerdrStreamResult,
  HerdrTabRow,
  HerdrTerminalInput,
  HerdrWorkspaceRow,
} from './records/herdr.ts'
import type {
  BoxAvailability,
  BoxListResult,
  BoxRemoval,
  BoxResult,
  DeployCapabilities,
  DiscoveredPeers,
  HostConfigureResult,
  HostDeployInput,
  HostDeployResult,
  HostsResult,
  HostConnectionResult,
  MachineLink,
  RemoteHost,
} from './records/hosts.ts'
import type {
  ManagedModelList,
  ManagedProfileList,
  SeatStateEvent,
  SessionSummary,
  TerminalAttachInput,
  TerminalAttachResult,
  TerminalCreateInput,
  TermHostEvent,
} from './records/terminal.ts'
import type { UsageState } from './records/usage.ts'

/** The page's global `framlet`. */
export interface FramletApi {
  doctor(): Promise<DoctorReport>
  /** null when the operator chose nothing. */
  selectFolder(): Promise<SelectedFolder | null>
  readDirectory(path: string): Promise<readonly DirectoryEntry[]>
  probeCodex(): Promise<DoctorResult>
  tavikDryRun(): Promise<DoctorResult>
}

/** The page's global `orlend`: everything that the page may ask of the main process. */
export interface OrlendRendererApi
  extends
    CanvasApi,
    WorkApi,
    SentWorkApi,
    WorkContentsApi,
    SnapshotsApi,
    UsageApi,
    KernelApi,
    PauseApi,
    WindowApi,
    SettingsApi,
    UpdateApi,
    FleetApi,
    ChatApi,
    HerdrApi,
    TerminalApi,
    SeatApi,
    BrowserApi,
    DemoApi {}

export type Unsubscribe = () => void
export type Listener<Payload> = (payload: Payload) => void

export interface OpenedNodeRef extends NodeRef {
  readonly ref: string
}

export interface QuiesceOutcome {
  readonly ok: boolean
  readonly quiesced: boolean
}

export interface CanvasApi {
  listCanvases(): Promise<readonly CanvasSummary[]>
  readCanvas(name: string): Promise<CanvasRead>
  /** Answers nothing when the canvas and its work are still as the page knows them, and else what changed if it can. */
  readCanvas(name: string, known: KnownCanvas | undefined): Promise<CanvasRead | CanvasNews | undefined>
  /** Without an expected revision the write is unconditional. */
  writeCanvas(name: string, doc: CanvasDoc, expectedRevision?: string): Promise<{ readonly revision: string }>
  createCanvas(name: string): Promise<CanvasRead>
  deleteCanvas(name: string): Promise<{ readonly name: string }>
  /** A damaged canvas goes on from what it shows. */
  restoreCanvas(name: string): Promise<void>
  exportDigest(name: string): Promise<CanvasDigest>
  generatePortfolio(name: string, options?: { readonly all?: boolean }): Promise<CanvasRead>
  onCanvasChanged(listener: Listener<string>): Unsubscribe
  regionRollups(name: string): Promise<readonly RegionRollup[]>
}

export interface WorkApi {
  /** The titles of the tasks that agents have there. */
  workTasksInWork(place: WorkPlace): Promise<readonly string[]>
  /** Cancels them. Answers once every owner has confirmed it, and only then the place may be deleted. */
  workEndTasks(place: WorkPlace): Promise<WorkEndResult>
  workTaskCreate(
    canvas: string,
    nodeId: string,
    brief: string,
    metadata?: WorkMetadata,
    reason?: string,
  ): Promise<WorkCallAnswer>
  workTaskDescribe(canvas: string, nodeId: string, taskId: string, brief: string): Promise<WorkCallAnswer>
  workTaskTransition(
    canvas: string,
    nodeId: string,
    taskId: string,
    state: TaskState,
    note?: string,
  ): Promise<WorkCallAnswer>
  workTaskRespond(
    canvas: string,
    nodeId: string,
    taskId: string,
    responseText: string,
    disposition: TaskState,
    /** What the answer is about, by its `questionId`: it must not reach the next question. */
    question?: string,
  ): Promise<WorkCallAnswer>
  /** `actor` is the node id of the claiming agent. */
  workTaskClaim(canvas: string, nodeId: string, taskId: string, actor: string): Promise<WorkCallAnswer>
  workRequestResolve(
    canvas: string,
    nodeId: string,
    requestId: string,
    responseText: string,
    disposition: TaskState,
  ): Promise<WorkCallAnswer>
}

export interface SentWorkApi {
  /**
   * What the operator has asked of other machines and they have not done yet, with what they have refused, if asked for:
   * all but what was told, by the ids that it had here.
   */
  workSent(toldRefusals?: readonly string[]): Promise<readonly SentWork[]>
}

/** What canvases do not carry to the page: it asks when the operator opens an item. */
export interface WorkContentsApi {
  /** A task or request with all that was said about it. Finished ones are listed without. */
  workTask(canvas: string, nodeId: string, taskId: string): Promise<Task | undefined>
  /** A result with its contents. */
  workArtifact(canvas: string, nodeId: string, artifactId: string): Promise<Artifact | undefined>
  /** A letter to an agent. Of a long one the canvas has only the beginning. */
  workMail(canvas: string, nodeId: string, messageId: string): Promise<Message | undefined>
}

export interface SnapshotsApi {
  getSnapshots(): Promise<SnapshotState>
  refreshSnapshots(hints: readonly IdentityHint[]): Promise<SnapshotState>
  onSnapshotsChanged(listener: Listener<SnapshotState>): Unsubscribe
}

export interface UsageApi {
  getUsage(): Promise<UsageState>
  refreshUsage(): Promise<UsageState>
  onUsageChanged(listener: Listener<UsageState>): Unsubscribe
}

export interface KernelApi {
  getKernelState(): Promise<KernelSnapshot>
  onKernelChanged(listener: Listener<KernelSnapshot>): Unsubscribe
  armRegion(
    canvasName: string,
    regionId: string,
    armed: boolean,
  ): Promise<{ readonly ok: true } | { readonly ok: false; readonly error: string }>
  pulseRegion(canvasName: string, regionId: string, opts?: PulseOptions): Promise<void>
}

export interface PauseApi {
  factoryPauseState(canvas: string): Promise<PauseState>
  factoryPauseSet(canvas: string, scope: PauseScope, paused: boolean): Promise<PauseSetResult>
  onFactoryPauseChanged(listener: Listener<PauseChange>): Unsubscribe
}

/** The page and the window that it stands in. */
interface WindowApi {
  /** The operating system: "darwin" or "linux". */
  readonly platform: string
  /** Says that the page's interface stands. */
  rendererSurfaceReady(): void

  /** Each of these three keeps one listener. The main process learns whether it succeeded. */
  onNodeRefOpened(listener: (opened: OpenedNodeRef) => Promise<unknown>): Unsubscribe
  onCanvasFlushRequested(listener: () => Promise<unknown>): Unsubscribe
  /** Call `acknowledgeQuiesced` as soon as no further canvas edits are accepted. */
  onCanvasQuiesceAndFlushRequested(
    listener: (acknowledgeQuiesced: () => void) => Promise<QuiesceOutcome>,
  ): Unsubscribe
}

export interface UpdateApi {
  updateGetState(): Promise<UpdateStatus>
  updateCheck(): Promise<UpdateStatus>
  updateRestartAndInstall(): Promise<UpdateStatus>
  onUpdateStateChanged(listener: Listener<UpdateStatus>): Unsubscribe
}

export interface SettingsApi {
  settingsGet(): Promise<SettingsOpResult>
  settingsPatch(patch: SettingsPatch): Promise<SettingsOpResult>
  settingsSetStationTopology(station: StationPatch): Promise<SettingsOpResult>
  /** Without a section everything but the station is reset. */
  settingsReset(section?: SettingsSectionKey | ''): Promise<SettingsOpResult>
  onSettingsChanged(listener: Listener<Settings>): Unsubscribe
  stateBackupsList(): Promise<StateRecoveryListResult>
  stateBackupExport(id: string): Promise<StateRecoveryExportResult>
  loginItemGet(): Promise<LoginItemResult>
  loginItemSet(openAtLogin: boolean): Promise<LoginItemResult>
}

export interface FleetApi {
  hostsList(): Promise<HostsResult>
  hostsDiscoverPeers(): Promise<DiscoveredPeers>
  hostsUpsert(host: RemoteHost): Promise<HostsResult>
  /** What the operator has to know before. */
  hostsRemovalQuestion(id: string): Promise<string>
  hostsRemove(id: string): Promise<HostsResult>
  /** Agents of the machine work with cards that are missing here: these come back, or what has none ends. */
  hostsSettleLostCards(id: string, answer: 'bring-back' | 'end'): Promise<HostsResult>
  /**
   * Whether the machine answers. One that has refused the operator's keys is tried again only when he wants to know, not
   * when the page looks by itself.
   */
  hostsTest(id: string, byItself?: boolean): Promise<HostConnectionResult>
  hostsConfigureRemote(id: string, anew?: boolean): Promise<HostConfigureResult>
  hostsDeployRemote(input: HostDeployInput): Promise<HostDeployResult>
  hostsDeployCapabilities(): Promise<DeployCapabilities>
  machineLinks(): Promise<readonly MachineLink[]>
  onMachineLinksChanged(listener: Listener<readonly MachineLink[]>): Unsubscribe
  boxAvailability(): Promise<BoxAvailability>
  boxListOwned(): Promise<BoxListResult>
  boxCreate(): Promise<BoxResult>
  boxRefresh(boxId: string): Promise<BoxResult>
  boxPrepareSsh(boxId: string): Promise<BoxResult>
  boxStop(boxId: string): Promise<BoxResult>
  boxResume(boxId: string): Promise<BoxResult>
  /** For one that is stopped, or that its provider does not know any more. Asks before it does anything. */
  boxRemove(boxId: string, isSure?: boolean): Promise<BoxRemoval>
}

export interface ChatApi {
  agentIdentity(key: string): Promise<AgentIdentity | null>
  /** A data URI. */
  agentAvatar(key: string): Promise<string | null>
  agentMessage(key: string, text: string): Promise<AgentMessageResult>
  /** By agent key. */
  chatsRunning(): Promise<readonly string[]>
  /** What was said with an agent that has ended, as long as it has not come back. */
  chatRecall(agentKey: string): Promise<ChatHistory | undefined>
  chatOpen(agentKey: string, resumeSessionId?: string): Promise<ChatOpenResult>
  chatPrompt(agentKey: string, text: string, contextBlocks?: readonly string[]): Promise<ChatPromptResult>
  /** How the prompt ends that the agent works on, for a page that has not sent it. */
  chatTurn(agentKey: string): Promise<ChatPromptResult>
  chatPermission(agentKey: string, requestId: string, optionId: string): Promise<{ readonly ok: boolean }>
  chatSetModel(agentKey: string, modelId: string): Promise<ChatResult>
  chatClose(agentKey: string): Promise<{ readonly ok: boolean; readonly clean: boolean }>
  chatBeginNodeDelete(resources: readonly NodeDeleteResource[]): Promise<NodeDeleteLease>
  chatFinishNodeDelete(leaseId: string, outcome: 'committed' | 'aborted'): Promise<ChatResult>
  onChatEvent(listener: Listener<ChatEvent>): Unsubscribe
}

export interface HerdrApi {
  herdrHosts(): Promise<readonly HerdrHost[]>
  herdrEnsureServer(
    hostId: string,
    session: HerdrSession,
  ): Promise<HerdrOpResult<{ readonly running: true; readonly started: boolean }>>
  herdrListSessions(hostId: string): Promise<HerdrOpResult<readonly HerdrSessionRow[]>>
  herdrListWorkspaces(
    hostId: string,
    session: HerdrSession,
  ): Promise<HerdrOpResult<readonly HerdrWorkspaceRow[]>>
  herdrListTabs(
    hostId: string,
    session: HerdrSession,
    workspaceId?: string,
  ): Promise<HerdrOpResult<readonly HerdrTabRow[]>>
  herdrListPanes(
    hostId: string,
    session: HerdrSession,
    workspaceId?: string,
  ): Promise<HerdrOpResult<readonly HerdrPaneRow[]>>
  herdrListAgents(hostId: string, session: HerdrSession): Promise<HerdrOpResult<readonly HerdrPaneRow[]>>
  herdrGetMeta(hostId: string, session: HerdrSession, paneId: string): Promise<HerdrOpResult<HerdrPaneMeta>>
  herdrServiceMapGet(
    hostId: string,
    session: HerdrSession,
    paneId: string,
  ): Promise<HerdrOpResult<HerdrServiceProjection | null>>
  herdrServiceMapProbe(
    hostId: string,
    session: HerdrSession,
    paneId: string,
  ): Promise<HerdrOpResult<HerdrServiceProjection>>
  onHerdrServiceMapEvent(listener: Listener<HerdrServiceProjection>): Unsubscribe
  herdrServeCatalogGet(hostId: string): Promise<HerdrOpResult<HerdrServeCatalog>>
  herdrServeCatalogRefresh(hostId: string): Promise<HerdrOpResult<HerdrServeCatalog>>
  herdrMarkPaneSeen(
    hostId: string,
    session: HerdrSession,
    paneId: string,
  ): Promise<HerdrOpResult<{ readonly paneId: string; readonly agentStatus?: string }>>
  herdrCreateWorkspace(
    hostId: string,
    session: HerdrSession,
    input: { readonly cwd: string; readonly label?: string },
  ): Promise<HerdrOpResult<HerdrCreated>>
  herdrCreateTab(
    hostId: string,
    session: HerdrSession,
    input: { readonly workspaceId: string; readonly label?: string },
  ): Promise<HerdrOpResult<HerdrCreated>>
  herdrCreatePane(
    hostId: string,
    session: HerdrSession,
    input: { readonly paneId?: string; readonly direction?: string; readonly cwd?: string },
  ): Promise<HerdrOpResult<HerdrCreated>>
  herdrKillPane(
    hostId: string,
    session: HerdrSession,
    paneId: string,
  ): Promise<HerdrOpResult<{ readonly closed: true }>>
  herdrKillTab(
    hostId: string,
    session: HerdrSession,
    tabId: string,
  ): Promise<HerdrOpResult<{ readonly closed: true }>>
  herdrStreamOpen(input: HerdrStreamInput): Promise<HerdrStreamOpenResult>
  herdrStreamInput(streamId: string, dataBase64: string): Promise<HerdrStreamResult>
  herdrStreamPasteImage(streamId: string, extension: string, dataBase64: string): Promise<HerdrPasteResult>
  herdrStreamResize(streamId: string, cols: number, rows: number): Promise<HerdrStreamResult>
  herdrStreamScroll(streamId: string, delta: number, at?: HerdrScrollPoint): Promise<HerdrStreamResult>
  herdrStreamClose(streamId: string): Promise<HerdrStreamResult>
  onHerdrStreamEvent(listener: Listener<HerdrStreamEvent>): Unsubscribe
  herdrObserveTouch(input: HerdrTerminalInput): Promise<{ readonly pooled: boolean }>
  herdrObserveRetained(terminalId: string): Promise<HerdrRetainedFrames>
  herdrMirrorState(): Promise<readonly HerdrMirrorState[]>
  onHerdrMirrorEvent(listener: Listener<HerdrMirrorEvent>): Unsubscribe
}

export interface TerminalApi {
  /** "*" or "all" lists every host. */
  terminalList(hostId?: string): Promise<readonly SessionSummary[]>
  /** Fails with a message that says why the terminal could not be opened. */
  terminalCreate(input: TerminalCreateInput): Promise<SessionSummary>
  terminalGet(bindingId: string, hostId?: string): Promise<SessionSummary | null | undefined>
  terminalKill(bindingId: string, hostId?: string): Promise<boolean>
  terminalBindCanvas(bindingId: string, ref: NodeRef, hostId?: string): Promise<void>
  terminalAttach(input: TerminalAttachInput): Promise<TerminalAttachResult>
  terminalRelease(leaseId: string): Promise<boolean>
  /** false when the lease is not this page's, or no longer in control. */
  terminalWrite(leaseId: string, data: string, encoding?: 'utf8' | 'base64'): Promise<boolean>
  terminalResize(leaseId: string, cols: number, rows: number): Promise<boolean>
  onTerminalEvent(listener: Listener<TermHostEvent>): Unsubscribe
}

export interface SeatApi {
  managedTerminalModels(harness: HarnessId): Promise<ManagedModelList>
  managedTerminalProfiles(): Promise<ManagedProfileList>
  onAgentSeatStateChanged(listener: Listener<SeatStateEvent>): Unsubscribe
}

export interface BrowserApi {
  browserProfiles(): Promise<BrowserResult<readonly BrowserProfileRow[]>>
  browserSurfaceConfig(): Promise<BrowserResult<BrowserSurfaceConfig>>
  browserOpen(input: { readonly ref: string }): Promise<BrowserResult<BrowserSessionInfo>>
  browserClose(sessionId: string): Promise<BrowserResult<BrowserSessionInfo>>
  browserStop(sessionId: string): Promise<BrowserResult<BrowserStopReceipt>>
  /** `confirmation` repeats the profile's id. */
  browserWipeProfile(input: {
    readonly profileId: string
    readonly confirmation: string
  }): Promise<BrowserResult<BrowserWipeReceipt>>
  browserSessionState(sessionId: string): Promise<BrowserResult<BrowserSessionInfo>>
  browserSessionList(): Promise<BrowserResult<readonly BrowserSessionInfo[]>>
  browserSetBounds(sessionId: string, bounds: BrowserBounds): Promise<BrowserResult<BrowserSessionInfo>>
  browserOverview(): Promise<BrowserOverview>
  /** Whether an address leads to this machine or into a private network, where no page can go. */
  browserIsPrivate(url: string): Promise<boolean>
  /** A picture of the public web, as an address that holds all of it. */
  browserPicture(url: string): Promise<string | null>
  onBrowserSessionChanged(listener: Listener<BrowserSessionInfo>): Unsubscribe
  onBrowserOverviewChanged(listener: Listener<BrowserOverview>): Unsubscribe
}

export interface DemoApi {
  demoState(): Promise<DemoState>
  demoCommand(command: DemoCommand): Promise<DemoCommandResult>
  demoWriteEdl(edl: DemoEdl): Promise<DemoEdlResult>
}
