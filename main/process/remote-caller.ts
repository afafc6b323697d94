import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import type { Socket } from 'node:net'
import { promisify } from 'node:util'
import { getProcessIdentityMap } from './identity-map.ts'
import { resolveSystemPs } from './ps-table.ts'
import { readUnixPeerPid } from './unix-peer.ts'

interface Program {
  readonly pid: number
  readonly parentPid: number
  readonly uid: number
  readonly name: string
  /** With its arguments. */
  readonly command: string
}

const SSH_SERVERS = /^(?:sshd|dropbear|tailscaled)/
const ROOT = 0

/**
 * Whether another machine is at the other end of a connection: its ssh has made it, or has started `relay`, which did.
 * A program that has left its family is the system's child and not the ssh server's. Only the system's own server
 * counts, since anybody may run one under the same name.
 */
export async function comesThroughSsh(
  socket: Socket,
  relay: string,
  agents = getProcessIdentityMap(),
): Promise<boolean> {
  const pid = await readUnixPeerPid(socket)
  let program = pid === undefined ? undefined : await programOf(pid)
  // Who stands between the two is a shell that starts the relay, and no agent that was started in the same way.
  while (program && !isSshServer(program)) {
    if (!program.command.includes(relay)) return false
    program = await programOf(program.parentPid)
  }
  let server: Program | undefined
  for (; program && isSshServer(program); program = await programOf(program.parentPid)) server = program
  if (!server || agents.resolveInTree(server.pid, Infinity)) return false
  return server.uid === ROOT || process.env.ORLEND_E2E === '1'
}

const isSshServer = ({ name }: Program) => SSH_SERVERS.test(name)

const programOf = (pid: number): Promise<Program | undefined> =>
  (process.platform === 'linux' ? fromProc(pid) : programFromPs(pid)).catch(() => undefined)

async function fromProc(pid: number): Promise<Program | undefined> {
  const [status, command] = await Promise.all(
    ['status', 'cmdline'].map((file) => readFile(`/proc/${pid}/${file}`, 'utf8')),
  )
  const [, name, parentPid, uid] = /^Name:\s*(.*)\n[^]*^PPid:\s*(\d+)\n[^]*^Uid:\s*(\d+)/m.exec(status!) ?? []
  if (!name) return undefined
  return { pid, parentPid: Number(parentPid), uid: Number(uid), name, command: command! }
}

export async function programFromPs(pid: number): Promise<Program | undefined> {
  const columns = ['-o', 'ppid=', '-o', 'uid=', '-o', 'ucomm=', '-o', 'args=']
  const { stdout } = await promisify(execFile)(resolveSystemPs()!, ['-ww', '-p', String(pid), ...columns])
  const [, parentPid, uid, name, command] = /^\s*(\d+)\s+(\d+)\s+(\S+)\s+(.*)/.exec(stdout) ?? []
  if (!name) return undefined
  return { pid, parentPid: Number(parentPid), uid: Number(uid), name, command: command! }
}
