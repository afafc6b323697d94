import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { UsageSource } from '../usage-source.ts'
import { makeClaudeUsage } from './claude.ts'
import { makeGrokUsage } from './grok.ts'
import { makeHermesUsage } from './hermes.ts'
import { makeNativeSource, NothingToRead } from './native-source.ts'

/** No caller yet: for a meter that does without codexbar, or knows more beside it. */
export const makeNativeUsageSources = (home = homedir()): readonly UsageSource[] => [
  makeClaudeUsage(home),
  makeCodexUsage(home),
  makeGrokUsage(home),
  makeHermesUsage(home),
]

/** Codex writes nothing down that could be shown. */
function makeCodexUsage(home: string): UsageSource {
  const place = join(home, '.codex')
  return makeNativeSource('codex', place, async () => {
    if (!existsSync(place)) throw new NothingToRead('source-missing', '~/.codex not found')
    return []
  })
}
