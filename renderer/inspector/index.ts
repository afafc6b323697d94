// What other subsystems may use of this one.
export { cycleAlertFocus } from './attention/alerts.ts'
