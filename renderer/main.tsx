/*
 * Writes the platform the bridge reports onto the html element, or 'unknown' without one, then
 * mounts the app.
 */
import './ui/theme.css'
import { createRoot } from 'react-dom/client'
import { App } from './app/app.tsx'
import { getOrlendApi } from './app/bridge.ts'

// Styles key on the value "darwin".
document.documentElement.dataset.orlendPlatform = getOrlendApi()?.platform ?? 'unknown'

const root = document.getElementById('root')
if (!root) throw new Error('Missing root element')
createRoot(root).render(<App />)
