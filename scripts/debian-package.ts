import { spawnSync } from 'node:child_process'
import { existsSync, rmSync, writeFileSync } from 'node:fs'

const POLICY = '/usr/sbin/policy-rc.d'

/** Installs one of Debian's packages where this process may do that. Whatever services it brings are not started. */
export function installDebianPackage(name: string): boolean {
  if (process.getuid?.() !== 0 || spawnSync('apt-get', ['--version']).status !== 0) return false
  console.log(`Installing ${name} ...`)
  const startsNothing = !existsSync(POLICY)
  if (startsNothing) writeFileSync(POLICY, '#!/bin/sh\nexit 101\n', { mode: 0o755 })
  try {
    spawnSync('apt-get', ['update'], { stdio: 'ignore' })
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
    // A new machine may just be installing its updates.
    const wait = ['-o', 'DPkg::Lock::Timeout=300']
    return spawnSync('apt-get', [...wait, 'install', '-y', name], { stdio: 'ignore', env }).status === 0
  } finally {
    if (startsNothing) rmSync(POLICY, { force: true })
  }
}
