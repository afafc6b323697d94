// A whole small application in a process of its own. It says what happens on standard output.
import { createPlatform } from '../index.ts'

const { app, openWindow } = createPlatform({
  name: 'Small Application',
  version: '1.0.0',
  appPath: import.meta.dirname,
  isPackaged: false,
})

const say = (...words: unknown[]) => console.log(words.join(' '))

function isOnlyInstance(): boolean {
  try {
    return app.requestSingleInstanceLock()
  } catch (error) {
    console.error((error as Error).message)
    // Ends before the exit listener below is attached, so a failed lock leaves its sentence on
    // standard error and no line on standard output.
    process.exit(1)
  }
}

if (!isOnlyInstance()) {
  say('refused')
  if (app.hasSwitch('tells')) await openWindow({ width: 400, height: 300, title: 'Why' }).opened()
  app.quit()
} else {
  // The number of quits still to prevent: with --stubborn the first before-quit finds 1 and is
  // prevented, the second finds 0 and passes.
  let preventions = app.hasSwitch('stubborn') ? 1 : 0
  app.on('second-instance', (event, args) => {
    say('second', ...args.slice(1))
    // A rejected promise is how this application turns a second start away.
    if (args.includes('--impossible')) event.waitFor(Promise.reject(new Error('it rests.')))
    event.waitFor(window.opened())
  })
  app.on('open-url', (_, url) => say('url', url))
  app.on('before-quit', (event) => {
    say('before-quit')
    if (preventions-- > 0) event.preventDefault()
  })
  app.on('will-quit', () => say('will-quit'))
  app.on('window-all-closed', () => say('all closed'))
  process.on('SIGUSR2', () => app.quit())
  process.once('exit', () => say('exit'))

  await app.whenReady()
  // The variable is handed to the new process, which has the same switches and would otherwise
  // relaunch without end.
  if (app.hasSwitch('relaunch') && !process.env.RELAUNCHED) {
    app.relaunch({ RELAUNCHED: '1' })
    app.exit(0)
  }
  const window = openWindow({ width: 400, height: 300, title: 'Small' })
  // When the reason is moved, the page has to be loaded again, as its former process is gone.
  window.contents.on('render-process-gone', ({ reason }) => {
    if (reason === 'moved') window.contents.reload()
  })
  window.on('close', () => say('close'))
  window.on('closed', () => say('closed'))
  try {
    await window.loadUrl('data:text/html,<title>Small</title>small')
    say('shown')
  } catch (error) {
    say('failed:', (error as Error).message)
    app.exit(1)
  }
}
