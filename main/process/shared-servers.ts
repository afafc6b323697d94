/**
 * How the command lines begin of what the agents' tools start in the background: the first one that runs, for all that
 * follow. `awk` on other machines reads the same pattern.
 */
export const SHARED_SERVERS =
  '([^ ]*node )?[^ ]*(codex[^ ]* app-server .*--listen |grok[^ ]* agent leader|claude[^ ]* daemon run)'

/** Of a command line: looking for a server takes quadratic time, and an agent's script may have a megabyte of arguments. */
const LOOKED_AT = 4096
const pattern = new RegExp(`^${SHARED_SERVERS}`)

export const isSharedServer = (command: string): boolean => pattern.test(command.slice(0, LOOKED_AT))
