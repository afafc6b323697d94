import { findHostById } from '../hosts/index.ts'
import {
  describeSshError,
  homeDirectoryLookup,
  oneShot,
  parseHostSshRoute,
  parseRemoteUnixSocketPath,
  remoteCat,
  unixForward,
} from '../ssh/index.ts'
import type { SshTransport } from '../ssh/index.ts'
import { TermControlClient } from './control-client.ts'
import { termControlSocketPath, termControlTokenPath } from './control-protocol.ts'
import type { TerminalLine } from './remote-terminals.ts'

/** The other station may be busy, and the line slow. */
const CONNECT_TIMEOUT_MS = 12_000

/** Reaches the terminal socket of another machine through a socket of this one. */
export async function connectTerminals(ssh: SshTransport, hostId: string): Promise<TerminalLine> {
  const host = findHostById(hostId)
  if (host?.kind !== 'remote' || !host.sshEndpoint)
    throw new Error(`host ${hostId} is not a remote SSH endpoint`)
  const route = parseHostSshRoute(host)
  const found = await ssh.run(homeDirectoryLookup(route)).catch((error: unknown) => {
    throw new Error(`${host.label} cannot be reached: ${describeSshError(error)}`)
  })
  const home = found.stdout.trim()
  const [forward, token] = await Promise.allSettled([
    ssh.forward(unixForward(route, parseRemoteUnixSocketPath(termControlSocketPath(home)))),
    ssh.run(oneShot(route, remoteCat(termControlTokenPath(home)))),
  ])
  const close = async () => {
    if (forward.status === 'fulfilled') await forward.value.close()
  }
  try {
    if (forward.status === 'rejected') throw forward.reason
    const secret = token.status === 'fulfilled' ? token.value.stdout.trim() : ''
    if (secret === '') {
      throw new Error(
        `no term control on ${hostId} — Orlend is not running there (open app or Settings → Deploy Remote)`,
      )
    }
    const client = await TermControlClient.connect({
      socketPath: forward.value.localSocket,
      token: secret,
      timeoutMs: CONNECT_TIMEOUT_MS,
    }).catch((error: Error) => {
      throw new Error(
        `cannot reach term control on ${hostId} (${error.message}). Ensure Orlend Ruvoded is running on that machine.`,
      )
    })
    return {
      client,
      close: async () => {
        client.close()
        await close()
      },
    }
  } catch (error) {
    await close()
    throw error
  }
}
