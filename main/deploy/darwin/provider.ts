import { DeployFault, failedDeploy } from '../deploy-result.ts'
import type { RemoteDeploymentProvider } from '../deploy-result.ts'

export const darwinRemoteDeploymentProvider: RemoteDeploymentProvider = {
  platform: 'darwin',
  supportsBrowser: true,
  deploy: async ({ target }) => failedDeploy(target.host, new DeployFault('not yet', 'io'), target.progress),
}
