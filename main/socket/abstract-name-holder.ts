import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:net'
import type { LeaseHolder } from './listener-lease.ts'

/** Linux frees an abstract socket name with its process, so a crash leaves nothing behind. */
export async function acquireLinuxAbstractLease(leaseKey: string): Promise<LeaseHolder> {
  const digest = createHash('sha256').update(leaseKey).digest('hex')
  const server = createServer((socket) => socket.destroy())
  server.listen(`\0orlend-control-${digest}`)
  await once(server, 'listening')
  server.on('error', () => {})
  server.unref()

  let closing: Promise<void> | undefined
  return {
    held: () => server.listening,
    release: () => (closing ??= new Promise((resolve) => server.close(() => resolve()))),
  }
}
