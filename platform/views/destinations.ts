import { lookup, resolve4, resolve6 } from 'node:dns/promises'
import { connect, isIP, type Socket } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import type { NetworkPolicy } from './types.ts'

const NAMES_AT_ONCE = 32
const NAME_MS = 5_000
const SYSTEM_MS = 1_000

/** Where a partition may connect to. */
export class Destinations {
  policy: NetworkPolicy | undefined
  readonly #pending = new Map<string, Promise<readonly string[]>>()
  readonly #resolve: (host: string) => Promise<readonly string[]>

  constructor(resolve = resolveName) {
    this.#resolve = resolve
  }

  /** The addresses to dial, every one of them judged; none when the way is barred. */
  async of(host: string, port: number): Promise<readonly string[]> {
    const version = isIP(host)
    const decision = this.policy?.networkDecision(`http://${version === 6 ? `[${host}]` : host}:${port}/`)
    if (!decision || decision === 'deny') return []
    const addresses = version ? [host] : await this.#addressesOf(host)
    const allowed = decision === 'allow' || addresses.every((address) => this.policy!.allowsAddress(address))
    return allowed ? addresses : []
  }

  /** On its way there; nothing when the way is barred. */
  async dial(host: string, port: number): Promise<Socket | undefined> {
    const addresses = await this.of(host, port)
    return addresses.length > 0 ? dial(host, port, addresses) : undefined
  }

  /** Answers that come too late, and names beyond those that may be under way, count as unknown. */
  #addressesOf(host: string): Promise<readonly string[]> {
    const pending = this.#pending.get(host)
    if (pending) return pending
    if (this.#pending.size >= NAMES_AT_ONCE) return Promise.resolve([])
    const { promise, resolve } = Promise.withResolvers<readonly string[]>()
    const timer = setTimeout(resolve, NAME_MS, [])
    this.#resolve(host).then(resolve, () => resolve([]))
    this.#pending.set(host, promise)
    void promise.then(() => {
      clearTimeout(timer)
      this.#pending.delete(host)
    })
    return promise
  }
}

/** Nothing is resolved again: a name may have changed its addresses since they were judged. */
function dial(host: string, port: number, addresses: readonly string[]): Socket {
  const judged = addresses.map((address) => dialledAt(host, address))
  return connect({
    host: 'judged',
    port,
    allowHalfOpen: true,
    noDelay: true,
    autoSelectFamily: true,
    lookup: (_host, _options, give) =>
      give(
        null,
        judged.map((address) => ({ address, family: isIP(address) })),
      ),
  })
}

async function resolveName(host: string): Promise<readonly string[]> {
  const tested = testedHost(host)
  if (tested) return [tested.judged]
  const system = lookup(host, { all: true }).then((answers) => answers.map(({ address }) => address))
  const known = await Promise.race([system, sleep(SYSTEM_MS, undefined, { ref: false })])
  // The system looks up two names at a time: with two that nobody answers for, all others would wait as well.
  return known ?? Promise.race([system, askNameServers(host).catch(() => system)])
}

/** Knows nothing of the names that the machine itself has given. */
async function askNameServers(host: string): Promise<readonly string[]> {
  const answers = await Promise.allSettled([resolve4(host), resolve6(host)])
  const addresses = answers.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value : []))
  if (addresses.length === 0) throw new Error(`${host} has no address`)
  return addresses
}

/**
 * Tests have no names and no public addresses of their own. With "HOST=JUDGED>DIALLED,…" in ORLEND_E2E_HOSTS a name
 * stands for the one address, and its connections go to the other.
 */
function testedHost(host: string): { readonly judged: string; readonly dialled: string } | undefined {
  if (process.env.ORLEND_E2E !== '1') return undefined
  for (const entry of (process.env.ORLEND_E2E_HOSTS ?? '').split(',')) {
    const [, name, judged, dialled] = /^(.+)=(.+)>(.+)$/.exec(entry) ?? []
    if (name === host) return { judged: judged!, dialled: dialled! }
  }
  return undefined
}

const dialledAt = (host: string, address: string) => testedHost(host)?.dialled ?? address
