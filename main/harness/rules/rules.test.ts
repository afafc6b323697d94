import { describe, expect, it } from 'vitest'
import { evaluate, PACKS, ruleMatches } from './evaluate.ts'
import { matcherMatches } from './matcher.ts'
import type { ScreenMatcher } from './screen-rule.ts'

const SIGN = /^[\s│]*[❯›]/

/** The cursor is where the tools have it: behind the last sign of a field or a menu. */
function screen(lines: readonly string[], title = '', osc9 = '') {
  const modes = { bracketedPaste: false, synchronizedOutput: false }
  return {
    cols: 80,
    rows: lines.length,
    lines,
    text: lines.join('\n'),
    cursorRow: lines.findLastIndex((line) => SIGN.test(line)),
    cursorLine: lines.findLast((line) => SIGN.test(line)) ?? '',
    signals: { title, osc9, modes },
    seq: 1,
    epoch: 'e',
    bindingId: 'b',
  }
}

const rule = '─────'
const claudeField = (text = '') => [rule, `❯ ${text}`, rule, '  ? for shortcuts · ← for agents']
const claudeWorks = [rule, '❯ ', rule, '  ⏵⏵ auto mode on (shift+tab to cycle) · esc to interrupt']
const claudeTrust = [
  rule,
  ' Trust this folder?',
  ' ❯ No, exit',
  '   Yes, I trust this folder',
  ' enter to confirm',
]
const permissionForm = [rule, '❯ 1. Yes', 'Enter to select · ↑/↓ to navigate · Esc to cancel']
const claudeModels = [rule, '  Select model', '  ❯ 1. Default ✔', '  enter to save · esc to cancel']
const codexField = (text = '') => ['', `› ${text}`, '', '  GPT-6.3-Astra default · ~']
const codexLines = ['───', '› do it', ' ', '  now']
const codexMenu = (line: string) => [line, '', '› 1. Yes', '  2. No', '', '  enter continue · esc back']
const grokField = (text = '', keys = 'Shift+Tab:mode  │  Ctrl+x:shortcuts') => [
  '  ╭────╮',
  `  │ ❯ ${text.padEnd(9)} │`,
  '  ╰──── grok-4.6 ─╯',
  `  ${keys}`,
]
const grokWorks = grokField('', 'Shift+Tab:mode  │  Ctrl+c:cancel  │  Ctrl+x:shortcuts')
const waiting = '⠋ - Waiting for response… - grok'

type Case = [harness: string, what: string, screen: ReturnType<typeof screen>, reads: string]

describe('a screen reads as', () => {
  it.each<Case>([
    ['claude', 'its empty field', screen(claudeField(), '✳ A title'), 'idle live_prompt_box ""'],
    ['claude', 'its field, with text', screen(claudeField('hm'), '✳ A title'), 'idle live_prompt_box "❯ hm"'],
    ['claude', 'the title of a turn', screen(claudeField(), '◑ A title'), 'working osc_title_working'],
    [
      'claude',
      'the title of a turn, earlier',
      screen(claudeField(), '⠂ A title'),
      'working osc_title_working',
    ],
    ['claude', 'a turn, by its keys', screen(claudeWorks, '✳ A title'), 'working interrupt_hint_working'],
    ['claude', 'the question of its start', screen(claudeTrust), 'attention startup_menu'],
    [
      'claude',
      'a form, though the title spins',
      screen(permissionForm, '◐ x'),
      'attention live_permission_form',
    ],
    [
      'claude',
      'a question that an agent wrote',
      screen(['Do you want to go on? Yes, or press enter to confirm', ...claudeField()]),
      'idle live_prompt_box ""',
    ],
    [
      'claude',
      'nobody signed in',
      screen([rule, '❯ ', rule, '  ← for agents       Not logged in · run /login']),
      'attention signed_out',
    ],
    ['claude', 'its list of models', screen(claudeModels, '✳ Claude Code'), 'unknown unread_screen'],
    ['claude', 'anything else', screen(['x'], '✳ A title', '4;0'), 'unknown unread_screen'],

    ['codex', 'its empty field', screen(codexField(), 'project'), 'idle osc_title_idle ""'],
    ['codex', 'its field before it has come up', screen(codexField()), 'unknown unread_screen'],
    [
      'codex',
      'a line that came back',
      screen(codexField('do it'), 'project'),
      'idle osc_title_idle "› do it"',
    ],
    [
      'codex',
      'lines that came back',
      { ...screen(codexLines, 'project'), cursorRow: 3, cursorLine: '  now' },
      `idle osc_title_idle "› do it\\n \\n  now"`,
    ],
    ['codex', 'the title of a turn', screen(codexField(), '⠙ project'), 'working osc_title_working'],
    ['codex', 'its update', screen(codexMenu('Update available')), 'attention startup_menu'],
    ['codex', 'a call in the title', screen([''], '[ . ] Action Required'), 'attention osc_title_attention'],
    [
      'codex',
      'a turn without an account',
      screen(['■ unexpected status 401 Unauthorized: x', ...codexField()], 'project'),
      'attention signed_out',
    ],
    [
      'codex',
      'a question that an agent wrote',
      screen(['Would you like to see more? [y/n] yes', ...codexField()], 'project'),
      'idle osc_title_idle ""',
    ],

    ['grok', 'its empty field', screen(grokField(), 'notes - grok'), 'idle prompt_hints_idle ""'],
    [
      'grok',
      'its empty field at the start',
      screen(grokField('', 'Logged in'), 'grok'),
      'idle osc_title_idle ""',
    ],
    ['grok', 'its splash', screen(['⠋ ⠛⠛⠛ ⠋', 'Connecting...'], 'grok'), 'unknown unread_screen'],
    ['grok', 'the title of a turn', screen(grokWorks, waiting), 'working osc_title_working'],
    [
      'grok',
      'a turn that failed: the title stays',
      screen(grokField(), waiting),
      'idle prompt_hints_idle ""',
    ],
    [
      'grok',
      'a plan to approve',
      screen(grokField('', 'a:approve  │  q:quit plan'), waiting),
      'attention plan_approval_attention',
    ],
    ['grok', 'a table', screen(['  files: 3 │ x', ...grokField()], 'grok'), 'idle prompt_hints_idle ""'],
    [
      'grok',
      'a command in the background',
      screen(['  master ~   ◆ 1 │ 110 / 256K │ [Dashboard]', ...grokField()], 'grok'),
      'working background_work_chip_working',
    ],

    ['hermes', 'rest', screen(['❯ ', 'Ready']), 'idle ready_footer_idle ""'],
    ['hermes', 'work', screen(['Ctrl+C cancel', 'Ready']), 'working interrupt_status_working'],
    ['hermes', 'a warning at rest', screen(['⚠ Ready']), 'unknown unread_screen'],
    ['other', 'anything', screen(['Ready']), 'unknown unknown_harness'],
  ])('%s: %s', (harness, _, snapshot, reads) => {
    const { state, reason, field } = evaluate(snapshot, harness)
    const line = field === undefined ? '' : ` ${JSON.stringify(field)}`
    expect(`${state} ${reason.replace('rule:', '')}${line}`).toBe(reads)
  })
})

it('every rule matches what it was made for', () => {
  const missed = Object.values(PACKS).flatMap(({ harness, rules }) =>
    rules
      .filter((rule) => {
        const [signal] = rule.seen
        const seen = {
          osc_title: screen([], signal),
          osc9: screen([], '', signal),
          prompt_box_body: screen(['─────', ...rule.seen, '─────']),
        }
        const made = seen[rule.region as keyof typeof seen] ?? screen(rule.seen)
        return !ruleMatches(rule, made)
      })
      .map(({ id }) => `${harness} ${id}`),
  )
  expect(missed).toEqual([])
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
