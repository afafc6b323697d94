// What other subsystems may use of this one.
export * from './browser-sessions.ts'
export * from './page-surfaces.ts'
