/*
 * Pins how a harness name and a set of choices become an argument list, an environment and, for a
 * connected seat, a text that tells the agent its work. The table of command lines runs without an
 * injection, so it shows the templates and `buildArgv` alone. The later tests pass an injection
 * and follow the same text to one of its two ways in: an argument, or a message to be typed. The
 * fixtures are shared and are only read or spread.
 */
import { describe, expect, it } from 'vitest'
import type { HarnessId } from '../canvas/types.ts'
import { buildInjectionText, formatConnectedTargets } from './injection.ts'
import { resolveManagedLaunch, resolveManagedLaunchPlan } from './launch.ts'
import type { ManagedLaunchChoices } from './launch.ts'

const connected = {
  connected: true,
  seatRef: 'agent-1',
  connectedTargets: [{ id: 'q', kind: 'task' }],
}
/**
 * Built by the function that the plan itself uses, so the tests below compare the way it travels,
 * not its wording. It is undefined only for a seat that is not connected.
 */
const doctrine = buildInjectionText(connected)!
/**
 * Sets no permission mode, so that each tool's default shows. Options that a tool lacks must
 * vanish without a trace, such as the profile for claude or the session id for codex.
 */
const all: ManagedLaunchChoices = {
  profile: 'P',
  model: 'M',
  effort: 'high',
  sessionId: 'S',
  resumeId: 'R',
  prompt: 'go on',
}

describe('the command line of an agent', () => {
  // The expected arguments leave out the program's name. In the grok row the agent file displaces
  // the system prompt. In the last two rows "true" leaves a bare switch, while an empty mode is
  // not replaced by the default, because `??` lets it through and `pushFlag` then drops it.
  it.each<[HarnessId, ManagedLaunchChoices, string[]]>([
    ['claude', {}, ['--permission-mode', 'default']],
    [
      'claude',
      { ...all, systemPrompt: 'T' },
      // prettier-ignore
      ['--resume', 'R', '--model', 'M', '--effort', 'high', '--permission-mode', 'default', '--session-id', 'S',
        '--append-system-prompt', 'T', 'go on'],
    ],
    [
      'codex',
      all,
      ['resume', 'R', '-m', 'M', '-c', 'model_reasoning_effort="high"', '-a', 'on-request', 'go on'],
    ],
    [
      'grok',
      { ...all, agentFile: 'F', systemPrompt: 'T' },
      // prettier-ignore
      ['-r', 'R', '-m', 'M', '--reasoning-effort', 'high', '--permission-mode', 'default', '--session-id', 'S',
        '--agent', 'F', 'go on'],
    ],
    ['hermes', all, ['chat', '--tui', '-r', 'R', '--profile', 'P', '-m', 'M', '-q', 'go on']],
    ['hermes', { permissionMode: 'default' }, ['chat', '--tui']],
    ['hermes', { permissionMode: 'yolo' }, ['chat', '--tui', '--yolo']],
    ['claude', { permissionMode: 'true', model: '' }, ['--permission-mode']],
    ['codex', { permissionMode: '' }, []],
  ])('%s %j', (harness, choices, argv) => {
    expect(resolveManagedLaunch(harness, choices)).toEqual({ kind: 'harness', argv: [harness, ...argv] })
  })

  it('refuses a tool that it does not know', () => {
    expect(() => resolveManagedLaunch('gemini')).toThrow('unknown managed harness: gemini')
    // Every plain object inherits this name, so a bare lookup in the table of templates would find
    // something.
    expect(() => resolveManagedLaunch('constructor')).toThrow('unknown managed harness')
  })
})

describe('what a connected agent is told', () => {
  it('is typed where a tool goes on with the system prompt of long ago', () => {
    const plan = (harness: HarnessId, choices: ManagedLaunchChoices) =>
      resolveManagedLaunchPlan(harness, { ...choices, injection: connected }).firstTypedMessage
    // The text is typed here in addition to being passed as an argument, since the resumed session
    // would not heed the argument.
    expect(plan('grok', { resumeId: 'R' })).toBe(doctrine)
    expect(plan('grok', { sessionId: 'S' })).toBeUndefined()
    expect(plan('claude', { resumeId: 'R' })).toBeUndefined()
  })

  it('travels as a system prompt, or as the first message where the tool has none', () => {
    for (const harness of ['claude', 'grok']) {
      const plan = resolveManagedLaunchPlan(harness, { injection: connected })
      // Without a prompt, the system prompt is the last thing that `buildArgv` adds.
      expect(plan.launch.argv?.at(-1)).toBe(doctrine)
      expect(plan).not.toHaveProperty('firstTypedMessage')
    }
    for (const harness of ['codex', 'hermes']) {
      const plan = resolveManagedLaunchPlan(harness, { injection: connected })
      expect(plan.firstTypedMessage).toBe(doctrine)
      expect(plan.launch.argv).not.toContain(doctrine)
    }
  })

  it('is nothing when it has no work, whatever else was asked for', () => {
    const plan = resolveManagedLaunchPlan('grok', {
      injection: { connected: false },
      systemPrompt: 'T',
      agentFile: 'F',
    })
    expect(plan).toEqual({
      launch: { kind: 'harness', argv: ['grok', '--permission-mode', 'default'] },
      injection: { inject: false, tier: 'A' },
    })
  })

  it('names the seat and what it is connected to', () => {
    expect(doctrine).toContain('- **Seat ref:** `agent-1` (context only; identity is process-bind)')
    expect(doctrine).toContain('- **Connected targets (at spawn):**\n- `q` · task\n')
    expect(buildInjectionText({ connected: true })).toContain('`(unknown at spawn — call `orlend onboard`)`')
    expect(formatConnectedTargets([])).toBe('(none listed at spawn — call `orlend onboard` for the live map)')
  })

  it('fits on a command line, whatever stands on the canvas', () => {
    const many = Array.from({ length: 2000 }, (_, at) => ({ id: '長'.repeat(100) + at }))
    const text = buildInjectionText({ connected: true, connectedTargets: many })!
    expect(Buffer.byteLength(text)).toBeLessThan(128 * 1024)
    expect(text).toMatch(/- `長+0`\n[^]*- \d+ more: call `orlend onboard` for all/)
  })
})

it('keeps the marks of a surrounding agent session out of the environment', () => {
  const env = { CLAUDECODE: '1', KEEP: 'authored', GONE: undefined }
  const { launch } = resolveManagedLaunchPlan(
    'codex',
    { env, cwd: '/srv' },
    { KEEP: 'ambient', CLAUDECODE: '1' },
  )
  expect(launch).toMatchObject({ cwd: '/srv', env: { KEEP: 'authored' } })
  // `toMatchObject` overlooks extra names, so the scrubbed and the undefined one are ruled out
  // here.
  expect(Object.keys(launch.env!)).toEqual(['KEEP'])
})
