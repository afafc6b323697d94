/*
 * Holds as data how a Codex screen is told to be idle, working or in need of attention; nothing
 * runs here but the building of the patterns. evaluate.ts takes the first rule that matches, with
 * the attention rules ahead of the others whatever their priority, so the numbers only rank rules
 * within those two groups. A `means` other than 'done' becomes the reason that is reported, and
 * otherwise the rule's id does. An idle rule counts only when the `field` patterns also find the
 * input line. The `seen` lines are samples that rules.test.ts feeds back to their own rule.
 */
import {
  FAILED_FOR_GOOD,
  FLAGGED,
  NO_MODEL,
  NO_PLAN,
  SERVICE_FAILED,
  SIGNED_OUT,
} from '../../../shared/harness/seat-reasons.ts'
import { RULES_VERSION, texts } from './screen-rule.ts'
import type { ScreenRulePack } from './screen-rule.ts'

/**
 * Keeps backslashes as they are written, so that the RegExp built in matcher.ts gets them. In a
 * plain string `\s` would shrink to the letter s, and `\b` would become a backspace instead of the
 * edge of a word. Patterns below that contain no backslash are therefore written as ordinary
 * strings.
 */
const pattern = String.raw

/**
 * A Braille character counts only when it stands alone, between spaces or the ends of the title:
 * in `⠙ project` the start and the space enclose it. One inside a word of the session's name does
 * not count as work. The rule that uses this has to outrank `osc_title_idle`, whose `\S` matches
 * the same title.
 */
const SPINNER_IN_TITLE = pattern`(?:^| )[\u2800-\u28FF](?: |$)`

/**
 * `signed_out` and `without_model` must stay above `failed_for_good`, whose pattern also takes 401
 * and lines that begin with `■ {`. Status 402 fits its `40[0-4]` and ends as attention, while 408
 * and 529 fall through to `service_failed`. That one takes nearly any `■ ` line, and ranks above
 * `osc_title_idle` because the quiet title would otherwise hide the failure. In `field`, `further`
 * skips indented and blank lines upward from the cursor: with `›`, an empty line and `  now`, the
 * search stops at `›`, and the `\s+` of `filled` runs across the line breaks to `now`.
 */
export const codexRules: ScreenRulePack = {
  harness: 'codex',
  version: RULES_VERSION,
  field: { empty: pattern`^›\s*$`, filled: pattern`^›\s+\S`, further: pattern`^(?: {2}|\s*$)` },
  rules: [
    {
      id: 'osc_title_attention',
      // The session's name follows, which may say the same.
      seen: ['[ ! ] Action Required | project'],
      state: 'attention',
      priority: 1100,
      region: 'osc_title',
      matchers: { regex: [pattern`^\[ [.!] \] Action Required`] },
    },
    {
      id: 'osc_title_working',
      seen: ['⠙ project'],
      state: 'working',
      priority: 1050,
      region: 'osc_title',
      matchers: { regex: [SPINNER_IN_TITLE] },
    },
    {
      id: 'startup_working',
      seen: ['  Waiting for startup  · esc cancel'],
      state: 'working',
      priority: 1040,
      region: 'footer_line',
      matchers: { contains: ['waiting for startup'] },
    },
    {
      // Trust in a folder, an update, the way to sign in.
      id: 'startup_menu',
      seen: [
        '› 1. Trust and continue',
        '  2. Back to Agent Command Center',
        '  enter continue · esc back · ^c quit',
      ],
      state: 'attention',
      priority: 950,
      region: 'whole_recent',
      inPlaceOfField: true,
      matchers: {
        lineRegex: [pattern`^\s*[›>]\s+\d+\.\s`, pattern`(?i)^\s*(?:press )?enter (?:to )?continue\b`],
      },
    },
    {
      id: 'live_strong_attention',
      seen: ['  Press enter to confirm or esc to cancel'],
      state: 'attention',
      priority: 900,
      region: 'whole_recent',
      inPlaceOfField: true,
      matchers: {
        any: texts(
          'press enter to confirm or esc to cancel',
          'enter to submit answer',
          'enter to submit all',
          'allow command?',
          'do you trust the files in this folder',
          'trust this directory',
          'review the hooks that will run',
          'hooks will run for this project',
        ),
      },
    },
    {
      id: 'signed_out',
      seen: ['■ unexpected status 401 Unauthorized: Missing bearer authentication in header, url: https://…'],
      state: 'attention',
      means: SIGNED_OUT,
      priority: 850,
      region: 'last_words',
      matchers: { lineRegex: [pattern`^■ .*\b401 Unauthorized\b`] },
    },
    {
      id: 'without_plan',
      seen: ['■ To use Codex with your ChatGPT plan, upgrade to Plus: https://chatgpt.com/explore/plus.'],
      state: 'attention',
      means: NO_PLAN,
      priority: 848,
      region: 'last_words',
      matchers: { lineRegex: ['^■ To use Codex with your ChatGPT plan'] },
    },
    {
      id: 'without_model',
      seen: [
        '■ The model `gpt-9` does not exist or you do not have access to it.',
        `■ {"detail":"The 'gpt-9' model is not supported when using Codex with a ChatGPT account."}`,
      ],
      state: 'attention',
      means: NO_MODEL,
      priority: 846,
      region: 'last_words',
      matchers: { lineRegex: [pattern`(?i)^■ .*\bmodel\b.* (?:does not exist|is not supported)\b`] },
    },
    {
      // What was said to it, or what it was about to answer.
      id: 'flagged_by_service',
      seen: [
        '■ Invalid prompt: your prompt was flagged as potentially violating our usage policy.',
        '■ This request has been flagged for possible cybersecurity risk.',
        '■ The input was rejected by the content policy.',
        'ⓘ This content can’t be shown',
        '■ stream disconnected before completion: Incomplete response returned, reason: content_filter',
      ],
      state: 'attention',
      means: FLAGGED,
      priority: 844,
      region: 'last_words',
      matchers: {
        lineRegex: [
          pattern`^(?:ⓘ This content can.t be shown|■ (?:Invalid prompt\b|.*\b(?:flagged|content.policy|content_filter)\b))`,
        ],
      },
    },
    {
      // No credit, a request that it refuses or that has grown too long.
      id: 'failed_for_good',
      seen: [
        '■ {"type":"error","error":{"type":"invalid_request_error","message":"Bad thing"}}',
        '■ unexpected status 402 Payment Required: Pay first, url: https://…',
        '■ Quota exceeded. Check your plan and billing details.',
        "■ Codex ran out of room in the model's context window. Start a new thread or clear earlier history before retrying.",
      ],
      state: 'attention',
      means: FAILED_FOR_GOOD,
      priority: 840,
      region: 'last_words',
      matchers: {
        lineRegex: [
          pattern`^■ (?:\{|unexpected status (?:40[0-4]|413|422)\b|Quota exceeded|Codex ran out of room)`,
        ],
      },
    },
    {
      id: 'weak_attention',
      seen: ['Overwrite a.txt? [y/n]'],
      state: 'attention',
      priority: 600,
      region: 'whole_recent',
      inPlaceOfField: true,
      matchers: {
        any: [
          ...texts('[y/n]', 'yes (y)'),
          { contains: ['do you want to'], any: texts('yes', '❯') },
          { contains: ['would you like to'], any: texts('yes', '❯') },
        ],
      },
    },
    {
      id: 'screen_working_fallback',
      seen: ['◦ Working (1s • esc to interrupt)'],
      state: 'working',
      priority: 500,
      region: 'bottom_non_empty_lines',
      regionN: 7,
      matchers: {
        lineRegex: [pattern`^[•◦]\s+Working \([^)]*esc to interrupt\)(?: · .*)?$`],
        not: texts('■ conversation interrupted'),
      },
    },
    {
      // Whatever its tool says with this sign: the words change with each version.
      id: 'service_failed',
      seen: [
        '■ unexpected status 529 <unknown status code>: Overloaded, url: https://…',
        '■ unexpected status 408 Request Timeout: Slow, url: https://…',
        '■ rate limit exceeded: Rate limit reached for gpt-6. Please try again in 2.5s.',
        '■ You’ve hit your usage limit. Upgrade to Pro (https://…) or try again at 8:05 PM.',
      ],
      state: 'idle',
      means: SERVICE_FAILED,
      priority: 110,
      region: 'last_words',
      matchers: { lineRegex: ['^■ '], not: [{ lineRegex: ['^■ Conversation interrupted'] }] },
    },
    {
      // Before it has set a title it draws its field, and reads nothing yet.
      id: 'osc_title_idle',
      seen: ['project'],
      state: 'idle',
      means: 'done',
      priority: 100,
      region: 'osc_title',
      matchers: { regex: [pattern`\S`] },
    },
  ],
}
