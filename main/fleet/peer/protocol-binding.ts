import type { StationProtocolPeerDiagnostics } from '../../station/index.ts'

/** Which protocol a session speaks, and what its two ends said of themselves. */
export type StationProtocolBinding =
  | {
      readonly compatibility: 'compatible' | 'deprecated'
      readonly negotiatedProtocol: number
      readonly local: StationProtocolPeerDiagnostics
      readonly peer: StationProtocolPeerDiagnostics
    }
  /** The peer's program knows nothing of other versions. */
  | {
      readonly compatibility: 'legacy-v2'
      readonly negotiatedProtocol: 2
      readonly local: StationProtocolPeerDiagnostics
    }

export const bindNegotiatedStationProtocol = (
  negotiatedProtocol: number,
  local: StationProtocolPeerDiagnostics,
  peer: StationProtocolPeerDiagnostics,
): StationProtocolBinding => ({
  compatibility: [local, peer].some(({ support }) => negotiatedProtocol < support.warnBelow)
    ? 'deprecated'
    : 'compatible',
  negotiatedProtocol,
  local,
  peer,
})
