export { makeLinkOpener } from './open-link.ts'
export { installedBrowserProbe } from './readiness/installed-probe.ts'
