import type { PermissionOption } from './conversation.ts'

/** Agents word these in many ways. By id, and by kind. */
const LABELS: ReadonlyMap<string, string> = new Map([
  ['allow', 'Allow'],
  ['allow_once', 'Allow once'],
  ['allow_always', 'Always allow'],
  ['deny', 'Deny'],
  ['deny_always', 'Always deny'],
  ['reject_once', 'Deny'],
  ['reject_always', 'Always deny'],
])

const REFUSAL = /^(deny|reject)/
const FOR_ALWAYS = /_always$/

const SAYS_YES = /^(allow|yes|accept|approve|ok)\b(?!.*\b(always|again)\b)/i
const SAYS_NO = /^(deny|reject|no|cancel)\b(?!.*\b(always|again)\b)/i
const SAYS_ALWAYS_YES = /^(always (allow|accept|approve)\b|((allow|yes),? )?always$)/i
const SAYS_ALWAYS_NO = /^(always (deny|reject)\b|never$)/i

/** What an answer does stands in its kind. Its name is the agent's: one that does not say the same stands behind it. */
export function answerOption(optionId: string, name = optionId, kind = ''): PermissionOption {
  const refuses = REFUSAL.test(kind || optionId)
  const label = LABELS.get(optionId) ?? name
  const effect = LABELS.get(kind)
  const [once, always] = refuses ? [SAYS_NO, SAYS_ALWAYS_NO] : [SAYS_YES, SAYS_ALWAYS_YES]
  const isClear = !effect || (FOR_ALWAYS.test(kind) ? always : once).test(label)
  return { optionId, label: isClear ? label : `${effect}: ${label}`, ...(refuses && { refuses }) }
}
