import { must } from '../field-rules.ts'

const UNSAFE = [
  /-----BEGIN (?:RSA |EC |OPENSSH )?PRIVATE KEY-----/,
  // Access tokens of code hosts, and secret keys of services.
  /\b(?:github_pat_|gh[opurs]_|sk-)[\w-]{20}/,
  // Also as it stands in JSON.
  /\bauthorization["'\\]*\s*:["'\\\s]*(?:bearer|basic)\s+[\w.~+/-]/i,
  // "/home/<user>" is documentation, and passes.
  /\/(?:home|Users)\/[^/<>\s]/,
  /\bfile:(?:\/|\.\.)/i,
]

/** The evidence goes to everyone who gets the release. */
export function safeEvidenceText(text: string, label: string): string {
  must(!UNSAFE.some((pattern) => pattern.test(text)), `${label} contains a secret or developer-local path`)
  return text
}
