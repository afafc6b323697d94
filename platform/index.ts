export type * from './types.ts'
export type * from './views/types.ts'
export { findBrowser } from './browser/find-browser.ts'
export { createPlatform, testPort, type PlatformOptions } from './platform.ts'
