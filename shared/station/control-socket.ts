/** Where a station serves other stations, as its server and the program that relays to it must both know. */
export const STATION_CONTROL_HOME_ENV = 'ORLEND_STATION_HOME'
/** The name of that program. A connection that it did not make comes from this machine. */
export const STATION_PROGRAM = 'orlend-station'
/** Asks that program to begin with the choice of a protocol version. */
export const STATION_PROTOCOL_NEGOTIATION_ARG = '--protocol-preface'

export const stationControlDir = (home: string): string => `${home}/.orlend/station`
export const stationControlSocketPath = (stationHome: string): string => `${stationHome}/control.sock`

/** The variable names the folder of the socket itself, not a home above it. */
export const resolveStationControlHome = (
  home: string,
  given?: string,
  env: Readonly<Record<string, string | undefined>> = {},
): string => given?.trim() || env[STATION_CONTROL_HOME_ENV]?.trim() || stationControlDir(home)

/** How that program begins to say that no station runs on its machine. */
export const STATION_NOT_RUNNING = 'The station of this machine cannot be reached'
/** What it says when that station hangs up, as it does on whoever comes while it speaks with a Ruvoded Center. */
export const STATION_HUNG_UP = 'The station has closed the connection.'
