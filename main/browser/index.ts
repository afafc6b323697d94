export { classifyBrowserTarget } from './browser-target.ts'
export { installedBrowserProbe } from './readiness/installed-probe.ts'
