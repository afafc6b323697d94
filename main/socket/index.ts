export {
  CONTROL_MAX_UNREAD_BYTES,
  CONTROL_SILENCE_MS,
  ControlServer,
  sendToClient,
} from './control-server.ts'
export type { ControlClient, ControlDrainReceipt } from './control-server.ts'
export { rotateControlFileToken, safeEqualToken } from './control-token.ts'
export { jsonLine } from './json-line.ts'
export { probeControlSocketLiveness } from './socket-path.ts'
export { CONTROL_DIRECTORY_MODE, CONTROL_FILE_MODE } from './modes.ts'
