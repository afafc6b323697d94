export {
  authorizeProductionLinuxDeployBundle,
  openVerifiedProductionLinuxDeployBundle,
  verifyProductionLinuxDeployBundle,
} from './bundle-authority.ts'
export type { BundleFile, EmbeddedReleaseTrust, VerifiedBundleEntry } from './types.ts'
