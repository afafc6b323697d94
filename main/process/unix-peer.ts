import { existsSync } from 'node:fs'
import type { Socket } from 'node:net'
import { isAbsolute, join, normalize } from 'node:path'
import { Worker } from 'node:worker_threads'
import { getProcessIdentityMap } from './identity-map.ts'
import type { ProcessIdentityMap, ProcessPrincipal } from './identity-map.ts'
import { peerPidOf } from './peer-credentials.ts'
import type { PeerPidAnswer, PeerPidRequest } from './peer-pid-worker.ts'

export type ProcessAdmission =
  | { readonly ok: true; readonly peerPid: number; readonly principal: ProcessPrincipal }
  | { readonly ok: false; readonly denial: keyof typeof DENIALS; readonly message: string }

const DENIALS = {
  process_shared:
    'connecting process belongs to a background server that several agents share, and nobody can tell which of them asks',
  peer_pid_unavailable: 'could not attribute connecting process — process-bind requires a Unix peer PID',
  process_unbound:
    'connecting process is not a registered agent process — open the agent in Orlend Ruvoded first',
}

const HELPER = 'unix-peer-pid.py'
const SOURCES_SCRIPTS = join(import.meta.dirname, '..', '..', 'scripts')
/** Never looked up in PATH: the answer decides who may do what. */
const INTERPRETERS = ['/usr/bin/python3', '/bin/python3']

let helperRoots: readonly string[] = []

export function configurePeerPidHelperRoots(roots: readonly (string | undefined)[]): void {
  helperRoots = roots.filter((root) => root !== undefined && isAbsolute(root)).map((root) => normalize(root!))
}

/** Finds out for whom the process at the other end of a connection acts, without asking it. */
export async function admitProcessIdentity(
  socket: Socket,
  map: ProcessIdentityMap = getProcessIdentityMap(),
  readPeer: (socket: Socket) => Promise<number | undefined> | number | undefined = readUnixPeerPid,
): Promise<ProcessAdmission> {
  const opener = openers.get(socket) ?? rememberOpener(socket, map, readPeer)
  const { peerPid, startKey } = await opener
  if (peerPid === undefined) return denied('peer_pid_unavailable')
  const isStillThere = map.startKeyOf(peerPid) === startKey
  const principal = isStillThere ? map.resolveInTree(peerPid) : undefined
  if (principal === 'shared') return denied('process_shared')
  return principal ? { ok: true, peerPid, principal } : denied('process_unbound')
}

interface Opener {
  readonly peerPid: number | undefined
  readonly startKey?: string | undefined
}

/** A connection may outlive the process that has opened it, whose number then becomes another one's. */
const openers = new WeakMap<Socket, Promise<Opener>>()

function rememberOpener(
  socket: Socket,
  map: ProcessIdentityMap,
  readPeer: (socket: Socket) => Promise<number | undefined> | number | undefined,
): Promise<Opener> {
  const opener = Promise.resolve(readPeer(socket)).then((peerPid) => ({
    peerPid,
    startKey: peerPid === undefined ? undefined : map.startKeyOf(peerPid),
  }))
  openers.set(socket, opener)
  return opener
}

function denied(denial: keyof typeof DENIALS): ProcessAdmission {
  return { ok: false, denial, message: DENIALS[denial] }
}

/** The runtime does not tell who is at the other end of a socket, but the system does. */
export async function readUnixPeerPid(socket: Socket): Promise<number | undefined> {
  const descriptor = descriptorOf(socket)
  try {
    return descriptor === undefined ? undefined : peerPidOf(descriptor)
  } catch {
    return askPeerPidHelper(socket)
  }
}

/** The second way, for a machine on which the library does not work: a helper gets the socket and asks. */
export async function askPeerPidHelper(socket: Socket): Promise<number | undefined> {
  const descriptor = descriptorOf(socket)
  const helper = [...helperRoots, SOURCES_SCRIPTS].map((root) => join(root, HELPER)).find(existsSync)
  const interpreter = INTERPRETERS.find(existsSync)
  if (descriptor === undefined || !helper || !interpreter) return undefined
  const pid = await askWorker({ interpreter, helper, descriptor })
  // Once the connection is closed, its descriptor may have become another one's.
  return descriptorOf(socket) === descriptor ? pid : undefined
}

function descriptorOf(socket: Socket): number | undefined {
  const descriptor = (socket as unknown as { _handle?: { fd?: number } })._handle?.fd
  return descriptor !== undefined && descriptor >= 0 ? descriptor : undefined
}

const pending = new Map<number, (pid: number | undefined) => void>()
let worker: Worker | undefined
let requests = 0

/** Agents connect all the time, and starting a process takes a busy machine long: a thread does the waiting. */
function askWorker(request: Omit<PeerPidRequest, 'id'>): Promise<number | undefined> {
  worker ??= startWorker()
  const id = ++requests
  worker.postMessage({ id, ...request } satisfies PeerPidRequest)
  return new Promise((resolve) => pending.set(id, resolve))
}

function startWorker(): Worker {
  const started = new Worker(new URL('./peer-pid-worker.ts', import.meta.url))
  started.on('message', ({ id, pid }: PeerPidAnswer) => {
    pending.get(id)?.(pid)
    pending.delete(id)
  })
  started.on('error', (error) => console.error('[process] peer attribution failed', error))
  started.on('exit', () => {
    worker = undefined
    for (const resolve of pending.values()) resolve(undefined)
    pending.clear()
  })
  started.unref()
  return started
}
