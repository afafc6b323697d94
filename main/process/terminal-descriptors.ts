import { existsSync, openSync } from 'node:fs'
import type { StdioOptions } from 'node:child_process'

/** Not every `sh` can close a descriptor above 9. */
const SHELL = '/bin/bash'

/**
 * On Linux the terminal library lets every later child inherit the control side of every open terminal. Such a
 * child could type into the others, and a terminal would not hang up while the child lives.
 */
const controlSides = new Set<number>()
let nowhere: number | undefined

export function keepFromChildren(descriptor: number): () => void {
  if (process.platform !== 'linux') return () => {}
  controlSides.add(descriptor)
  return () => controlSides.delete(descriptor)
}

/** Children started by the runtime get /dev/null in their place. */
export function withoutTerminals(stdio: Exclude<StdioOptions, string>): Exclude<StdioOptions, string> {
  const masked = [...stdio]
  for (const descriptor of controlSides) {
    while (masked.length < descriptor) masked.push('ignore')
    masked[descriptor] = nowhere ??= openSync('/dev/null', 'r+')
  }
  return masked
}

/** A terminal's command goes through a shell that closes them and then becomes the command. */
export function commandWithoutTerminals(command: string, args: readonly string[]): [string, string[]] {
  if (controlSides.size === 0 || !existsSync(SHELL)) return [command, [...args]]
  const closing = [...controlSides].map((descriptor) => `${descriptor}>&-`).join(' ')
  return [SHELL, ['-pc', `exec -- "$0" "$@" ${closing}`, command, ...args]]
}
