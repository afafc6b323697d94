import { existsSync } from 'node:fs'
import { installDebianPackage } from './debian-package.ts'

export const SSH_SERVER = '/usr/sbin/sshd'

/** The tests reach a second machine, which is this one, through a real ssh server. */
export function ensureSshServer(): void {
  if (existsSync(SSH_SERVER) || (installDebianPackage('openssh-server') && existsSync(SSH_SERVER))) return
  console.error(`The tests need OpenSSH's server, ${SSH_SERVER}. Install it with your system's packages.`)
  process.exit(1)
}
