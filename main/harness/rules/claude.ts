/*
 * Describes, as plain data, which words and signs on the tool's screen or in its terminal title
 * tell what a seat is doing. A rule names the region to look in, the matchers for it and the state
 * that follows: attention, working, idle or unknown. Where the state alone says too little, means
 * adds a reason, such as a missing sign-in or a service that failed. Questions and lasting
 * failures have higher priorities than the signs of work, and those have higher ones than the ways
 * of being idle. The field patterns stand apart from the rules and describe the prompt line
 * itself.
 */
import {
  ASKS_ABOUT_HOME,
  AWAITS_COMMAND,
  FAILED_FOR_GOOD,
  SERVICE_FAILED,
  SIGNED_OUT,
} from '../../../shared/harness/seat-reasons.ts'
import { RULES_VERSION, texts } from './screen-rule.ts'
import type { ScreenRulePack } from './screen-rule.ts'

/**
 * Keeps backslashes as they are written. In an ordinary string \s would shrink to the letter s and
 * \b would become a backspace, and the pattern would silently match something else. Patterns
 * without a backslash, such as the one for osc9, can do with plain quotes. The (?i) at the head of
 * some patterns is not JavaScript syntax: new RegExp throws on it, so whatever compiles these
 * strings has to take it off first and set the flag instead.
 */
const pattern = String.raw

/**
 * Several rules can fit one screen, so a new pattern has to be weighed against its neighbours'
 * priorities. The line "∷ Please run /login · API Error: 401 Invalid bearer token" fits
 * signed_out_in_turn at 1125, failed_for_good at 1120, as 401 lies in 40[0-4], and service_failed
 * at 955, which takes nearly any line with that sign. An error 429 fits only the last of these and
 * so leaves the seat idle. For the field, "❯ " is empty and "❯ fix it" is filled; further lines
 * begin with two blanks or hold nothing but blanks.
 */
export const claudeRules: ScreenRulePack = {
  harness: 'claude',
  version: RULES_VERSION,
  field: { empty: pattern`^❯\s*$`, filled: pattern`^❯\s+\S`, further: pattern`^(?: {2}|\s*$)` },
  rules: [
    {
      id: 'live_permission_form',
      seen: ['Enter to select · Tab/Arrow keys to navigate · Esc to cancel'],
      state: 'attention',
      priority: 1200,
      region: 'after_last_horizontal_rule',
      matchers: {
        contains: ['enter to select', 'esc to cancel'],
        any: texts(
          'tab/arrow keys to navigate',
          'arrow keys to navigate',
          'arrows to navigate',
          '↑/↓ to navigate',
          '↑↓ to navigate',
        ),
      },
    },
    {
      id: 'dynamic_workflow_prompt',
      seen: ['Run a dynamic workflow?', 'Esc to cancel'],
      state: 'attention',
      priority: 1200,
      region: 'whole_recent',
      inPlaceOfField: true,
      matchers: { contains: ['run a dynamic workflow?', 'esc to cancel'] },
    },
    {
      // For the home folder the answer is not kept: the question comes at every start.
      id: 'home_folder_trust',
      seen: [
        ' Trust this folder?',
        ' This is your home folder, so Yes lasts for this session only.',
        ' ❯ No, exit',
      ],
      state: 'attention',
      means: ASKS_ABOUT_HOME,
      priority: 1190,
      region: 'whole_recent',
      inPlaceOfField: true,
      matchers: { contains: ['trust this folder?', 'this is your home folder'] },
    },
    {
      id: 'bash_permission_prompt',
      seen: [' Bash command', ' Do you want to proceed?', ' ❯ 1. Yes', ' Tab to amend · Esc to cancel'],
      state: 'attention',
      priority: 1180,
      region: 'whole_recent',
      inPlaceOfField: true,
      matchers: {
        contains: ['do you want to proceed?'],
        any: texts('bash command', 'bash(', 'contains expansion', 'tab to amend', 'ctrl+e to explain'),
        lineRegex: [pattern`(?i)^\s*❯?\s*(?:\d\.\s*)?yes\b`],
      },
    },
    {
      id: 'generic_permission_prompt',
      seen: [' Do you want to proceed?', ' ❯ 1. Yes', '   2. No', ' Esc to cancel'],
      state: 'attention',
      priority: 1170,
      region: 'after_last_horizontal_rule',
      matchers: {
        contains: ['do you want to proceed?', 'esc to cancel'],
        lineRegex: [pattern`(?i)^\s*❯?\s*\d\.\s*(?:yes|no)\b`],
      },
    },
    {
      id: 'legacy_permission_blocker',
      seen: [' Do you want to make this edit to a.txt?', ' ❯ 1. Yes'],
      state: 'attention',
      priority: 1150,
      region: 'whole_recent',
      inPlaceOfField: true,
      matchers: {
        any: [
          { contains: ['do you want to'], any: texts('yes', '❯') },
          { contains: ['would you like to'], any: texts('yes', '❯') },
          ...texts(
            'waiting for permission',
            'do you want to allow this connection?',
            'tab to amend',
            'ctrl+e to explain',
          ),
          { contains: ['do you want to proceed?', 'esc to cancel'] },
          ...texts('review your answers', 'skip interview and plan immediately'),
        ],
      },
    },
    {
      // Whether a folder is trusted, for example.
      id: 'startup_menu',
      seen: [' ❯ 1. Yes, I trust this folder', '   2. No, exit', ' Enter to confirm · Esc to cancel'],
      state: 'attention',
      priority: 1140,
      region: 'whole_recent',
      inPlaceOfField: true,
      matchers: { contains: ['enter to confirm'], lineRegex: [pattern`^\s*❯\s*\S`] },
    },
    {
      id: 'signed_out',
      seen: ['  ? for shortcuts · ← for agents                    Not logged in · run /login'],
      state: 'attention',
      means: SIGNED_OUT,
      priority: 1130,
      region: 'bottom_non_empty_lines',
      regionN: 2,
      matchers: { regex: [pattern`(?i)not logged in · (?:please )?run /login`] },
    },
    {
      id: 'signed_out_in_turn',
      seen: ['∷ Please run /login · API Error: 401 Invalid bearer token'],
      state: 'attention',
      means: SIGNED_OUT,
      priority: 1125,
      region: 'last_words',
      matchers: { lineRegex: [pattern`^∷ Please run /login`] },
    },
    {
      // No credit, a wrong key, a request that it refuses or that has grown too long.
      id: 'failed_for_good',
      seen: [
        '∷ API Error: 400 Bad thing',
        '∷ Switched to Opus 5 because Opus 5.5 returned an error (402) ∷ API Error: 402 Pay first',
        '  ⎿  Invalid API key · Fix external API key',
        '∷ Request too large (max 32MB). Run /compact, or go back and remove attachments',
      ],
      state: 'attention',
      means: FAILED_FOR_GOOD,
      priority: 1120,
      region: 'last_words',
      matchers: {
        any: [
          { lineRegex: [pattern`^❯\s+(?:Once fixed, send a message|Run /rewind to go back)`] },
          { lineRegex: [pattern`^∷ .*API Error: (?:40[0-4]|413|422)\b`] },
          { lineRegex: [pattern`^\s*⎿ {2}Invalid API key`] },
          { lineRegex: [pattern`^∷ .*(?:Credit balance is too low|Run /compact)`] },
        ],
      },
    },
    {
      // Any sign but the one that it shows at rest: ◐ and ◑ in turn, earlier ⠂ and ⠐.
      id: 'osc_title_working',
      seen: ['◐ A title'],
      state: 'working',
      priority: 1100,
      region: 'osc_title',
      matchers: { regex: [pattern`^[^\s\p{L}\p{N}\p{P}✳] `] },
    },
    {
      id: 'agents_overview',
      seen: ['1 awaiting input · claude agents'],
      state: 'unknown',
      priority: 1050,
      region: 'osc_title',
      matchers: { regex: [pattern`\bclaude agents$`] },
    },
    {
      id: 'osc9_working',
      seen: ['4;3;'],
      state: 'working',
      priority: 1000,
      region: 'osc9',
      matchers: { regex: ['^4;[13]'] },
    },
    {
      id: 'btw_overlay_working',
      seen: ['/btw what is this', 'Esc to close'],
      state: 'working',
      priority: 975,
      region: 'bottom_non_empty_lines',
      regionN: 5,
      matchers: { lineRegex: [pattern`^\s*/btw(?:\s|$)`, pattern`(?i)esc to close\s*$`] },
    },
    {
      id: 'interrupt_hint_working',
      seen: ['  ⏵⏵ auto mode on (shift+tab to cycle) · esc to interrupt · ← for agents'],
      state: 'working',
      priority: 960,
      region: 'footer_line',
      matchers: { contains: ['esc to interrupt'] },
    },
    {
      // Whatever its tool says with this sign: the words change with each version.
      id: 'service_failed',
      seen: [
        '∷ API Error: Repeated 529 Overloaded errors. The API is at capacity — this is usually temporary.',
        '∷ Request timed out. If the API is slow to answer, set API_TIMEOUT_MS above 3000.',
        '∷ API Error: Request rejected (429) · This request would exceed your account’s rate limit.',
        '∷ Usage limit reached · set to continue automatically at 8:01pm',
        "❯ do it   ⎿  You've hit your 5-hour limit · resets 8:01pm (UTC)",
      ],
      state: 'idle',
      means: SERVICE_FAILED,
      priority: 955,
      region: 'last_words',
      matchers: {
        any: [{ lineRegex: ['^∷ '] }, ...texts("⎿  You've hit your ")],
        not: [{ lineRegex: ['^∷ (?:Unknown command|Conversation compacted)'] }],
      },
    },
    {
      // Earlier versions say it as the agent says its own words: so it is never more than a service that failed.
      id: 'service_failed_earlier',
      seen: ['● API Error: 408 Slow', '', '✻ Cooked for 0s'],
      state: 'idle',
      means: SERVICE_FAILED,
      priority: 954,
      region: 'above_prompt_box',
      matchers: { regex: [pattern`(?:^|\n)● (?:.* · )?API Error: .*(?:\n {2}.*)*\s*(?:\n✻ .*\s*)?$`] },
    },
    {
      // It goes on by itself when that ends.
      id: 'awaits_command',
      seen: ['✻ Churned for 1s · done 7:02 PM · 1 shell still running'],
      state: 'idle',
      means: AWAITS_COMMAND,
      priority: 952,
      region: 'last_words',
      matchers: { lineRegex: [pattern`^✻ .* still running$`] },
    },
    {
      id: 'live_prompt_box',
      seen: ['❯ ', '  ? for shortcuts'],
      state: 'idle',
      means: 'done',
      priority: 950,
      // Its upper edge may be out of sight. That the cursor is there is looked at for each tool.
      region: 'whole_recent',
      matchers: { lineRegex: [pattern`^❯`] },
    },
  ],
}
