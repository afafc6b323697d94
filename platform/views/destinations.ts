import { lookup } from 'node:dns/promises'
import { isIP } from 'node:net'
import type { NetworkPolicy } from './types.ts'

const NAMES_AT_ONCE = 32
const NAME_MS = 5_000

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

async function resolveName(host: string): Promise<readonly string[]> {
  const tested = testedHost(host)
  if (tested) return [tested.judged]
  const answers = await lookup(host, { all: true })
  return answers.map(({ address }) => address)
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

export const dialledAt = (host: string, address: string) => testedHost(host)?.dialled ?? address
