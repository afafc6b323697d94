// What other subsystems may use of this one.
export * from './herdr-facts.ts'
export { herdr$ } from './herdr-store.ts'
export { refreshHerdrMeta } from './meta-refresh.ts'
export { killHerdrPane } from './pane-actions.ts'
export { closeHerdrTerminal, openHerdrTerminal } from './pane-views.ts'
export { markHerdrPaneSeen } from './seen-marks.ts'
