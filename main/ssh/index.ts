export {
  SshExitError,
  SshInputError,
  SshTimeoutError,
  SshTransferExitError,
  describeSshError,
  isRefusedKey,
} from './failures.ts'
export {
  remoteOrlendStationCommand,
  remoteOrlendStationNegotiation,
  resolveRemotePackagedPlatform,
} from './packaged-platform.ts'
export type { RemotePackagedPlatform } from './packaged-platform.ts'
export {
  daemonHandoff,
  deploymentStream,
  homeDirectoryLookup,
  oneShot,
  dedicatedStream,
  unixForward,
} from './programs.ts'
export type { OneShotBudget } from './programs.ts'
export {
  makeRemoteCommand,
  makeRemoteStdin,
  parseRemoteUnixSocketPath,
  quoteRemoteToken,
} from './remote-command.ts'
export type { RemoteCommand } from './remote-command.ts'
export {
  remoteCat,
  remoteHerdrCli,
  remoteHermesCli,
  remoteHermesSession,
  remoteHostProbe,
  remoteProductVersion,
  remoteUname,
} from './remote-commands.ts'
export { parseHostSshRoute, parseSshRoute } from './route.ts'
export type { SshRoute } from './route.ts'
export { INPUT_CHUNK_LIMIT_BYTES } from './ssh-lease.ts'
export type { SshLease } from './ssh-lease.ts'
export { Ssh } from './ssh-service.ts'
export type { SshTransport } from './ssh-transport.ts'
