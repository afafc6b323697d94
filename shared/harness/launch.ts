import type { DevevTerminalLaunch, HarnessId } from '../canvas/types.ts'
import { planManagedInjection } from './injection.ts'
import type { InjectionContext, InjectionPlan } from './injection.ts'
import { resolveTemplate, templateFor } from './templates.ts'
import type { ManagedTerminalTemplate } from './templates.ts'

export type Environment = { readonly [name: string]: string | undefined }

export interface ManagedLaunchChoices {
  readonly profile?: string
  readonly model?: string
  readonly effort?: string
  readonly permissionMode?: string
  /** The id that the new session is to have. */
  readonly sessionId?: string
  readonly resumeId?: string
  readonly agentFile?: string
  readonly systemPrompt?: string
  /** The first prompt. */
  readonly prompt?: string
  readonly cwd?: string
  readonly env?: Environment
  readonly injection?: InjectionContext
}

export interface ManagedLaunchPlan {
  readonly launch: DevevTerminalLaunch
  readonly injection: InjectionPlan
  /** To be typed into the seat once it is idle. */
  readonly firstTypedMessage?: string
}

/** The command line and the authored environment; the spawning host adds its own environment later. */
export function resolveManagedLaunchPlan(
  harness: string | ManagedTerminalTemplate,
  choices: ManagedLaunchChoices = {},
  ambient: Environment = {},
): ManagedLaunchPlan {
  const template = resolveTemplate(harness)
  const { choices: merged, plan } = applyInjectionChoices(template.harness, choices)
  const env = buildSpawnEnv(ambient, merged.env)
  const firstTypedMessage = firstMessageOf(template, plan, Boolean(merged.resumeId))
  return {
    launch: {
      kind: 'harness',
      argv: buildArgv(template, merged),
      ...(merged.cwd && { cwd: merged.cwd }),
      ...(Object.keys(env).length > 0 && { env }),
    },
    injection: plan,
    ...(firstTypedMessage && { firstTypedMessage }),
  }
}

function firstMessageOf(
  { injectionSpec }: ManagedTerminalTemplate,
  plan: InjectionPlan,
  isResumed: boolean,
): string | undefined {
  if (!plan.inject) return undefined
  if (plan.tier === 'B') return plan.firstTypedMessage
  return isResumed && injectionSpec.isDeafOnResume ? plan.systemPrompt : undefined
}

/** The launch that a canvas document keeps. */
export function resolveManagedLaunch(
  harness: string | ManagedTerminalTemplate,
  choices: ManagedLaunchChoices = {},
): DevevTerminalLaunch {
  return resolveManagedLaunchPlan(harness, choices).launch
}

/** A seat without work to do gets neither a system prompt nor an agent file, whatever the caller asked for. */
export function applyInjectionChoices(
  harness: HarnessId,
  choices: ManagedLaunchChoices,
): { readonly choices: ManagedLaunchChoices; readonly plan: InjectionPlan } {
  if (!choices.injection) {
    return { choices, plan: { inject: false, tier: templateFor(harness).injectionSpec.tier } }
  }
  const plan = planManagedInjection(harness, choices.injection)
  if (!plan.inject) return { choices: { ...choices, systemPrompt: undefined, agentFile: undefined }, plan }
  if (plan.tier === 'B' || choices.agentFile) return { choices, plan }
  return { choices: { ...choices, systemPrompt: plan.systemPrompt }, plan }
}

const YOLO_VALUES = ['yolo', 'true', '1', '--yolo']

/** Every value stays one argument: nothing is split, quoted or escaped. */
export function buildArgv(
  { argvSpec: spec, defaultPermissionMode }: ManagedTerminalTemplate,
  choices: ManagedLaunchChoices,
): string[] {
  const argv = [spec.binary]
  if (choices.resumeId && spec.resumeMode === 'subcommand') {
    argv.push('resume', choices.resumeId)
  } else {
    argv.push(...spec.prefix)
    if (choices.resumeId && spec.resumeFlag) argv.push(spec.resumeFlag, choices.resumeId)
  }
  pushFlag(argv, spec.profileFlag, choices.profile)
  pushFlag(argv, spec.modelFlag, choices.model)
  if (choices.effort && spec.effortConfigKey) {
    argv.push('-c', `${spec.effortConfigKey}=${JSON.stringify(choices.effort)}`)
  } else {
    pushFlag(argv, spec.effortFlag, choices.effort)
  }
  const permission = choices.permissionMode ?? defaultPermissionMode
  if (spec.permissionModeFlag !== '--yolo') pushFlag(argv, spec.permissionModeFlag, permission)
  else if (permission && YOLO_VALUES.includes(permission)) argv.push('--yolo')
  pushFlag(argv, spec.sessionIdFlag, choices.sessionId)
  if (choices.agentFile && spec.agentFlag) pushFlag(argv, spec.agentFlag, choices.agentFile)
  else pushFlag(argv, spec.systemPromptFlag, choices.systemPrompt)
  if (choices.prompt) argv.push(...(spec.promptMode === 'flag-q' ? ['-q'] : []), choices.prompt)
  return argv
}

/** A value that only says "on" gives the bare switch. */
export function pushFlag(argv: string[], flag: string | undefined, value: string | undefined): void {
  if (!flag || !value) return
  argv.push(flag)
  if (!['true', '1', flag, flag.replace(/^--?/, '')].includes(value)) argv.push(value)
}

/** Marks of an agent session around the application: a seat must not take itself for its child. */
export const SPAWN_ENV_SCRUB: readonly string[] = [
  'CLAUDE_CODE_CHILD_SESSION',
  'CLAUDECODE',
  'CLAUDE_CODE_ENTRYPOINT',
]

export function scrubSpawnEnv(env: Environment): { [name: string]: string } {
  const kept = Object.entries(env).filter(
    ([name, value]) => value !== undefined && !SPAWN_ENV_SCRUB.includes(name),
  )
  return Object.fromEntries(kept) as { [name: string]: string }
}

export function buildSpawnEnv(ambient: Environment, inject: Environment = {}): { [name: string]: string } {
  return { ...scrubSpawnEnv(ambient), ...scrubSpawnEnv(inject) }
}
