export { scriptedTransportFor } from './scripted-mirror-transport.ts'
export { tailscalePeerCache } from './tailscale-peers.ts'
