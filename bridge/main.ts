import type { BridgeContext } from '../shared/ipc/bridge-context.ts'
import { startBridge } from './bridge.ts'

declare const bridgeContext: BridgeContext

startBridge(bridgeContext)
