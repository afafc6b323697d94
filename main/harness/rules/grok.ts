/*
 * Tells from the key hints, the barred messages and the title of a Grok screen whether it asks,
 * works or rests. evaluate.ts tries the attention rules first and then goes down by priority, so
 * the ranks of the working and idle rules settle what a contradictory screen means. Hints at the
 * bottom outrank the title because the title can go on spinning after a turn has failed. For `⠋ -
 * Waiting for response… - grok` above hints without a cancel key, `prompt_hints_idle` (1160) wins
 * over `osc_title_working` (1000). With `Ctrl+c:cancel` among the hints, `cancel_hints_working`
 * (1178) comes before both.
 */
import {
  AWAITS_COMMAND,
  FAILED_FOR_GOOD,
  SERVICE_FAILED,
  SIGNED_OUT,
} from '../../../shared/harness/seat-reasons.ts'
import { RULES_VERSION, texts } from './screen-rule.ts'
import type { ScreenRulePack } from './screen-rule.ts'

/**
 * Leaves backslashes for the regular expression to read. It matters most for the literal brackets:
 * without its backslashes `\([●○]\)` would be a mere group, and the row `┃  1 (○) red` would no
 * longer match, since nothing in the pattern would consume the bracket before the mark.
 */
const pattern = String.raw

/**
 * `service_failed` takes nearly any text behind a `┃`, so it relies on narrower rules being tried
 * earlier: `Bad request (400):` is caught by `failed_for_good`, `Request timed out (504):` is not
 * and stays idle, and a message about retrying reads as work while the cancel key shows.
 * `osc_title_working` accepts any title with a visible character and must stay below
 * `osc_title_idle`, which refuses titles with a Braille character. The `field` patterns let `│`
 * stand among the spaces, because the box is drawn around the text; a line with `│` and three
 * spaces continues the prompt that began above it.
 */
export const grokRules: ScreenRulePack = {
  harness: 'grok',
  version: RULES_VERSION,
  field: {
    empty: pattern`^\s*│\s*❯[\s│]*$`,
    filled: pattern`^\s*│\s*❯[\s│]+[^\s│]`,
    further: pattern`^\s*│ {3}`,
  },
  rules: [
    {
      id: 'osc_title_attention',
      seen: ['⚠ Action Required - ⠸ - Run a command… - notes - grok'],
      state: 'attention',
      priority: 1300,
      region: 'osc_title',
      matchers: { regex: ['^⚠ Action Required'] },
    },
    {
      id: 'startup_menu',
      seen: ['                 Do you trust the contents of this directory?'],
      state: 'attention',
      priority: 1250,
      region: 'whole_recent',
      inPlaceOfField: true,
      matchers: {
        lineRegex: [pattern`^\s+(?:Do you trust the contents of this directory\?|Login with Grok\s+l)\s*$`],
      },
    },
    {
      // A row of a dialog: a bar, its key and a radio mark.
      id: 'option_dialog_attention',
      seen: ['  ┃  1 (○) red   hot'],
      state: 'attention',
      priority: 1200,
      region: 'whole_recent',
      inPlaceOfField: true,
      matchers: { lineRegex: [pattern`^\s*┃\s+[0-9a-z]+\s+\([●○]\)\s`] },
    },
    {
      id: 'permission_hints_attention',
      seen: ['  1/5:select  │  Ctrl+o:yolo  │  Ctrl+c:cancel'],
      state: 'attention',
      priority: 1190,
      region: 'bottom_non_empty_lines',
      regionN: 2,
      matchers: { contains: [':select', 'ctrl+o:yolo', 'ctrl+c:cancel'] },
    },
    {
      id: 'plan_approval_attention',
      seen: ['  c:comment  │  y:copy plan  │  a:approve  │  q:quit plan  │  v:select  │  Tab:prompt'],
      state: 'attention',
      priority: 1188,
      region: 'bottom_non_empty_lines',
      regionN: 2,
      matchers: { contains: ['a:approve', 'q:quit plan'] },
    },
    {
      id: 'signed_out',
      seen: ['  ┃  Authentication required: your session has expired or your credentials were rejected.'],
      state: 'attention',
      means: SIGNED_OUT,
      priority: 1187,
      region: 'last_words',
      matchers: { lineRegex: [pattern`^\s*┃\s+Authentication required(?::| —)`] },
    },
    {
      // A request that it refuses or that has grown too long. Without credit it opens a dialog.
      id: 'failed_for_good',
      seen: [
        '  ┃  Bad request (400): invalid_request_error: Bad thing',
        "  ┃  This conversation is too large for the model's context window. Use /new to start a new session.",
      ],
      state: 'attention',
      means: FAILED_FOR_GOOD,
      priority: 1186,
      region: 'last_words',
      matchers: {
        lineRegex: [pattern`^\s*┃\s+(?:[\w ]+ \((?:40[0-4]|413|422)\):|This conversation is too large)`],
      },
    },
    {
      id: 'question_dialog_hints_attention',
      seen: ['  Tab:scrollback  │  Shift+x:dismiss'],
      state: 'attention',
      priority: 1185,
      region: 'bottom_non_empty_lines',
      regionN: 2,
      matchers: { contains: ['tab:scrollback', 'shift+x:dismiss'] },
    },
    {
      id: 'permission_scope_selector',
      seen: ['  ┃  Yes, proceed', '  ┃  No, reject (type to add feedback)', '  ←/→:scope  │  e:edit pattern'],
      state: 'attention',
      priority: 1180,
      region: 'whole_recent',
      inPlaceOfField: true,
      matchers: {
        contains: ['yes, proceed', 'no, reject'],
        any: texts('use ← → to choose permission whitelist scope', '←/→:scope'),
      },
    },
    {
      // Before anything that is said during the turn.
      id: 'cancel_hints_working',
      seen: ['  Shift+Tab:mode  │  Ctrl+c:cancel  │  Ctrl+x:shortcuts'],
      state: 'working',
      priority: 1178,
      region: 'bottom_non_empty_lines',
      regionN: 2,
      matchers: {
        any: [
          { contains: ['esc:cancel', 'ctrl+.:shortcuts'] },
          { contains: ['ctrl+c:cancel', 'ctrl+x:shortcuts'] },
          { contains: ['ctrl+c:cancel', 'ctrl+enter:interject'] },
        ],
      },
    },
    {
      // It has tried for up to 20 minutes. Whatever it says with this bar: the words change with each version. Behind a
      // mark it tells what it has done, as after a while of rest.
      id: 'service_failed',
      seen: [
        '  ┃  Retry failed: rate_limit_error: This request would exceed your account’s rate limit.',
        '  ┃  Request timed out (504): The server took too long to respond. Try again shortly.',
        '  ┃  Connection failed: error sending request. Check your network and try again.',
      ],
      state: 'idle',
      means: SERVICE_FAILED,
      priority: 1175,
      region: 'last_words',
      matchers: { lineRegex: [pattern`^\s*┃\s+[^\s◆]`] },
    },
    {
      // It goes on by itself when that ends.
      id: 'awaits_command',
      seen: ['    ○ 1 command still running', '    ◉ 1 command still running'],
      state: 'idle',
      means: AWAITS_COMMAND,
      priority: 1170,
      region: 'last_words',
      matchers: { lineRegex: [pattern`^\s*[○◎◉]\s+\d+ .* still running\s*$`] },
    },
    {
      // Nothing to cancel: after a turn that failed the title goes on spinning.
      id: 'prompt_hints_idle',
      seen: ['  Shift+Tab:mode  │  Ctrl+x:shortcuts'],
      state: 'idle',
      means: 'done',
      priority: 1160,
      region: 'footer_line',
      matchers: {
        contains: ['shift+tab:mode'],
        any: texts('ctrl+x:shortcuts', 'ctrl+.:shortcuts'),
        not: texts('esc:cancel', 'ctrl+c:cancel'),
      },
    },
    {
      id: 'osc9_working',
      seen: ['4;1;-1'],
      state: 'working',
      priority: 1150,
      region: 'osc9',
      matchers: { regex: ['^4;[13]'] },
    },
    {
      id: 'osc_title_idle',
      seen: ['notes - grok'],
      state: 'idle',
      means: 'done',
      priority: 1100,
      region: 'osc_title',
      matchers: { regex: ['(?:^| - )grok$'], not: [{ regex: [pattern`[\u2800-\u28FF]`] }] },
    },
    {
      id: 'osc_title_working',
      seen: ['⠙ - Waiting for response… - notes - grok'],
      state: 'working',
      priority: 1000,
      region: 'osc_title',
      matchers: { regex: [pattern`\S`] },
    },
    {
      // Only with the chip at its end: the splash of the start is drawn in the same characters.
      id: 'spinner_status_working',
      seen: ['    ⠙ Waiting for response… 4.5s                      4.5s ⇣2.26k [stop]'],
      state: 'working',
      priority: 200,
      region: 'whole_recent',
      matchers: { lineRegex: [pattern`^\s*[\u2801-\u28FF]\s.*\[stop\]\s*$`] },
    },
  ],
}
