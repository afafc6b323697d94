import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { readdirSync, readFileSync, readlinkSync, statSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { lockFileBeside } from './lock-file-holder.ts'
import type { LeaseHolder } from './lock-file-holder.ts'

/** Linux frees an abstract socket name with its process, so a crash leaves nothing behind. */
export async function holdAbstractName(leaseKey: string): Promise<LeaseHolder> {
  const name = `orlend-control-${createHash('sha256').update(leaseKey).digest('hex')}`
  const server = createServer((socket) => socket.destroy())
  server.listen(`\0${name}`)
  try {
    await once(server, 'listening')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE' || isHeldByThisUser(name)) throw error
    return lockFileBeside(leaseKey)
  }
  server.on('error', () => {})
  server.unref()

  let closing: Promise<void> | undefined
  return {
    held: () => server.listening,
    release: () => (closing ??= new Promise((resolve) => server.close(() => resolve()))),
  }
}

/** Anybody on the machine can take any name; what another user holds says nothing about our sockets. */
function isHeldByThisUser(name: string): boolean {
  const sockets = readFileSync('/proc/net/unix', 'utf8')
    .split('\n')
    .filter((line) => line.split('@', 2)[1] === name)
    .map((line) => `socket:[${line.split(/\s+/)[6]}]`)
  // A name that has just become free was most likely ours.
  return sockets.length === 0 || ownDescriptors().some((descriptor) => sockets.includes(descriptor))
}

function ownDescriptors(): string[] {
  const processes = readdirSync('/proc').filter((entry) => /^\d+$/.test(entry))
  return processes.flatMap((pid) => {
    const folder = join('/proc', pid, 'fd')
    if (unlessGone(() => statSync(folder).uid) !== process.getuid!()) return []
    const descriptors = unlessGone(() => readdirSync(folder)) ?? []
    return descriptors.flatMap((descriptor) => unlessGone(() => readlinkSync(join(folder, descriptor))) ?? [])
  })
}

/** Processes end and close their files while somebody looks at them. */
function unlessGone<Result>(look: () => Result): Result | undefined {
  try {
    return look()
  } catch {
    return undefined
  }
}
