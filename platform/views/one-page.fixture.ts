// A small application with one web page, in a process of its own; it is forced to quit by SIGUSR2.
import { createPlatform } from '../index.ts'

const { app, views } = createPlatform({
  name: 'One Page',
  version: '1.0.0',
  appPath: import.meta.dirname,
  isPackaged: false,
})
process.once('SIGUSR2', () => app.exit())
views.endFormer()
if (!app.hasSwitch('empty')) await views.open(views.fromPartition('persist:one')).loadUrl('about:blank')
console.log('ready')
setInterval(() => {}, 1000)
