export { deployRemote } from './deploy-remote.ts'
export type { DeployNeeds } from './deploy-remote.ts'
