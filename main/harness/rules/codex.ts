import { RULES_VERSION, texts } from './screen-rule.ts'
import type { ScreenRulePack } from './screen-rule.ts'

const pattern = String.raw

const CODEX_TITLE_SPINNER = pattern`(?:^| )[\u2800-\u28FF⠋⠙⠹⠸⠼⠴⠦⠧⠇⠏](?: |$)`

export const codexRules: ScreenRulePack = {
  harness: 'codex',
  version: RULES_VERSION,
  rules: [
    {
      id: 'osc_title_attention',
      state: 'attention',
      priority: 1100,
      region: 'osc_title',
      visibleAttention: true,
      matchers: { contains: ['action required'] },
    },
    {
      id: 'osc_title_working',
      state: 'working',
      priority: 1050,
      region: 'osc_title',
      visibleWorking: true,
      matchers: { regex: [CODEX_TITLE_SPINNER] },
    },
    {
      id: 'transcript_viewer',
      state: 'unknown',
      priority: 1000,
      region: 'whole_recent',
      skipStateUpdate: true,
      matchers: {
        contains: ['↑/↓ to scroll', 'pgup/pgdn to', 'home/end to jump', 'q to quit'],
        any: texts('esc to edit prev', 'esc/← to edit prev'),
      },
    },
    {
      id: 'live_strong_attention',
      state: 'attention',
      priority: 900,
      region: 'whole_recent',
      visibleAttention: true,
      matchers: {
        any: texts(
          'press enter to confirm or esc to cancel',
          'enter to submit answer',
          'enter to submit all',
          'allow command?',
          // Dialogs of the start, shown before the tool sets a title.
          'do you trust the files in this folder',
          'trust this directory',
          'review the hooks that will run',
          'hooks will run for this project',
        ),
      },
    },
    {
      id: 'weak_attention',
      state: 'attention',
      priority: 600,
      region: 'whole_recent',
      visibleAttention: true,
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
      state: 'working',
      priority: 500,
      region: 'bottom_non_empty_lines',
      regionN: 3,
      visibleWorking: true,
      matchers: {
        lineRegex: [pattern`^[•◦]\s+Working \([^)]*esc to interrupt\)(?: · .*)?$`],
        not: texts('■ conversation interrupted'),
      },
    },
    {
      id: 'osc_title_idle',
      state: 'idle',
      priority: 100,
      region: 'osc_title',
      visibleIdle: true,
      matchers: {
        regex: [pattern`\S`],
        not: [{ regex: [CODEX_TITLE_SPINNER] }, ...texts('action required')],
      },
    },
  ],
}
