export {
  DARWIN_REMOTE_DEPLOY_DISABLED_DETAIL,
  RELEASE_CAPABILITIES,
  computeDeployCapabilities,
} from './deploy-capabilities.ts'
export {
  CAPABILITIES_IN_STORAGE_ORDER,
  RemoteHostsError,
  hermesKeyFor,
  hostHasCapability,
} from './host-record.ts'
export { ensureHostRegistryState, restHostState, upsertHostState, wakeHostState } from './host-rows.ts'
export { HostsService } from './hosts-service.ts'
export {
  findHostByHermesId,
  findHostById,
  hostsSnapshot,
  hostsWithCapability,
  setHostsSnapshot,
  subscribeHostsSnapshot,
  subscribeRouteChanges,
} from './routing-snapshot.ts'
