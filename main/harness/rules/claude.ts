import { RULES_VERSION, linePatterns, texts } from './screen-rule.ts'
import type { ScreenRulePack } from './screen-rule.ts'

const pattern = String.raw

/** The agent waits for nothing but the next prompt. */
const EMPTY_PROMPT = pattern`(?m)^\s*❯\s*$`

export const claudeRules: ScreenRulePack = {
  harness: 'claude',
  version: RULES_VERSION,
  rules: [
    {
      id: 'live_permission_form',
      state: 'attention',
      priority: 1200,
      region: 'after_last_horizontal_rule',
      visibleAttention: true,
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
      state: 'attention',
      priority: 1200,
      region: 'whole_recent',
      visibleAttention: true,
      matchers: { contains: ['run a dynamic workflow?', 'esc to cancel'] },
    },
    {
      id: 'bash_permission_prompt',
      state: 'attention',
      priority: 1180,
      region: 'whole_recent',
      visibleAttention: true,
      matchers: {
        contains: ['do you want to proceed?'],
        any: texts('bash command', 'bash(', 'contains expansion', 'tab to amend', 'ctrl+e to explain'),
        all: [
          {
            any: linePatterns(
              pattern`(?i)^\s*❯?\s*yes\b`,
              pattern`(?i)^\s*1\.\s*yes\b`,
              pattern`(?i)^\s*2\.\s*no\b`,
            ),
          },
        ],
      },
    },
    {
      id: 'generic_permission_prompt',
      state: 'attention',
      priority: 1170,
      region: 'after_last_horizontal_rule',
      visibleAttention: true,
      matchers: {
        contains: ['do you want to proceed?', 'esc to cancel'],
        all: [
          {
            any: linePatterns(
              pattern`(?i)^\s*❯?\s*1\.\s*yes\b`,
              pattern`(?i)^\s*2\.\s*yes\b`,
              pattern`(?i)^\s*2\.\s*no\b`,
              pattern`(?i)^\s*3\.\s*no\b`,
            ),
          },
        ],
      },
    },
    {
      id: 'legacy_permission_blocker',
      state: 'attention',
      priority: 1150,
      region: 'whole_recent',
      visibleAttention: true,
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
        not: [{ regex: [EMPTY_PROMPT] }],
      },
    },
    {
      // Whether a folder is trusted, for example. The marked answer looks like a prompt with some text in it.
      id: 'startup_menu',
      state: 'attention',
      priority: 1140,
      region: 'whole_recent',
      visibleAttention: true,
      matchers: {
        contains: ['enter to confirm'],
        lineRegex: [pattern`^\s*❯\s*\d+\.\s`],
        not: [{ regex: [EMPTY_PROMPT] }],
      },
    },
    {
      id: 'osc_title_working',
      state: 'working',
      // Below the permission rules: the title goes on spinning while a permission form is open.
      priority: 1100,
      region: 'osc_title',
      visibleWorking: true,
      matchers: { regex: [pattern`^[\u2800-\u28FF] `] },
    },
    {
      id: 'transcript_viewer',
      state: 'unknown',
      priority: 1000,
      region: 'bottom_non_empty_lines',
      regionN: 3,
      skipStateUpdate: true,
      matchers: {
        contains: ['showing detailed transcript'],
        any: [
          { contains: ['ctrl+o', 'to toggle'] },
          { contains: ['ctrl+e', 'show all'] },
          { contains: ['ctrl+e', 'collapse'] },
          ...texts('↑↓ scroll', '? for shortcuts'),
        ],
      },
    },
    {
      id: 'btw_overlay_working',
      state: 'working',
      priority: 975,
      region: 'bottom_non_empty_lines',
      regionN: 5,
      visibleWorking: true,
      matchers: { lineRegex: [pattern`^\s*/btw(?:\s|$)`, pattern`(?i)esc to close\s*$`] },
    },
    {
      id: 'live_prompt_box',
      state: 'idle',
      priority: 950,
      region: 'prompt_box_body',
      visibleIdle: true,
      matchers: {
        lineRegex: [pattern`^\s*❯`],
        not: texts(
          'enter to select',
          'esc to cancel',
          'tab/arrow keys',
          'arrow keys to navigate',
          '↑/↓ to navigate',
        ),
      },
    },
    {
      id: 'model_picker_menu',
      state: 'unknown',
      priority: 900,
      region: 'whole_recent',
      skipStateUpdate: true,
      matchers: {
        contains: ['select model', 'enter to set as default', 'esc to cancel'],
        not: texts('do you want to proceed?', 'enter to select'),
      },
    },
    {
      id: 'osc_title_idle',
      state: 'idle',
      priority: 250,
      region: 'osc_title',
      visibleIdle: true,
      matchers: { regex: [pattern`^\u2733 `] },
    },
    {
      id: 'osc9_idle',
      state: 'idle',
      priority: 250,
      region: 'osc9',
      matchers: { regex: ['^4;0'] },
    },
  ],
}
