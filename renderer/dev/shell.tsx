import '../ui/theme.css'
import { createRoot } from 'react-dom/client'
import { App } from '../app/app.tsx'
import { replaceOrlendApi } from '../app/bridge.ts'
import { commitDoc } from '../app/document/document.ts'
import { state$ } from '../app/state.ts'
import { updateState$ } from '../app/update.ts'
import { makeFakeBridge, makeFakeStation } from './fake-bridge.ts'

// The whole page over a fake main process. "#fresh" starts as a new installation.
const station = makeFakeStation(location.hash === '#fresh' ? '' : 'command-center')
const bridge = makeFakeBridge(station)
replaceOrlendApi(bridge)
Object.assign(window, { station, bridge, state$, updateState$, commitDoc })
createRoot(document.getElementById('root')!).render(<App />)
