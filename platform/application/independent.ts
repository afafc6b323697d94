import { createRequire } from 'node:module'

/** Makes functions of the system callable. Each of those below answers 0 when it has done its work. */
interface SystemLibrary {
  readonly func: (declaration: string) => (...args: unknown[]) => number
}

/** `POSIX_SPAWN_SETSID` */
export const IN_ITS_OWN_SESSION = 0x0400
/** More than any system takes for what it keeps there. */
const ROOM = 1024
const SPARE = 100

/**
 * macOS asks its user about his documents, his camera or the network in the name of whoever has started a program, and
 * refuses unasked when that one has ended. What is started here answers for itself. False where the system has no such way.
 */
export function spawnIndependent(
  command: readonly string[],
  env: NodeJS.ProcessEnv,
  library: () => SystemLibrary = systemLibrary,
): boolean {
  try {
    const system = library()
    const duplicate = system.func('int posix_spawn_file_actions_adddup2(void *, int, int)')
    const [attributes, actions] = [Buffer.alloc(ROOM), Buffer.alloc(ROOM)]
    const failures = [
      system.func('int posix_spawnattr_init(void *)')(attributes),
      system.func('int posix_spawnattr_setflags(void *, short)')(attributes, IN_ITS_OWN_SESSION),
      system.func('int responsibility_spawnattrs_setdisclaim(void *, int)')(attributes, 1),
      system.func('int posix_spawn_file_actions_init(void *)')(actions),
      // The runtime keeps even the first three from what it starts. A duplicate is free of that.
      ...[0, 1, 2].flatMap((descriptor) => [
        duplicate(actions, descriptor, SPARE),
        duplicate(actions, SPARE, descriptor),
      ]),
      system.func('int posix_spawn_file_actions_addclose(void *, int)')(actions, SPARE),
    ]
    if (failures.some(Boolean)) return false
    const variables = Object.entries(env).map(([name, value]) => `${name}=${value}`)
    const spawn = system.func(
      'int posix_spawn(int *, const char *, void *, void *, const char **, const char **)',
    )
    const pid = new Int32Array(1)
    return spawn(pid, command[0], actions, attributes, [...command, null], [...variables, null]) === 0
  } catch {
    return false
  }
}

export function systemLibrary(): SystemLibrary {
  const koffi = createRequire(import.meta.url)('koffi') as typeof import('koffi')
  return koffi.load(null)
}
