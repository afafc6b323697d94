/*
 * Checks the rule packs against small drawn screens, without a terminal. The large table sends
 * each screen through `evaluate` and compares state, reason and field, written as one line, so it
 * also covers the order of the rules. A second test gives each rule its own `seen` lines, past
 * that order, and a third keeps rule ids apart from the shared reasons. The last group tries
 * `matcherMatches` alone, with broken patterns and deep nesting. The helpers at the top draw the
 * fields and menus of the tools, and `screen` places the cursor in them.
 */
import { describe, expect, it } from 'vitest'
import * as seatReasons from '../../../shared/harness/seat-reasons.ts'
import { evaluate, PACKS, ruleMatches } from './evaluate.ts'
import { matcherMatches } from './matcher.ts'
import type { ScreenMatcher } from './screen-rule.ts'

/**
 * Spaces and `│` may come before the sign, so that the row `  │ ❯ hm │` of a boxed field is found
 * as well. The heavier `┃` in front of messages and dialogs is not among them.
 */
const SIGN = /^[\s│]*[❯›]/

/** The cursor is where the tools have it: behind the last sign of a field or a menu. */
function screen(lines: readonly string[], title = '', osc9 = '') {
  const modes = { bracketedPaste: false, synchronizedOutput: false }
  // Without any sign `cursorRow` is -1 and `cursorLine` is empty. That is how the splash of grok
  // stays unknown: its title `grok` fits an idle rule, but no field is found, and `evaluate`
  // accepts idle only with one. Cases with a prompt of several lines override the cursor, as it
  // would otherwise stay on the line with the sign.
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

/**
 * A drawn line, not a screen rule; the callbacks further down use the same name for those.
 */
const rule = '─────'
/**
 * With no text the row is still `❯ ` with a space behind the sign. The last line is part of the
 * sample too, as some rules read the bottom of the screen.
 */
const claudeField = (text = '') => [rule, `❯ ${text}`, rule, '  ? for shortcuts · ← for agents']
/**
 * The field is as empty as at rest, and only the last line tells of a turn. The case gives it the
 * quiet title `✳ A title` and still expects work.
 */
const claudeWorks = [rule, '❯ ', rule, '  ⏵⏵ auto mode on (shift+tab to cycle) · esc to interrupt']
/** The field's advice is no text in it. */
const failedClaude = (why: string, advice: string) => ({
  ...screen([why, '', ...claudeField(advice)]),
  cursorLine: '❯',
})
/**
 * The message is broken over two rows, with the status on the second, as on a narrow screen. The
 * empty string at the end sets it apart from whatever a case puts below.
 */
const claudeLimit = ['∷ API Error: Request rejected', '  (429) · This would exceed your rate limit.', '']
/**
 * The chosen row has the sign but no number, so `MENU_ROW` in evaluate.ts does not recognise it as
 * a menu. The case expects attention all the same.
 */
const claudeTrust = [
  rule,
  ' Trust this folder?',
  ' ❯ No, exit',
  '   Yes, I trust this folder',
  ' enter to confirm',
]
/**
 * Here the chosen row has a number, so `MENU_ROW` keeps it from passing for a typed prompt. The
 * case adds a spinning title, which must lose: attention is tried before work.
 */
const permissionForm = [rule, '❯ 1. Yes', 'Enter to select · ↑/↓ to navigate · Esc to cancel']
/**
 * Numbered like the form above, but it is no question to the operator. The case expects unknown,
 * neither attention nor idle.
 */
const claudeModels = [rule, '  Select model', '  ❯ 1. Default ✔', '  enter to save · esc to cancel']
/**
 * The line below the field begins with two spaces, like a further line of a prompt. It is not
 * taken for one, because the search for the field goes up from the cursor and never down.
 */
const codexField = (text = '') => ['', `› ${text}`, '', '  GPT-6.3-Astra default · ~']
/**
 * Both ` ` and `  now` count as further lines for codex. With the cursor on row 3 the search goes
 * up past them to row 1, and the blank row in between remains part of the field that is reported.
 */
const codexLines = ['───', '› do it', ' ', '  now']
/**
 * `startup_menu` needs two lines, the numbered row with the sign and the one with `enter
 * continue`. The row also looks like a filled field, and only its number lets the rule apply,
 * since rules marked `inPlaceOfField` are passed over while a field shows.
 */
const codexMenu = (line: string) => [line, '', '› 1. Yes', '  2. No', '', '  enter continue · esc back']
/**
 * Padding to nine characters keeps the right border in place for short texts. `keys` is the last
 * line, which the rules for the hints depend on; the default has no cancel key and so reads as
 * rest.
 */
const grokField = (text = '', keys = 'Shift+Tab:mode  │  Ctrl+x:shortcuts') => [
  '  ╭────╮',
  `  │ ❯ ${text.padEnd(9)} │`,
  '  ╰──── grok-4.6 ─╯',
  `  ${keys}`,
]
/**
 * The added `Ctrl+c:cancel` does two things: together with `Ctrl+x:shortcuts` it satisfies
 * `cancel_hints_working`, and it is excluded by `prompt_hints_idle`.
 */
const grokWorks = grokField('', 'Shift+Tab:mode  │  Ctrl+c:cancel  │  Ctrl+x:shortcuts')
/**
 * It ends in ` - grok` like a title at rest, but the Braille character rules out `osc_title_idle`.
 * Cases put it above both kinds of hints to show that these decide and not the title.
 */
const waiting = '⠋ - Waiting for response… - grok'

/**
 * `reads` is the state, the reason without `rule:`, and the field in quotes if there is one, as in
 * `idle osc_title_idle "› do it"`.
 */
type Case = [harness: string, what: string, screen: ReturnType<typeof screen>, reads: string]

// Many cases differ from a neighbour in one detail, such as the title, the hints or a status, and
// so pin down which of two matching rules wins. A change of priority that looks harmless shows up
// here first.
describe('a screen reads as', () => {
  it.each<Case>([
    ['claude', 'its empty field', screen(claudeField(), '✳ A title'), 'idle live_prompt_box ""'],
    ['claude', 'its field, with text', screen(claudeField('hm'), '✳ A title'), 'idle live_prompt_box "❯ hm"'],
    [
      'claude',
      'its field, with text below an empty line',
      { ...screen(claudeField(), '✳ A title'), cursorLine: '❯\n  hm' },
      'idle live_prompt_box "❯\\n  hm"',
    ],
    [
      'claude',
      'its field on a tiny screen',
      screen(['❯ [Pasted text', '  +4 lines]', rule, '  ⏸ manual'], '✳ A title'),
      'idle live_prompt_box "❯ [Pasted text"',
    ],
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
      'a question that an agent wrote, above what was typed since',
      screen(['Do you want to merge it now? Yes, or would you like to wait?', ...claudeField('[task] x')]),
      'idle live_prompt_box "❯ [task] x"',
    ],
    [
      'claude',
      'a letter that asks',
      screen(claudeField('[message] Do you want to proceed? yes · Not logged in · run /login')),
      'idle live_prompt_box "❯ [message] Do you want to proceed? yes · Not logged in · run /login"',
    ],
    [
      'claude',
      'nobody signed in',
      screen([rule, '❯ ', rule, '  ← for agents       Not logged in · run /login']),
      'attention signed_out',
    ],
    [
      'claude',
      'a service that failed',
      failedClaude('∷ Request timed out.', 'Send a message to try again'),
      'idle service_failed ""',
    ],
    [
      'claude',
      'a failure of a turn that it began by itself',
      screen(['∷ API Error: 500 Internal.', ...claudeField()]),
      'idle service_failed ""',
    ],
    [
      'claude',
      'a refusal of such a turn',
      screen(['∷ Switched to Opus 5 ∷ API Error: 402 Pay', ...claudeField()]),
      'attention failed_for_good',
    ],
    [
      'claude',
      'a notice that is no failure',
      screen(['∷ Unknown command: /x', '', ...claudeField()]),
      'idle live_prompt_box ""',
    ],
    ['claude', 'a limit', screen([...claudeLimit, ...claudeField()]), 'idle service_failed ""'],
    [
      'claude',
      'a wrong key',
      failedClaude('∷ API Error: 403 x', 'Once fixed, send a message'),
      'attention failed_for_good',
    ],
    [
      'claude',
      'a failure, earlier',
      screen(['● API Error: 402 Pay', '  first', '', '✻ Cooked for 0s', '', ...claudeField()]),
      'idle service_failed ""',
    ],
    [
      'claude',
      'an answer after such a failure',
      screen(['● API Error: 408 Slow', '', '● Done.', '', '✻ Cooked for 0s', ...claudeField()]),
      'idle live_prompt_box ""',
    ],
    [
      'claude',
      'the turn after that',
      screen([...claudeLimit, '', '❯ go on', '', '✻ Thinking…', ...claudeWorks]),
      'working interrupt_hint_working',
    ],
    [
      'claude',
      'a failure further up',
      screen([...claudeLimit, '', '● Done.', '', '✻ Baked for 2s', ...claudeField()]),
      'idle live_prompt_box ""',
    ],
    [
      'claude',
      'what would fail again',
      failedClaude('∷ Request too large (max 32MB).', 'Run /rewind to go back'),
      'attention failed_for_good',
    ],
    ['claude', 'its list of models', screen(claudeModels, '✳ Claude Code'), 'unknown unread_screen'],
    ['claude', 'anything else', screen(['x'], '✳ A title', '4;0'), 'unknown unread_screen'],

    ['codex', 'its empty field', screen(codexField(), 'project'), 'idle osc_title_idle ""'],
    ['codex', 'its field before it has come up', screen(codexField()), 'unknown unread_screen ""'],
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
    [
      'codex',
      'lines of which the first is empty',
      { ...screen(['›', '', '  now'], 'project'), cursorRow: 2, cursorLine: '  now' },
      `idle osc_title_idle "›\\n\\n  now"`,
    ],
    ['codex', 'the title of a turn', screen(codexField(), '⠙ project'), 'working osc_title_working'],
    [
      'codex',
      'a turn that an agent shows',
      screen(['• It says:', '', '  ◦ Working (1s • esc to interrupt)', ...codexField()], 'project'),
      'idle osc_title_idle ""',
    ],
    ['codex', 'its update', screen(codexMenu('Update available')), 'attention startup_menu'],
    ['codex', 'a call in the title', screen([''], '[ . ] Action Required'), 'attention osc_title_attention'],
    [
      'codex',
      'a session with such a name',
      screen(codexField(), 'Action required: x | project'),
      'idle osc_title_idle ""',
    ],
    [
      'codex',
      'a turn without an account',
      screen(['■ unexpected status 401 Unauthorized: x', ...codexField()], 'project'),
      'attention signed_out',
    ],
    [
      'codex',
      'a service that failed',
      screen(['■ unexpected status', '529 <unknown status code>: x', ...codexField()], 'project'),
      'idle service_failed ""',
    ],
    [
      'codex',
      'a failure in words that nobody knows',
      screen(['■ the moon is full', ...codexField()], 'project'),
      'idle service_failed ""',
    ],
    [
      'codex',
      'a turn that would fail again',
      screen(['■ unexpected status 402 Payment', 'Required: x', ...codexField()], 'project'),
      'attention failed_for_good',
    ],
    [
      'codex',
      'an answer that was held back, although it reads like a lost connection',
      screen(
        [
          '■ stream disconnected before completion: Incomplete',
          'response, reason: content_filter',
          ...codexField(),
        ],
        'project',
      ),
      'attention flagged',
    ],
    [
      'codex',
      'a turn that was interrupted',
      screen(['■ Conversation interrupted - tell the model what to do', ...codexField()], 'project'),
      'idle osc_title_idle ""',
    ],
    [
      'codex',
      'a question that an agent wrote',
      screen(['Would you like to see more? [y/n] yes', ...codexField()], 'project'),
      'idle osc_title_idle ""',
    ],
    [
      'codex',
      'such a question, above what was typed since',
      screen(['Would you like to see more? [y/n] yes', ...codexField('[task] x')], 'project'),
      'idle osc_title_idle "› [task] x"',
    ],

    ['grok', 'its empty field', screen(grokField(), 'notes - grok'), 'idle prompt_hints_idle ""'],
    [
      'grok',
      'its field, with text below an empty line',
      { ...screen(grokField(), 'grok'), cursorLine: '  │ ❯    │\n  │   hm │' },
      'idle prompt_hints_idle "│ ❯    │\\n  │   hm │"',
    ],
    [
      'grok',
      'its empty field at the start',
      screen(grokField('', 'Logged in'), 'grok'),
      'idle osc_title_idle ""',
    ],
    ['grok', 'its splash', screen(['⠋ ⠛⠛⠛ ⠋', 'Connecting...'], 'grok'), 'unknown unread_screen'],
    ['grok', 'the title of a turn', screen(grokWorks, waiting), 'working cancel_hints_working'],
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
    [
      'grok',
      'nobody signed in, earlier',
      screen(['  ┃  Authentication required — your session has expired', ...grokField()], 'grok'),
      'attention signed_out',
    ],
    [
      'grok',
      'a session whose name calls',
      screen(grokField(), 'Action required: x - grok'),
      'idle prompt_hints_idle ""',
    ],
    [
      'grok',
      'its questions, as an agent shows them',
      screen(
        ['    ┃  1 (○) red   hot', '', 'Do you trust the contents of this directory?', ...grokField()],
        'grok',
      ),
      'idle prompt_hints_idle ""',
    ],
    [
      'grok',
      'its question',
      screen(['  ┃  1 (○) red   hot', '  ┃'], waiting),
      'attention option_dialog_attention',
    ],
    ['grok', 'a table', screen(['  files: 3 │ x', ...grokField()], 'grok'), 'idle prompt_hints_idle ""'],
    [
      'grok',
      'a command in the background',
      screen(['  master ~   ◆ 1 │ 110 / 256K', '', '    ◎ 1 command still running', ...grokField()], 'grok'),
      'idle awaits_command ""',
    ],
    [
      'grok',
      'a turn beside that command',
      screen(['  master ~   ◆ 1 │ 110 / 256K', '', '    ⠧ Waiting… [stop]', ...grokWorks], waiting),
      'working cancel_hints_working',
    ],
    [
      'grok',
      'a service that failed',
      screen(
        ['  ┃  Retry failed: rate_limit_error: x', '  ┃  try again later', '   █', ...grokField()],
        waiting,
      ),
      'idle service_failed ""',
    ],

    [
      'grok',
      'a failure in words that nobody knows',
      screen(['  ┃  Request failed (418): teapot', '', ...grokField()], waiting),
      'idle service_failed ""',
    ],
    [
      'grok',
      'what it recalls after a while of rest',
      screen(['  ┃  ◆ Recap', '  ┃', '  ┃  All done.', '', ...grokField()], 'notes - grok'),
      'idle prompt_hints_idle ""',
    ],
    [
      'grok',
      'a failure after which it tries again by itself',
      screen(['  ┃  Rate limited | Retrying (1/15)', '', ...grokWorks], waiting),
      'working cancel_hints_working',
    ],
    [
      'grok',
      'a request that would be refused again',
      screen(['  ┃  Bad request (400): x', '', ...grokField()], waiting),
      'attention failed_for_good',
    ],

    ['hermes', 'rest', screen(['❯ ', 'Ready']), 'idle ready_footer_idle ""'],
    ['hermes', 'work', screen(['Ctrl+C cancel', 'Ready']), 'working interrupt_status_working'],
    ['hermes', 'a warning at rest', screen(['⚠ Ready']), 'unknown unread_screen'],
    ['other', 'anything', screen(['Ready']), 'unknown unknown_harness'],
  ])('%s: %s', (harness, _, snapshot, reads) => {
    const { state, reason, field } = evaluate(snapshot, harness)
    // Quoting tells an empty field, `""`, from none at all, and keeps a prompt of several lines on
    // one line, with each break shown as `\n`.
    const line = field === undefined ? '' : ` ${JSON.stringify(field)}`
    // Once `rule:` is gone, a rule's id and a shared reason of the same spelling look alike, so
    // this comparison cannot tell which of them was reported.
    expect(`${state} ${reason.replace('rule:', '')}${line}`).toBe(reads)
  })
})

// Asks `ruleMatches` directly, so neither priority nor the check for a field plays a part. A rule
// may pass here and still never win on a real screen, which is for the table above to show.
it('every rule matches what it was made for', () => {
  const missed = Object.values(PACKS).flatMap(({ harness, rules }) =>
    rules
      .filter((rule) => {
        // The title and the osc9 signal are single strings, so for those regions just the first
        // entry of `seen` is tried.
        const [signal] = rule.seen
        const seen = {
          osc_title: screen([], signal),
          osc9: screen([], '', signal),
          prompt_box_body: screen(['─────', ...rule.seen, '─────']),
        }
        // Each of these lines was the last one, above a field that may say this.
        if (rule.region === 'last_words') {
          // Each line is an example of its own and gets its own screen. Put together on one
          // screen, a line that matches could hide another that does not.
          return !rule.seen.every((line) =>
            ruleMatches(rule, screen([line, '❯ Send a message to try again'])),
          )
        }
        // The cast only satisfies the type checker. A region that `seen` does not list gives
        // undefined, and the rule's lines then become one screen from top to bottom. Some rules
        // need them together: `startup_menu` of codex finds its two patterns on different lines.
        const made = seen[rule.region as keyof typeof seen] ?? screen(rule.seen)
        return !ruleMatches(rule, made)
      })
      .map(({ id }) => `${harness} ${id}`),
  )
  // Comparing with an empty list makes a failure print the harness and id of each rule that
  // missed.
  expect(missed).toEqual([])
})

// For a rule without a meaning of its own `evaluate` reports `rule:` and the id. If a shared
// reason were spelled the same, renaming a rule could change what follows from it unnoticed.
it('the name of a rule says nothing: what follows from it stands in the rule', () => {
  // Takes the values of the whole module, so a reason that is added there is covered without a
  // change here.
  const meanings = new Set<string>(Object.values(seatReasons))
  const named = Object.values(PACKS).flatMap(({ rules }) =>
    rules.filter(({ id, means = 'done' }) => means === 'done' && meanings.has(`rule:${id}`)),
  )
  expect(named).toEqual([])
})

describe('matchers', () => {
  // Wraps the matcher in as many `all` lists as asked: a depth of 2 gives `{ all: [{ all:
  // [innermost] }] }`. The innermost one is then judged at exactly that depth.
  const nested = (depth: number, innermost: ScreenMatcher): ScreenMatcher =>
    depth === 0 ? innermost : { all: [nested(depth - 1, innermost)] }

  // The limit is 8 and the check is for more than that, so eight levels still match and nine do
  // not. In the last row the `not` adds a level to the eight; the innermost matcher fails for its
  // depth, and the exclusion turns that into a match. A broken pattern behaves alike, false by
  // itself and true when excluded.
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
    // The text has two lines so that the anchors can be told apart: `^two` fails because `^` means
    // the start of the whole text, and `(?m)` lets it match at the second line.
    expect(matcherMatches(matcher, 'one\ntwo', ['one', 'two'])).toBe(matches)
  })
})
