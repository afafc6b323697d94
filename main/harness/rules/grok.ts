import { RULES_VERSION, texts } from './screen-rule.ts'
import type { ScreenRulePack } from './screen-rule.ts'

const pattern = String.raw

export const grokRules: ScreenRulePack = {
  harness: 'grok',
  version: RULES_VERSION,
  rules: [
    {
      id: 'osc_title_attention',
      state: 'attention',
      priority: 1300,
      region: 'osc_title',
      visibleAttention: true,
      matchers: { contains: ['action required'] },
    },
    {
      // A row of a dialog: a bar, its key and a radio mark.
      id: 'option_dialog_attention',
      state: 'attention',
      priority: 1200,
      region: 'whole_recent',
      visibleAttention: true,
      matchers: { lineRegex: [pattern`^\s*┃\s+[0-9a-z]+\s+\([●○]\)\s`] },
    },
    {
      id: 'permission_hints_attention',
      state: 'attention',
      priority: 1190,
      region: 'bottom_non_empty_lines',
      regionN: 2,
      visibleAttention: true,
      matchers: { contains: [':select', 'ctrl+o:yolo', 'ctrl+c:cancel'] },
    },
    {
      id: 'question_dialog_hints_attention',
      state: 'attention',
      priority: 1185,
      region: 'bottom_non_empty_lines',
      regionN: 2,
      visibleAttention: true,
      matchers: { contains: ['tab:scrollback', 'shift+x:dismiss'] },
    },
    {
      id: 'permission_scope_selector',
      state: 'attention',
      priority: 1180,
      region: 'whole_recent',
      visibleAttention: true,
      matchers: {
        contains: ['yes, proceed', 'no, reject'],
        any: texts('use ← → to choose permission whitelist scope', '←/→:scope'),
      },
    },
    {
      // The chip at the top that counts background tasks.
      id: 'background_work_chip_working',
      state: 'working',
      priority: 1170,
      region: 'whole_recent',
      visibleWorking: true,
      matchers: { lineRegex: [pattern`[⋅:⸬⁙.·]\s+[1-9][0-9]*\s+│`] },
    },
    {
      id: 'osc9_working',
      state: 'working',
      priority: 1150,
      region: 'osc9',
      visibleWorking: true,
      matchers: { regex: ['^4;1;-1$'] },
    },
    {
      id: 'osc_title_idle',
      state: 'idle',
      priority: 1100,
      region: 'osc_title',
      visibleIdle: true,
      matchers: { regex: ['(?:^| - )grok$'], not: [{ regex: [pattern`[\u2800-\u28FF]`] }] },
    },
    {
      id: 'osc_title_working',
      state: 'working',
      priority: 1000,
      region: 'osc_title',
      visibleWorking: true,
      matchers: { regex: [pattern`\S`] },
    },
    {
      id: 'osc9_idle',
      state: 'idle',
      priority: 950,
      region: 'osc9',
      visibleIdle: true,
      matchers: { regex: ['^4;0;0$'] },
    },
    {
      // Only with the chip at its end: the splash of the start is drawn in the same characters.
      id: 'spinner_status_working',
      state: 'working',
      priority: 200,
      region: 'whole_recent',
      visibleWorking: true,
      matchers: { lineRegex: [pattern`^\s*[\u2801-\u28FF]\s.*\[stop\]\s*$`] },
    },
    {
      id: 'esc_cancel_hints_working',
      state: 'working',
      priority: 190,
      region: 'bottom_non_empty_lines',
      regionN: 2,
      visibleWorking: true,
      matchers: { contains: ['esc:cancel', 'ctrl+.:shortcuts'] },
    },
    {
      id: 'waiting_tool_working',
      state: 'working',
      priority: 120,
      region: 'whole_recent',
      visibleWorking: true,
      matchers: { contains: ['ctrl+c:cancel', 'ctrl+enter:interject', 'waiting'] },
    },
    {
      id: 'prompt_hints_idle',
      state: 'idle',
      priority: 100,
      region: 'footer_line',
      visibleIdle: true,
      matchers: { contains: ['ctrl+.:shortcuts'], not: texts('esc:cancel', 'ctrl+c:cancel') },
    },
  ],
}
