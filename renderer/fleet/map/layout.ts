export const COMMAND_CENTER_ID = 'command-center'

/** A host may be called "command-center" too. */
export const stationNodeId = (hostId: string): string => `station:${hostId}`

export const ghostNodeId = (peerName: string): string => `ghost:${peerName}`
