import type { PermissionOption } from './conversation.ts'

/** Agents word these in many ways. By id, and by kind. */
const LABELS: { readonly [name: string]: string | undefined } = {
  allow: 'Allow',
  allow_once: 'Allow once',
  allow_always: 'Always allow',
  deny: 'Deny',
  deny_always: 'Always deny',
  reject_once: 'Deny',
  reject_always: 'Always deny',
}

const REFUSAL = /^(deny|reject)/
const SAYS_NO = /^(always )?(deny|reject|no|never|cancel)\b/i
const SAYS_YES = /^(always )?(allow|yes|accept|approve|ok|always$)\b/i

/** What an answer does stands in its kind. Its name is the agent's: one that does not say the same stands behind it. */
export function answerOption(optionId: string, name = optionId, kind = ''): PermissionOption {
  const refuses = REFUSAL.test(kind || optionId)
  const label = LABELS[optionId] ?? name
  const effect = LABELS[kind]
  const isClear = !effect || (refuses ? SAYS_NO : SAYS_YES).test(label)
  return { optionId, label: isClear ? label : `${effect}: ${label}`, ...(refuses && { refuses }) }
}
