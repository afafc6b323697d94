export { hostHasCapability } from '../hosts/host-record.ts'
export {
  findHostById,
  hostsSnapshot,
  setHostsSnapshot,
  subscribeHostsSnapshot,
} from '../hosts/routing-snapshot.ts'
