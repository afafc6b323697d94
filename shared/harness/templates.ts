import type { HarnessId } from '../canvas/types.ts'

/** How one agent tool is started and what it can do. */
export interface ManagedTerminalTemplate {
  readonly harness: HarnessId
  readonly displayName: string
  /** The version of the tool that the options below were checked against. */
  readonly probedVersion: string
  readonly argvSpec: ArgvSpec
  /** How the worker doctrine gets in: A as a system prompt at the start, B as the first typed message. */
  readonly injectionSpec: {
    readonly tier: InjectionTier
    /** A session that goes on keeps the system prompt with which it began. */
    readonly isDeafOnResume?: true
  }
  readonly capabilityBadges: CapabilityBadges
  /** Offered in this order. */
  readonly efforts: readonly string[]
  readonly defaultPermissionMode?: string
}

export type InjectionTier = 'A' | 'B'

/** An option that the tool lacks is absent. */
interface ArgvSpec {
  readonly binary: string
  /** Words after the program's name, except where a subcommand resumes a session. */
  readonly prefix: readonly string[]
  readonly promptMode: 'positional' | 'flag-q'
  readonly resumeMode: 'flag' | 'subcommand'
  readonly modelFlag?: string
  readonly effortFlag?: string
  readonly effortConfigKey?: string
  readonly permissionModeFlag?: string
  readonly sessionIdFlag?: string
  readonly resumeFlag?: string
  readonly systemPromptFlag?: string
  readonly agentFlag?: string
  readonly profileFlag?: string
}

interface CapabilityBadges {
  readonly effortAtSpawn: boolean
  /** `pin`: the session's id is chosen before the start. */
  readonly sessionId: 'pin' | 'unavailable'
  readonly remote: boolean
  readonly requiresGitCwd: boolean
  readonly labels: readonly string[]
}

export const CLAUDE_TEMPLATE: ManagedTerminalTemplate = {
  harness: 'claude',
  displayName: 'Claude Code',
  probedVersion: '2.1.220',
  argvSpec: {
    binary: 'claude',
    prefix: [],
    promptMode: 'positional',
    resumeMode: 'flag',
    modelFlag: '--model',
    effortFlag: '--effort',
    permissionModeFlag: '--permission-mode',
    sessionIdFlag: '--session-id',
    resumeFlag: '--resume',
    systemPromptFlag: '--append-system-prompt',
  },
  injectionSpec: { tier: 'A' },
  capabilityBadges: {
    effortAtSpawn: true,
    sessionId: 'pin',
    remote: false,
    requiresGitCwd: false,
    labels: ['injection A', 'OSC + grid', 'effort', 'session pin'],
  },
  efforts: ['low', 'medium', 'high', 'xhigh', 'max', 'ultracode'],
  defaultPermissionMode: 'default',
}

export const CODEX_TEMPLATE: ManagedTerminalTemplate = {
  harness: 'codex',
  displayName: 'Codex',
  probedVersion: '0.145.0',
  argvSpec: {
    binary: 'codex',
    prefix: [],
    promptMode: 'positional',
    resumeMode: 'subcommand',
    modelFlag: '-m',
    effortConfigKey: 'model_reasoning_effort',
    permissionModeFlag: '-a',
  },
  injectionSpec: { tier: 'B' },
  capabilityBadges: {
    effortAtSpawn: true,
    sessionId: 'unavailable',
    remote: false,
    requiresGitCwd: false,
    labels: ['injection B', 'no hooks', 'effort', 'no cold resume'],
  },
  efforts: ['low', 'medium', 'high', 'xhigh', 'ultra'],
  defaultPermissionMode: 'on-request',
}

export const GROK_TEMPLATE: ManagedTerminalTemplate = {
  harness: 'grok',
  displayName: 'Grok',
  probedVersion: '0.2.x',
  argvSpec: {
    binary: 'grok',
    prefix: [],
    promptMode: 'positional',
    resumeMode: 'flag',
    modelFlag: '-m',
    effortFlag: '--reasoning-effort',
    permissionModeFlag: '--permission-mode',
    sessionIdFlag: '--session-id',
    resumeFlag: '-r',
    systemPromptFlag: '--rules',
    agentFlag: '--agent',
  },
  injectionSpec: { tier: 'A', isDeafOnResume: true },
  capabilityBadges: {
    effortAtSpawn: true,
    sessionId: 'pin',
    remote: false,
    requiresGitCwd: true,
    labels: ['injection A', 'OSC + grid', 'effort', 'session pin', 'git cwd'],
  },
  efforts: ['high', 'medium', 'low'],
  defaultPermissionMode: 'default',
}

export const HERMES_TEMPLATE: ManagedTerminalTemplate = {
  harness: 'hermes',
  displayName: 'Hermes',
  probedVersion: '2026-07',
  argvSpec: {
    binary: 'hermes',
    prefix: ['chat', '--tui'],
    promptMode: 'flag-q',
    resumeMode: 'flag',
    modelFlag: '-m',
    permissionModeFlag: '--yolo',
    resumeFlag: '-r',
    profileFlag: '--profile',
  },
  injectionSpec: { tier: 'B' },
  capabilityBadges: {
    effortAtSpawn: false,
    sessionId: 'unavailable',
    remote: true,
    requiresGitCwd: false,
    labels: ['injection B', 'OSC + grid', 'no effort flag', 'no cold resume', 'remote'],
  },
  efforts: [],
}

export const MANAGED_TERMINAL_TEMPLATES: { readonly [Id in HarnessId]: ManagedTerminalTemplate } = {
  claude: CLAUDE_TEMPLATE,
  codex: CODEX_TEMPLATE,
  grok: GROK_TEMPLATE,
  hermes: HERMES_TEMPLATE,
}

export const HARNESS_IDS = Object.keys(MANAGED_TERMINAL_TEMPLATES) as readonly HarnessId[]

export function isHarnessId(value: unknown): value is HarnessId {
  return (HARNESS_IDS as readonly unknown[]).includes(value)
}

export function templateFor(harness: HarnessId): ManagedTerminalTemplate {
  return MANAGED_TERMINAL_TEMPLATES[harness]
}

/** No caller yet: for a page that shows all tools side by side. */
export function allTemplates(): readonly ManagedTerminalTemplate[] {
  return HARNESS_IDS.map(templateFor)
}

export function resolveTemplate(harness: string | ManagedTerminalTemplate): ManagedTerminalTemplate {
  if (typeof harness !== 'string') return harness
  if (!isHarnessId(harness)) throw new Error(`unknown managed harness: ${harness}`)
  return templateFor(harness)
}
