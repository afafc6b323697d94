// What other subsystems may use of this one.
export * from './chat-coarse.ts'
export * from './chat-surfaces.ts'
