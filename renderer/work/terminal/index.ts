// What other subsystems may use of this one.
export * from './agent-seats.ts'
export * from './terminal-theme.ts'
export * from './terminals.ts'
export { withoutControls } from './text-intake.ts'
