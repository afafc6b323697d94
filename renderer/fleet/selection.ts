import type { DiscoveredPeer, RemoteHost } from '../../shared/ipc/records/hosts.ts'

/** The machine whose detail stands beside the map. */
export type FleetSelection =
  | { readonly kind: 'cc' }
  | { readonly kind: 'station'; readonly host: RemoteHost }
  | { readonly kind: 'ghost'; readonly peer: DiscoveredPeer }
