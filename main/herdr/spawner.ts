/*
 * Starts a herdr client and hands back a handle to it. A local one is a child process held through
 * a lease, and one on another machine is opened over the transport's connection.
 */
import { appProcessPlane, resolvedSpawnEnvSync } from '../process/index.ts'
import { withSession } from './command-line.ts'
import { isKnownHerdrHost, unknownHerdrHost } from './known-hosts.ts'
import { openRemoteClient } from './remote-client.ts'
import type { HerdrTransport } from './transport.ts'
import type { HerdrSpawner } from './types.ts'

/** Starts herdr clients that run on, here or on other machines. */
export function createHerdrSpawner({ connect }: HerdrTransport): HerdrSpawner {
  return (hostId, args, session) => {
    // Checked first, so an unknown id neither starts a process nor opens a connection.
    if (!isKnownHerdrHost(hostId)) throw new Error(unknownHerdrHost(hostId))
    if (hostId !== 'local') return openRemoteClient(() => connect(hostId, args, session))
    const lease = appProcessPlane.spawnChild({
      source: 'herdr-client',
      purpose: purposeOf(args),
      command: 'herdr',
      args: withSession(args, session),
      env: resolvedSpawnEnvSync(),
    })
    return {
      kind: 'local-process',
      child: lease.io,
      // The lease, not the child, is what the process plane needs to end it.
      terminate: (reason) => appProcessPlane.terminate(lease, reason),
      forceTerminate: (reason) => appProcessPlane.forceTerminate(lease, reason),
    }
  }
}

/**
 * Whole words are compared, and control wins if observe is there too.
 */
function purposeOf(args: readonly string[]): string {
  if (args.includes('control')) return 'herdr-control:session-owned'
  return args.includes('observe') ? 'herdr-observe:observation-owned' : 'herdr-client:app-owned'
}
