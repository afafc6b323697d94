export { appProcessPlane } from './app-process-plane.ts'
export { parseJson, runCli } from './cli.ts'
export { isExecutableFile } from './executable-file.ts'
export { TerminalLaunchError, validateExecutableShell } from './executable-shell.ts'
export { getProcessIdentityMap } from './identity-map.ts'
export type { ProcessIdentityMap, ProcessPrincipal } from './identity-map.ts'
export type {
  AppProcessExit,
  AppProcessIo,
  AppProcessLease,
  AppProcessPlane,
  AppTerminalIo,
  AppTerminalLease,
  SignalReceipt,
  TerminalExit,
} from './leases.ts'
export { probeNativeTerminalReadiness } from './native-terminal.ts'
export { comesThroughSsh } from './remote-caller.ts'
export { endLeftRunning, noteRunning } from './left-running.ts'
export { offspringOf } from './offspring.ts'
export { runOwnedFile } from './owned-file-run.ts'
export { runProcess } from './run-process.ts'
export { SHARED_SERVERS } from './shared-servers.ts'
export type { RunProcessResult } from './run-process.ts'
export {
  resolvedSpawnEnv,
  resolvedSpawnEnvSync,
  spawnEnvSettled,
  startProgramsAfter,
} from './spawn-environment.ts'
export { admitProcessIdentity, readUnixPeerPid } from './unix-peer.ts'
export type { ProcessAdmission } from './unix-peer.ts'
