import { constants } from 'node:fs'

/** For files that a program of somebody else has written: reading a named pipe would wait for its writer. */
export const READ_WITHOUT_WAITING = constants.O_RDONLY | constants.O_NONBLOCK
