/*
 * Finds out whether another machine runs macOS or Linux, and gives the command that runs the
 * installed station program there. The machine is asked with `uname`, the answer is decoded
 * strictly, and the two command builders take the resulting `RemotePackagedPlatform`. Its
 * constructor is private, so `decode` is the one place where such an object is made.
 */
import { Data } from 'effect'
import { STATION_PROTOCOL_NEGOTIATION_ARG } from '../../shared/station/control-socket.ts'
import { oneShot } from './programs.ts'
import { makeRemoteCommand } from './remote-command.ts'
import type { RemoteCommand } from './remote-command.ts'
import { remoteUname } from './remote-commands.ts'
import type { SshRoute } from './route.ts'
import type { SshTransport } from './ssh-transport.ts'

export const DARWIN_PACKAGED_STATION_EXECUTABLE =
  '/Applications/Orlend Ruvoded.app/Contents/Resources/bin/orlend-station'
export const LINUX_PACKAGED_STATION_EXECUTABLE = '/opt/Orlend Ruvoded/resources/bin/orlend-station'

export class RemotePlatformProbeError extends Data.TaggedError('RemotePlatformProbeError')<{
  readonly endpoint: string
  readonly reason: 'malformed' | 'unsupported'
  readonly message: string
}> {}

/** What a machine itself said that it is. */
export class RemotePackagedPlatform {
  readonly name: 'darwin' | 'linux'

  private constructor(name: 'darwin' | 'linux') {
    this.name = name
  }

  /**
   * Compares the whole output, line break included. A single well-formed name such as “FreeBSD”
   * with its line break is `unsupported`; empty output, several lines or a name of more than 32
   * characters are `malformed`.
   */
  static decode(endpoint: string, output: string): RemotePackagedPlatform {
    if (output === 'Darwin\n') return new RemotePackagedPlatform('darwin')
    if (output === 'Linux\n') return new RemotePackagedPlatform('linux')
    throw /^[A-Za-z][A-Za-z0-9._-]{0,31}\n$/.test(output)
      ? new RemotePlatformProbeError({
          endpoint,
          reason: 'unsupported',
          message: 'remote platform does not have the Orlend Remote package installed',
        })
      : new RemotePlatformProbeError({
          endpoint,
          reason: 'malformed',
          message: `remote platform probe did not return one canonical uname record${remedyFor(output)}`,
        })
  }
}

/** A start file of the account that prints something spoils every answer, not only this one. */
const remedyFor = (output: string): string =>
  /^(?:Darwin|Linux)\n/m.test(output)
    ? ' — `ssh <endpoint> true` prints something, and must print nothing'
    : ''

export async function resolveRemotePackagedPlatform(
  ssh: SshTransport,
  route: SshRoute,
): Promise<RemotePackagedPlatform> {
  // A timeout or an exit code other than 0 passes through as the transport's own error; `decode`
  // judges only an answer that came.
  const { stdout } = await ssh.run(oneShot(route, remoteUname()))
  return RemotePackagedPlatform.decode(route.endpoint, stdout)
}

/**
 * Another platform needs an entry here as well as a branch in `decode`.
 */
const EXECUTABLES = {
  darwin: DARWIN_PACKAGED_STATION_EXECUTABLE,
  linux: LINUX_PACKAGED_STATION_EXECUTABLE,
}

/** Connects to the station that runs on the other machine. */
export const remoteOrlendStationCommand = ({ name }: RemotePackagedPlatform): RemoteCommand =>
  makeRemoteCommand(EXECUTABLES[name])

/** The same, beginning with the choice of a protocol version. */
export const remoteOrlendStationNegotiation = ({ name }: RemotePackagedPlatform): RemoteCommand =>
  makeRemoteCommand(EXECUTABLES[name], [STATION_PROTOCOL_NEGOTIATION_ARG])
