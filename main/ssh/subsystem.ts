import { homedir } from 'node:os'
import { join } from 'node:path'
import { Layer } from 'effect'
import { appProcessPlane, resolvedSpawnEnv } from '../process/index.ts'
import { Ssh } from './ssh-service.ts'
import { SshTransport } from './ssh-transport.ts'

export const OPENSSH_CLIENT_EXECUTABLE = '/usr/bin/ssh'

/** Connections to other machines, through the operator's own ssh. */
export const ssh = {
  services: Layer.sync(
    Ssh,
    () =>
      new SshTransport({
        controlDir: join(homedir(), '.orlend', 'ssh'),
        // Test runs reach their second machine through an ssh with settings of its own.
        sshExecutable: (process.env.ORLEND_E2E && process.env.ORLEND_SSH) || OPENSSH_CLIENT_EXECUTABLE,
        environment: resolvedSpawnEnv,
        processes: appProcessPlane,
      }),
  ),
}
