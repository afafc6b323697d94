/*
 * Runs the whole page against a fake station filled with generated hosts and peers, in numbers
 * read from the URL hash. The lists are built first, then the station and the replaced API, and
 * rendering comes last so that the app finds the fake in place. Finding peers and testing a
 * connection get answers of their own here, laid over the plain bridge.
 */
import '../ui/theme.css'
import { createRoot } from 'react-dom/client'
import type { DiscoveredPeer, HostConnectionResult, RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { App } from '../app/app.tsx'
import { replaceOrlendApi } from '../app/bridge.ts'
import { state$ } from '../app/state.ts'
import { makeFakeBridge, makeFakeStation } from './fake-bridge.ts'

// The page with a fleet: "#30" has thirty Remotes, "#5,7" also seven machines that were only seen.
// With "#5,7,60" some answer only after a minute.
const [remotes = 0, seen = 0, seconds = 2] = location.hash.slice(1).split(',').map(Number)

const NAMES = [
  'atlas',
  'borealis',
  'mac-mini',
  'forge',
  'lighthouse',
  'macbook-pro',
  'mac-studio',
  'tavik',
  'vault',
]
const GLYPHS = [
  'compute-tower',
  'task-foundry',
  'watch-beacon',
  'relay-obelisk',
  'browser-lens',
  'chrono-drum',
  'agent-tavik',
  'terminal-dock',
  'request-gate',
  'remote-anchor',
  'artifact-vault',
]
/**
 * Names repeat with a number once the list runs out: index 8 is vault, 9 is atlas-2, 18 is
 * atlas-3. This keeps the ids distinct.
 */
const hosts = Array.from({ length: remotes }, (_, i): RemoteHost => {
  const label = `${NAMES[i % NAMES.length]}${i < NAMES.length ? '' : `-${Math.floor(i / NAMES.length) + 1}`}`
  const glyph = label.startsWith('mac') ? undefined : GLYPHS[i % GLYPHS.length]
  return {
    id: label,
    label,
    kind: 'remote',
    sshEndpoint: `op@${label}.example`,
    capabilities: i % 3 === 0 ? ['terminal', 'browser', 'herdr'] : ['terminal', 'browser'],
    ...(glyph && { appearance: { glyph } }),
  }
})
const systems = ['macOS', 'linux', 'iOS', 'windows', undefined]
/**
 * Every third peer is offline, beginning with peer-3; peer-5 has no os key at all.
 */
const peers = Array.from({ length: seen }, (_, i): DiscoveredPeer => {
  const os = systems[i % systems.length]
  return { name: `peer-${i + 1}`, addresses: [`100.64.0.${i + 1}`], online: i % 3 !== 2, ...(os && { os }) }
})

const station = makeFakeStation('command-center')
station.hosts = [...station.hosts, ...hosts]
replaceOrlendApi({
  ...makeFakeBridge(station),
  hostsDiscoverPeers: async () => ({ ok: true, peers }),
  hostsTest: (id) => {
    // The position decides the answer: forge at 3 is refused, macbook-pro at 5 waits the given
    // seconds, borealis at 1 reports 11 ms. An id outside the list gives -1 and succeeds at once.
    const at = hosts.findIndex((host) => host.id === id)
    if (at % 7 === 5)
      return new Promise<HostConnectionResult>((done) =>
        setTimeout(done, seconds * 1000, { ok: true, detail: '' }),
      )
    if (at % 7 === 3) return Promise.resolve({ ok: false, detail: 'connection refused' })
    return Promise.resolve({ ok: true, detail: 'up', latencyMs: 8 + at * 3 })
  },
})
Object.assign(window, { station, state$ })
createRoot(document.getElementById('root')!).render(<App />)
