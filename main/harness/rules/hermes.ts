/*
 * Reads a Hermes screen by a few words: warnings in the title and approval menus first, then the
 * hint that a turn can be cancelled, and last the footer that says it is ready. Work outranks the
 * footer, so `Ctrl+C cancel` above `Ready` is still work.
 */
import { RULES_VERSION, texts } from './screen-rule.ts'
import type { ScreenRulePack } from './screen-rule.ts'

const pattern = String.raw

/**
 * `empty` matches every cursor line except one with text behind `❯`, so an idle rule is not held
 * back by a misplaced cursor. `isGuess` keeps evaluate.ts from reporting such a field when no rule
 * matches.
 */
export const hermesRules: ScreenRulePack = {
  harness: 'hermes',
  version: RULES_VERSION,
  // The footer says when Hermes is ready; the place of the cursor is not reliable.
  field: {
    empty: pattern`^(?!\s*❯\s*\S)`,
    filled: pattern`^\s*❯\s*\S`,
    further: pattern`^ {2}`,
    isGuess: true,
  },
  rules: [
    {
      id: 'osc_title_attention',
      seen: ['⚠ hermes'],
      state: 'attention',
      priority: 400,
      region: 'osc_title',
      matchers: { any: texts('⚠', 'warning', 'attention') },
    },
    {
      id: 'dangerous_command_approval',
      seen: ['Dangerous command: rm -rf build', '❯ Allow once', '  Deny', '↑/↓ to select · Enter to confirm'],
      state: 'attention',
      priority: 300,
      region: 'whole_recent',
      matchers: {
        any: [...texts('dangerous command'), { contains: ['allow once', 'allow for this session', 'deny'] }],
        all: [{ any: texts('enter to confirm', '↑/↓ to select', 'show full command') }],
      },
    },
    {
      id: 'interrupt_status_working',
      seen: ['Working · Ctrl+C cancel'],
      state: 'working',
      priority: 100,
      region: 'whole_recent',
      matchers: { any: texts('msg=interrupt', 'ctrl+c cancel') },
    },
    {
      id: 'ready_footer_idle',
      seen: ['Ready'],
      state: 'idle',
      means: 'done',
      priority: 50,
      region: 'footer_line',
      matchers: { regex: [pattern`(?i)\bready\b`], not: texts('⚠') },
    },
  ],
}
