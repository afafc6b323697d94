// What a terminal is drawn with, its own or a pane of another program. It brings the emulator, so it is loaded late.
export * from './terminal-frame.tsx'
export * from './terminal-place.tsx'
export * from './terminal-widget.ts'
