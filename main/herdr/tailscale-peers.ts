import { findHostById } from '../hosts/index.ts'
import { runCli } from '../process/index.ts'
import { rowOf, textOf } from './rows.ts'
import { withoutDots } from './serve-status.ts'

/** One machine of the operator's private network. */
interface TailscalePeer {
  readonly hostName?: string
  readonly dnsName?: string
  readonly ipv4?: string
  readonly online?: boolean
  readonly os?: string
}

export interface TailscaleStatus {
  readonly self?: TailscalePeer
  readonly peers: readonly TailscalePeer[]
}

interface PeerQuery {
  readonly hostId: string
  readonly sshEndpoint?: string
}

interface Options {
  readonly runStatus?: () => Promise<{ readonly ok: boolean; readonly stdout: string }>
  readonly ttlMs?: number
}

/** What this machine knows of its private network. Answers at once from what it knows, and looks again behind that. */
export class TailscalePeerCache {
  readonly #runStatus: NonNullable<Options['runStatus']>
  readonly #ttlMs: number
  #known: { readonly status: TailscaleStatus; readonly at: number } | undefined
  #refreshing: Promise<TailscaleStatus | undefined> | undefined

  constructor(options: Options = {}) {
    this.#runStatus = options.runStatus ?? (() => runCli('tailscale', ['status', '--json'], 6000))
    this.#ttlMs = options.ttlMs ?? 5 * 60_000
  }

  /** What is known without asking. No caller yet: for a page that cannot wait. */
  peek(): TailscaleStatus | undefined {
    return this.#known?.status
  }

  /** The name or address under which the machine can most likely be reached. */
  resolveHost(hostId: string): string | undefined {
    if (hostId === 'local') return undefined
    if (!this.#known || Date.now() - this.#known.at >= this.#ttlMs) void this.refresh()
    const sshEndpoint = findHostById(hostId)?.sshEndpoint
    return this.#known && resolveTailscaleHostForQuery({ hostId, sshEndpoint }, this.#known.status)
  }

  /** Nothing when it cannot be found out now. What was known stays. */
  refresh(): Promise<TailscaleStatus | undefined> {
    this.#refreshing ??= this.#load().finally(() => {
      this.#refreshing = undefined
    })
    return this.#refreshing
  }

  async #load(): Promise<TailscaleStatus | undefined> {
    try {
      const { ok, stdout } = await this.#runStatus()
      if (!ok) return undefined
      const status = parseTailscaleStatusJson(JSON.parse(stdout))
      this.#known = { status, at: Date.now() }
      return status
    } catch {
      return undefined
    }
  }
}

export const tailscalePeerCache = new TailscalePeerCache()

export function parseTailscaleStatusJson(raw: unknown): TailscaleStatus {
  const { Self, Peer, Peers } = rowOf(raw) ?? {}
  const rows = Object.values(rowOf(Peer) ?? (Array.isArray(Peers) ? Peers : []))
  return { self: peerOf(Self)[0], peers: rows.flatMap(peerOf) }
}

const IPV4 = /^\d{1,3}(\.\d{1,3}){3}$/

function peerOf(raw: unknown): readonly TailscalePeer[] {
  const row = rowOf(raw) ?? {}
  const addresses = Array.isArray(row.TailscaleIPs) ? row.TailscaleIPs : []
  const hostName = textOf(row.HostName)
  const dnsName = textOf(row.DNSName)
  const ipv4 = addresses.find((address) => typeof address === 'string' && IPV4.test(address))
  if (!hostName && !dnsName && !ipv4) return []
  const online = typeof row.Online === 'boolean' ? row.Online : undefined
  return [{ hostName, dnsName, ipv4, online, os: textOf(row.OS)?.trim() || undefined }]
}

export function resolveTailscaleHostForQuery(query: PeerQuery, status: TailscaleStatus): string | undefined {
  const peer = matchTailscalePeer(query, status)
  return (peer?.dnsName && withoutDots(peer.dnsName)) || peer?.ipv4
}

const LEAST_SCORE = 50

/** The machine that is most likely meant; of two that are as likely the first, and this machine last. */
export function matchTailscalePeer(
  query: PeerQuery,
  { peers, self }: TailscaleStatus,
): TailscalePeer | undefined {
  const tokens = candidateTokens(query)
  if (query.hostId === 'local' || tokens.length === 0) return undefined
  const [best] = [...peers, ...(self ? [self] : [])]
    .map((peer) => ({ peer, score: peerScore(peer, tokens) }))
    .toSorted((a, b) => b.score - a.score)
  return best && best.score >= LEAST_SCORE ? best.peer : undefined
}

/** What the machine may be called, by what we know of it. */
export function candidateTokens({ hostId, sshEndpoint }: PeerQuery): readonly string[] {
  const id = hostId.trim().toLowerCase()
  const endpoint = endpointHostToken(sshEndpoint)?.toLowerCase() ?? ''
  const plain = [id === 'local' ? '' : id, endpoint, firstLabel(endpoint)]
  return [...new Set([...plain, ...plain.map(normalized)])].filter(Boolean)
}

/** The host of an endpoint that may name a user as well. */
export function endpointHostToken(sshEndpoint?: string): string | undefined {
  return (
    sshEndpoint
      ?.trim()
      .replace(/^.*@/, '')
      .replace(/^\[|\]$/g, '') || undefined
  )
}

export function peerScore(peer: TailscalePeer, tokens: readonly string[]): number {
  const dnsName = withoutDots(peer.dnsName ?? '').toLowerCase()
  const hostName = (peer.hostName ?? '').toLowerCase()
  const plainName = normalized(hostName)
  const scoreOf = (token: string) => {
    if (firstLabel(dnsName) === token) return 100
    if (dnsName === token || dnsName.startsWith(`${token}.`)) return 95
    if (!plainName) return 0
    if (plainName === token || plainName === normalized(token)) return 80
    return token.length >= 4 && (hostName.includes(token) || plainName.includes(token)) ? 55 : 0
  }
  const presence = peer.online === undefined ? 0 : peer.online ? 5 : -20
  return Math.max(0, ...tokens.map(scoreOf)) + presence
}

const firstLabel = (name: string) => withoutDots(name.toLowerCase()).split('.', 1)[0]!
const normalized = (name: string) =>
  name
    .trim()
    .toLowerCase()
    .replaceAll("'", '')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
