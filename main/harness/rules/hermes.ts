import { RULES_VERSION, texts } from './screen-rule.ts'
import type { ScreenRulePack } from './screen-rule.ts'

const pattern = String.raw

export const hermesRules: ScreenRulePack = {
  harness: 'hermes',
  version: RULES_VERSION,
  rules: [
    {
      id: 'osc_title_attention',
      state: 'attention',
      priority: 400,
      region: 'osc_title',
      visibleAttention: true,
      matchers: { contains: ['⚠'] },
    },
    {
      id: 'dangerous_command_approval',
      state: 'attention',
      priority: 300,
      region: 'whole_recent',
      visibleAttention: true,
      matchers: {
        any: [...texts('dangerous command'), { contains: ['allow once', 'allow for this session', 'deny'] }],
        all: [{ any: texts('enter to confirm', '↑/↓ to select', 'show full command') }],
      },
    },
    {
      id: 'interrupt_status_working',
      state: 'working',
      priority: 100,
      region: 'whole_recent',
      visibleWorking: true,
      matchers: { any: texts('msg=interrupt', 'ctrl+c cancel') },
    },
    {
      id: 'ready_footer_idle',
      state: 'idle',
      priority: 50,
      region: 'footer_line',
      visibleIdle: true,
      matchers: { regex: [pattern`(?i)\bready\b`], not: texts('⚠') },
    },
  ],
}
