/*
 * Runs a command on the machine that a host id stands for and turns failures into a result object.
 * Remote hosts are reached over ssh, while an id that is unknown or not remote runs here. Both
 * ways count an lsof that exits with 1 as a success.
 */
import { runCli } from '../process/index.ts'
import { findHostById } from '../hosts/index.ts'
import { herdrShutdownMessage } from './receipts.ts'
import type { SshTransport } from './ssh.ts'
import { routeTo } from './transport.ts'
import type { HerdrCliResult } from './types.ts'

export type MachineShell = (
  hostId: string,
  argv: readonly string[],
  timeoutMs?: number,
) => Promise<HerdrCliResult>

/** `lsof` ends with 1 when nobody listens. That is an answer. */
const LISTING = 'lsof'
const NOTHING_FOUND = 1

/** Runs one of the few commands that tell about a machine, on the machine itself. Never rejects. */
export function createMachineShell(ssh: SshTransport): MachineShell {
  return async (hostId, argv, timeoutMs = 8000) => {
    const host = findHostById(hostId)
    if (host?.kind !== 'remote') return runHere(argv, timeoutMs)
    if (!host.sshEndpoint) return { ok: false, stdout: '', error: `host ${hostId} has no ssh endpoint` }
    try {
      return { ok: true, stdout: await ssh.run(routeTo(hostId), argv, { budget: 'status' }) }
    } catch (error) {
      const { code } = error as { readonly code?: unknown }
      if (argv[0] === LISTING && code === NOTHING_FOUND) return { ok: true, stdout: '' }
      return { ok: false, stdout: '', error: herdrShutdownMessage(error) }
    }
  }
}

function runHere([command = '', ...args]: readonly string[], timeoutMs: number): Promise<HerdrCliResult> {
  if (command !== LISTING) return runCli(command, args, timeoutMs)
  // The shell runs the arguments as they stand, with sh filling $0, and forgives only exit code 1:
  // after a 1 the test succeeds and the whole ends with 0, after a 2 it fails.
  return runCli('/bin/sh', ['-c', `"$@" || [ $? -eq ${NOTHING_FOUND} ]`, 'sh', command, ...args], timeoutMs)
}
