/** Every channel between the main process and the page. Neither side spells a channel name anywhere else. */
export const IPC_CHANNELS = {
  // Folders and the doctor report.
  doctor: 'framlet:doctor',
  selectFolder: 'framlet:select-folder',
  readDirectory: 'framlet:read-directory',
  probeCodex: 'framlet:probe-codex',
  tavikDryRun: 'framlet:tavik-dry-run',

  // Canvases.
  listCanvases: 'orlend:list-canvases',
  readCanvas: 'orlend:read-canvas',
  writeCanvas: 'orlend:write-canvas',
  createCanvas: 'orlend:create-canvas',
  deleteCanvas: 'orlend:delete-canvas',
  restoreCanvas: 'orlend:restore-canvas',
  exportDigest: 'orlend:export-digest',
  generatePortfolio: 'orlend:generate-portfolio',

  // Snapshots, usage, agents.
  getSnapshots: 'orlend:get-snapshots',
  refreshSnapshots: 'orlend:refresh-snapshots',
  getUsage: 'orlend:get-usage',
  refreshUsage: 'orlend:refresh-usage',
  agentIdentity: 'orlend:agent-identity',
  agentAvatar: 'orlend:agent-avatar',
  agentMessage: 'orlend:agent-message',

  // Kernel, factory pause, regions.
  getKernelState: 'orlend:get-kernel-state',
  factoryPauseState: 'orlend:factory-pause-state',
  factoryPauseSet: 'orlend:factory-pause-set',
  armRegion: 'orlend:arm-region',
  pulseRegion: 'orlend:pulse-region',
  regionRollups: 'orlend:region-rollups',

  // Work operations.
  workTasksInWork: 'orlend:work-tasks-in-work',
  workEndTasks: 'orlend:work-end-tasks',
  workTaskCreate: 'orlend:work-task-create',
  workTaskDescribe: 'orlend:work-task-describe',
  workTaskTransition: 'orlend:work-task-transition',
  workTaskRespond: 'orlend:work-task-respond',
  workTaskClaim: 'orlend:work-task-claim',
  workRequestResolve: 'orlend:work-request-resolve',
  workSent: 'orlend:work-sent',

  // Chat.
  chatOpen: 'orlend:chat-open',
  chatPrompt: 'orlend:chat-prompt',
  chatPermission: 'orlend:chat-permission',
  chatSetModel: 'orlend:chat-set-model',
  chatClose: 'orlend:chat-close',
  chatBeginNodeDelete: 'orlend:chat-begin-node-delete',
  chatFinishNodeDelete: 'orlend:chat-finish-node-delete',

  // Herdr.
  herdrHosts: 'orlend:herdr-hosts',
  herdrEnsureServer: 'orlend:herdr-ensure-server',
  herdrListSessions: 'orlend:herdr-list-sessions',
  herdrListWorkspaces: 'orlend:herdr-list-workspaces',
  herdrListTabs: 'orlend:herdr-list-tabs',
  herdrListPanes: 'orlend:herdr-list-panes',
  herdrListAgents: 'orlend:herdr-list-agents',
  herdrGetMeta: 'orlend:herdr-get-meta',
  herdrMarkPaneSeen: 'orlend:herdr-mark-pane-seen',
  herdrCreateWorkspace: 'orlend:herdr-create-workspace',
  herdrCreateTab: 'orlend:herdr-create-tab',
  herdrCreatePane: 'orlend:herdr-create-pane',
  herdrKillPane: 'orlend:herdr-kill-pane',
  herdrKillTab: 'orlend:herdr-kill-tab',
  herdrMirrorState: 'orlend:herdr-mirror-state',
  herdrStreamOpen: 'orlend:herdr-stream-open',
  herdrStreamInput: 'orlend:herdr-stream-input',
  herdrStreamPasteImage: 'orlend:herdr-stream-paste-image',
  herdrStreamResize: 'orlend:herdr-stream-resize',
  herdrStreamScroll: 'orlend:herdr-stream-scroll',
  herdrStreamClose: 'orlend:herdr-stream-close',
  herdrObserveTouch: 'orlend:herdr-observe-touch',
  herdrObserveRetained: 'orlend:herdr-observe-retained',
  herdrServiceMapGet: 'orlend:herdr-service-map-get',
  herdrServiceMapProbe: 'orlend:herdr-service-map-probe',
  herdrServeCatalogGet: 'orlend:herdr-serve-catalog-get',
  herdrServeCatalogRefresh: 'orlend:herdr-serve-catalog-refresh',

  // Terminals.
  terminalList: 'orlend:terminal-list',
  terminalCreate: 'orlend:terminal-create',
  terminalGet: 'orlend:terminal-get',
  terminalKill: 'orlend:terminal-kill',
  terminalBindCanvas: 'orlend:terminal-bind-canvas',
  terminalAttach: 'orlend:terminal-attach',
  terminalRelease: 'orlend:terminal-release',
  terminalWrite: 'orlend:terminal-write',
  terminalResize: 'orlend:terminal-resize',
  managedTerminalModels: 'orlend:managed-terminal-models',
  managedTerminalProfiles: 'orlend:managed-terminal-profiles',

  // Demo.
  demoState: 'orlend:demo-state',
  demoCommand: 'orlend:demo-command',
  demoWriteEdl: 'orlend:demo-write-edl',

  // Settings and state backups.
  settingsGet: 'orlend:settings-get',
  settingsPatch: 'orlend:settings-patch',
  settingsSetStationTopology: 'orlend:settings-set-station-topology',
  settingsReset: 'orlend:settings-reset',
  stateBackupsList: 'orlend:state-backups-list',
  stateBackupExport: 'orlend:state-backup-export',
  loginItemGet: 'orlend:login-item-get',
  loginItemSet: 'orlend:login-item-set',

  // Browser sessions and profiles.
  browserProfiles: 'orlend:browser-profiles',
  browserOpen: 'orlend:browser-open',
  browserClose: 'orlend:browser-close',
  browserStop: 'orlend:browser-stop',
  browserWipeProfile: 'orlend:browser-wipe-profile',
  browserSessionState: 'orlend:browser-session-state',
  browserSessionList: 'orlend:browser-session-list',
  browserSetBounds: 'orlend:browser-set-bounds',
  browserSurfaceConfig: 'orlend:browser-surface-config',
  browserOverview: 'orlend:browser-overview',
  browserPicture: 'orlend:browser-picture',

  // Hosts and Box machines.
  hostsList: 'orlend:hosts-list',
  hostsDiscoverPeers: 'orlend:hosts-discover-peers',
  hostsUpsert: 'orlend:hosts-upsert',
  hostsRemovalQuestion: 'orlend:hosts-removal-question',
  hostsRemove: 'orlend:hosts-remove',
  hostsTest: 'orlend:hosts-test',
  hostsConfigureRemote: 'orlend:hosts-configure-remote',
  hostsDeployRemote: 'orlend:hosts-deploy-remote',
  hostsDeployCapabilities: 'orlend:hosts-deploy-capabilities',
  machineLinks: 'orlend:machine-links',
  boxAvailability: 'orlend:box-availability',
  boxListOwned: 'orlend:box-list-owned',
  boxCreate: 'orlend:box-create',
  boxRefresh: 'orlend:box-refresh',
  boxPrepareSsh: 'orlend:box-prepare-ssh',
  boxStop: 'orlend:box-stop',
  boxResume: 'orlend:box-resume',

  // Application update.
  updateGetState: 'orlend:update-get-state',
  updateCheck: 'orlend:update-check',
  updateRestartAndInstall: 'orlend:update-restart-and-install',

  // Pushed by the main process.
  rendererSurfaceChallenge: 'orlend:renderer-surface-challenge',
  nodeRefOpened: 'orlend:node-ref-opened',
  canvasFlushRequested: 'orlend:canvas-flush-requested',
  canvasQuiesceAndFlushRequested: 'orlend:canvas-quiesce-and-flush-requested',
  updateStateChanged: 'orlend:update-state-changed',
  canvasChanged: 'orlend:canvas-changed',
  snapshotsChanged: 'orlend:snapshots-changed',
  usageChanged: 'orlend:usage-changed',
  kernelChanged: 'orlend:kernel-changed',
  factoryPauseChanged: 'orlend:factory-pause-changed',
  agentSeatStateChanged: 'orlend:agent-seat-state-changed',
  machineLinksChanged: 'orlend:machine-links-changed',
  settingsChanged: 'orlend:settings-changed',
  chatEvent: 'orlend:chat-event',
  herdrStreamEvent: 'orlend:herdr-stream-event',
  herdrMirrorEvent: 'orlend:herdr-mirror-event',
  herdrServiceMapEvent: 'orlend:herdr-service-map-event',
  terminalEvent: 'orlend:terminal-event',
  browserSessionChanged: 'orlend:browser-session-changed',
  browserOverviewChanged: 'orlend:browser-overview-changed',

  // Sent one way by the bridge.
  rendererSurfaceReady: 'orlend:renderer-surface-ready',
  nodeRefOpenedAck: 'orlend:node-ref-opened-ack',
  canvasFlushComplete: 'orlend:canvas-flush-complete',
  canvasQuiesceAndFlushStarted: 'orlend:canvas-quiesce-and-flush-started',
  canvasQuiesceAndFlushComplete: 'orlend:canvas-quiesce-and-flush-complete',

  // Reserved: nothing answers or sends it.
  terminalShutdown: 'orlend:terminal-shutdown',
} as const

/**
 * The union holds the keys of the map, such as 'doctor', and not the channel strings, such as
 * 'framlet:doctor'. The lists in channel-uses.ts are checked against it, so renaming or removing a
 * key that they name stops them from compiling. Adding a key raises no such error: whatever is in
 * none of those lists counts as a `CallKey` and appears in `CALLS` at run time. A new push or
 * handshake therefore has to be entered there too; the group comments inside the map have no
 * effect on how a key is sorted.
 */
export type ChannelKey = keyof typeof IPC_CHANNELS
