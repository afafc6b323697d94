// What other subsystems may use of this one.
export * from './herdr-facts.ts'
export * from './herdr-surfaces.ts'
