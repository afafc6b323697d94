import { readFile } from 'node:fs/promises'
import type { Socket } from 'node:net'
import { endianness } from 'node:os'

const CONNECTIONS = '/proc/net/tcp'
/** The list changes while it is read, and may lack somebody who is there. */
const LOOKS = 3

/**
 * Whether the program at the other end of a connection within this machine is the own user's. Any other user can
 * connect just as well. Where the system does not tell, everybody counts as one's own.
 */
export async function isOwnConnection({ remotePort, localPort }: Socket): Promise<boolean> {
  if (process.platform !== 'linux') return true
  const ends = `${loopback(remotePort!)} ${loopback(localPort!)} `
  for (let look = 0; look < LOOKS; look++) {
    const row = (await readConnections()).find((line) => line.includes(ends))
    if (row) return Number(row.trim().split(/\s+/)[OWNER]) === process.getuid!()
  }
  return false
}

const OWNER = 7
const LOOPBACK = endianness() === 'LE' ? '0100007F' : '7F000001'
const loopback = (port: number) => `${LOOPBACK}:${port.toString(16).toUpperCase().padStart(4, '0')}`

let reading: Promise<unknown> = Promise.resolve()
let next: Promise<readonly string[]> | undefined

/** One look for all who have come since the last one began. */
function readConnections(): Promise<readonly string[]> {
  next ??= reading.then(async () => {
    next = undefined
    const text = readFile(CONNECTIONS, 'latin1')
    reading = text.catch(() => {})
    return (await text).split('\n')
  })
  return next
}
