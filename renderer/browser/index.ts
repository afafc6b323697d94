// What other subsystems may use of this one.
export { cacheBrowserSession } from './browser-sessions.ts'
export { openDockBrowser } from './page-surfaces.ts'
