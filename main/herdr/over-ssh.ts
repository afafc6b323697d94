import {
  daemonHandoff,
  homeDirectoryLookup,
  makeRemoteCommand,
  makeRemoteStdin,
  oneShot,
  parseRemoteUnixSocketPath,
  parseSshRoute,
  remoteHerdrCli,
  remoteHostProbe,
  dedicatedStream,
  unixForward,
} from '../ssh/index.ts'
import type { SshTransport as Connections } from '../ssh/index.ts'
import type { SshTransport } from './ssh.ts'

/** herdr on other machines, through the operator's own ssh. */
export function herdrOverSsh(connections: () => Promise<Connections>): SshTransport {
  return {
    run: async (route, command, { budget, stdin }) => {
      const input = stdin && makeRemoteStdin(stdin)
      const program = oneShot(parseSshRoute(route), commandOf(command), { budget, ...(input && { input }) })
      return (await (await connections()).run(program)).stdout
    },
    // Whether herdr answers is seen by what it sends.
    connect: async (route, command) =>
      (await connections()).connect(
        dedicatedStream(parseSshRoute(route), commandOf(command), 'fast'),
        async (lease) => lease,
      ),
    forward: async (route, remoteSocket) => {
      const program = unixForward(parseSshRoute(route), parseRemoteUnixSocketPath(remoteSocket))
      const { localSocket, exitCode, close } = await (await connections()).forward(program)
      return { localSocket, closed: exitCode, close }
    },
    handoff: async (route, command, isReady) =>
      (await connections()).handoff(daemonHandoff(parseSshRoute(route), commandOf(command)), async () => {
        if (!(await isReady())) throw new Error('herdr server did not become ready')
      }),
    homeDirectory: async (route) =>
      (await (await connections()).run(homeDirectoryLookup(parseSshRoute(route)))).stdout,
  }
}

/** Another machine is asked for little else than herdr. */
function commandOf([program = '', ...args]: readonly string[]) {
  if (program === 'herdr') return remoteHerdrCli(args)
  return program === '/bin/sh' ? makeRemoteCommand(program, args) : remoteHostProbe([program, ...args])
}
