import { describe, expect, it } from 'vitest'
import { evaluate } from './evaluate.ts'
import type { SeatHookState } from './evaluate.ts'
import { matcherMatches } from './matcher.ts'
import type { ScreenMatcher } from './screen-rule.ts'

function screen(lines: readonly string[], title = '', osc9 = '') {
  const modes = { bracketedPaste: false, synchronizedOutput: false }
  return {
    cols: 80,
    rows: lines.length,
    lines,
    text: lines.join('\n'),
    signals: { title, osc9, modes },
    seq: 1,
    epoch: 'e',
    bindingId: 'b',
  }
}

const rule = '─────'
const promptBox = [rule, '❯ ', rule, '  ? for shortcuts']
const permissionForm = [rule, '❯ 1. Yes', 'Enter to select · ↑/↓ to navigate · Esc to cancel']
const bashPrompt = ['Bash command', 'Do you want to proceed?', '❯ 1. Yes', '  2. No']
const workflow = 'Run a dynamic workflow? Esc to cancel'
const viewer = '↑/↓ to scroll · pgup/pgdn to page · home/end to jump · q to quit · esc to edit prev'

type Case = [harness: string, what: string, screen: ReturnType<typeof screen>, reads: string]

describe('a screen reads as', () => {
  it.each<Case>([
    [
      'claude',
      'a form, though the title spins',
      screen(permissionForm, '⠋ x'),
      'attention live_permission_form',
    ],
    [
      'claude',
      'the first of two forms',
      screen([workflow, ...permissionForm]),
      'attention live_permission_form',
    ],
    ['claude', 'a workflow question', screen([workflow]), 'attention dynamic_workflow_prompt'],
    ['claude', 'a command to allow', screen(bashPrompt), 'attention bash_permission_prompt'],
    [
      'claude',
      'a question below the rule',
      screen(['a', rule, 'Do you want to proceed?', '❯ 1. Yes', 'Esc to cancel']),
      'attention generic_permission_prompt',
    ],
    [
      'claude',
      'an old question',
      screen(['Would you like to go on? Yes']),
      'attention legacy_permission_blocker',
    ],
    [
      'claude',
      'a question of its start',
      screen([rule, 'Do you trust this folder?', '❯ 1. Yes, proceed', '  2. No, exit', 'Enter to confirm']),
      'attention startup_menu',
    ],
    [
      'claude',
      'a question already answered',
      screen(['Do you want to? yes', ...promptBox]),
      'idle live_prompt_box',
    ],
    ['claude', 'a spinner in the title', screen(promptBox, '⠋ Thinking'), 'working osc_title_working'],
    [
      'claude',
      'its transcript',
      screen(['Showing detailed transcript · ctrl+o to toggle']),
      'skip transcript_viewer',
    ],
    ['claude', 'an aside', screen(['/btw what is this', 'x', 'Esc to close']), 'working btw_overlay_working'],
    [
      'claude',
      'its model menu',
      screen(['Select model', 'Enter to set as default · Esc to cancel']),
      'skip model_picker_menu',
    ],
    ['claude', 'a title at rest', screen(['x'], '✳ done', '4;0'), 'idle osc_title_idle'],
    ['claude', 'nothing in particular', screen(['x'], 'x', '4;3'), 'idle default_known_agent_idle_fallback'],
    ['codex', 'a call in the title', screen([''], '⠋ Action Required'), 'attention osc_title_attention'],
    ['codex', 'a spinner in the title', screen([''], 'project ⠙'), 'working osc_title_working'],
    ['codex', 'its transcript', screen([viewer], 'project'), 'skip transcript_viewer'],
    ['codex', 'a question in the transcript', screen(['[y/n]', viewer]), 'attention weak_attention'],
    ['codex', 'a dialog of the start', screen(['Trust this directory?']), 'attention live_strong_attention'],
    [
      'codex',
      'a status line',
      screen(['• Working (3s • esc to interrupt)']),
      'working screen_working_fallback',
    ],
    ['codex', 'a plain title', screen([''], 'project'), 'idle osc_title_idle'],
    ['grok', 'a call in the title', screen([''], 'Action required'), 'attention osc_title_attention'],
    ['grok', 'options', screen([' ┃ 1 (●) Yes '], 'grok'), 'attention option_dialog_attention'],
    [
      'grok',
      'keys of a permission',
      screen(['Enter:select Ctrl+O:yolo Ctrl+C:cancel']),
      'attention permission_hints_attention',
    ],
    [
      'grok',
      'keys of a question',
      screen(['Tab:scrollback Shift+X:dismiss']),
      'attention question_dialog_hints_attention',
    ],
    [
      'grok',
      'a scope',
      screen(['Yes, proceed · No, reject · ←/→:scope']),
      'attention permission_scope_selector',
    ],
    ['grok', 'background work', screen(['⸬ 2 │ main'], 'grok'), 'working background_work_chip_working'],
    ['grok', 'no background work', screen(['⸬ 0 │ main'], 'notes - grok'), 'idle osc_title_idle'],
    ['grok', 'progress', screen([''], 'grok', '4;1;-1'), 'working osc9_working'],
    ['grok', 'a busy title', screen([''], '⠋ notes - grok'), 'working osc_title_working'],
    ['grok', 'no progress', screen([''], '', '4;0;0'), 'idle osc9_idle'],
    ['grok', 'a status line', screen(['⠋ Thinking [stop]']), 'working spinner_status_working'],
    ['grok', 'its splash', screen(['⠋ ⠛⠛⠛ ⠋']), 'idle default_known_agent_idle_fallback'],
    ['grok', 'keys of its work', screen(['Esc:cancel Ctrl+.:shortcuts']), 'working esc_cancel_hints_working'],
    [
      'grok',
      'a tool',
      screen(['Waiting', 'Ctrl+C:cancel Ctrl+Enter:interject']),
      'working waiting_tool_working',
    ],
    ['grok', 'keys at rest', screen(['Ctrl+.:shortcuts']), 'idle prompt_hints_idle'],
    ['hermes', 'a sign in the title', screen(['Ready'], '⚠ hermes'), 'attention osc_title_attention'],
    [
      'hermes',
      'a dangerous command',
      screen(['DANGEROUS COMMAND', 'Enter to confirm']),
      'attention dangerous_command_approval',
    ],
    ['hermes', 'work', screen(['Ctrl+C cancel', 'Ready']), 'working interrupt_status_working'],
    ['hermes', 'rest', screen(['x', 'Ready']), 'idle ready_footer_idle'],
    ['hermes', 'a warning at rest', screen(['⚠ Ready']), 'idle default_known_agent_idle_fallback'],
    ['other', 'anything', screen(['Ready']), 'unknown unknown_harness'],
  ])('%s: %s', (harness, _, snapshot, reads) => {
    const { state, reason, skipStateUpdate } = evaluate(snapshot, { harness })
    expect(`${skipStateUpdate ? 'skip' : state} ${reason.replace('rule:', '')}`).toBe(reads)
  })
})

describe('what title and progress said before', () => {
  const hookState: SeatHookState = { state: 'working', reason: 'osc9_progress', at: 1 }

  it.each([
    ['claude', screen([''], '', '4;0'), 'hook:osc9_progress'],
    ['claude', screen([''], ''), 'hook:osc9_progress'],
    ['claude', screen(promptBox), 'rule:live_prompt_box'],
    ['codex', screen(['']), 'default_known_agent_idle_fallback'],
  ])('counts only where the screen is vague (%s)', (harness, snapshot, reason) => {
    expect(evaluate(snapshot, { harness, hookState }).reason).toBe(reason)
  })
})

describe('matchers', () => {
  const nested = (depth: number, innermost: ScreenMatcher): ScreenMatcher =>
    depth === 0 ? innermost : { all: [nested(depth - 1, innermost)] }

  it.each<[string, ScreenMatcher, boolean]>([
    ['nothing asked', {}, true],
    ['every text, in any case', { contains: ['ONE', 'two'] }, true],
    ['case in patterns', { regex: ['ONE'] }, false],
    ['a pattern that is none', { regex: ['('] }, false],
    ['a pattern that is none, excluded', { not: [{ regex: ['('] }] }, true],
    ['the ends of the whole text', { regex: ['^two'] }, false],
    ['the ends of a line', { regex: ['(?m)^two$'] }, true],
    ['eight levels', nested(8, { contains: ['one'] }), true],
    ['nine levels', nested(9, { contains: ['one'] }), false],
    ['nine levels, excluded', { not: [nested(8, { contains: ['one'] })] }, true],
  ])('%s', (_, matcher, matches) => {
    expect(matcherMatches(matcher, 'one\ntwo', ['one', 'two'])).toBe(matches)
  })
})
