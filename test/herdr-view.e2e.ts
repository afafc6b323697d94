/*
 * Works in one herdr pane through its view: keys, composed letters, pictures, the mouse, copy and
 * paste, and then the loss of the server and of the pane itself. A small program in the pane
 * prints each piece of input as JSON, so control characters can be read off the screen and
 * compared. That program has to be running for the input checks and is ended with `q`, after which
 * the shell takes over. Two cards point to the same pane, to show what happens when it is opened
 * twice.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { CanvasNode } from '../shared/canvas/types.ts'
import { HomeWithAgents } from './harness/agents.ts'
import { startApplication } from './harness/application.ts'
import { becomeCenter, takesInput, writeAside } from './harness/canvas.ts'
import { StandInHerdr } from './harness/herdr.ts'

/** Prints whatever is typed, and follows the mouse. */
const ECHO = `
  process.stdin.setRawMode(true)
  process.stdout.write('\\x1b[?1003h\\x1b[?1006hready\\r\\n')
  process.stdin.on('data', (data) => {
    process.stdout.write(JSON.stringify(data.toString()) + '\\r\\n')
    if (data.toString() === 'q') process.exit()
  })`

interface Pane {
  readonly pane_id: string
  readonly terminal_id: string
  readonly workspace_id: string
}

/**
 * The name is also the text of the card, by which `open` finds it.
 */
const cardOf = (name: string, y: number, { pane_id, terminal_id, workspace_id }: Pane): CanvasNode => ({
  id: name,
  type: 'text',
  text: name,
  x: 0,
  y,
  width: 260,
  height: 110,
  devev: {
    entity: { kind: 'herdr' },
    herdr: { host: 'local', workspaceId: workspace_id, paneId: pane_id, terminalId: terminal_id },
  },
})

/** The views that are open, and what the one in the focus shell shows. */
function viewsOf(page: Page) {
  const all = page.getByRole('region', { name: 'Herdr terminal' })
  // The terminal draws blanks as non-breaking spaces, which would not match the plain ones in the
  // expected text.
  const screen = async () => (await all.last().locator('.xterm-rows').innerText()).replaceAll('\xa0', ' ')
  const shows = (text: string) => expect.poll(screen).toContain(text)
  return { all, screen, shows, open: (name: string) => page.getByRole('group', { name }).dblclick() }
}

test('an operator works in a pane, loses its server, and goes on in the same pane', async () => {
  using home = new HomeWithAgents()
  writeFileSync(join(home.path, 'echo.mjs'), ECHO)
  await using herdr = new StandInHerdr(home.path)
  await herdr.start()
  const makePane = async (): Promise<Pane> =>
    (await herdr.ask('workspace.create', { cwd: home.path })).root_pane
  const pane = await makePane()
  await using app = await startApplication({ home: home.path, env: { ORLEND_DIALOGS: home.dialogs } })
  const { page } = app
  await becomeCenter(page)
  await writeAside(page, { nodes: [cardOf('build', 0, pane), cardOf('again', 150, pane)], edges: [] })
  await page.reload()
  const { all, screen, shows, open } = viewsOf(page)
  const { keyboard } = page

  await open('build')
  await all.waitFor()
  await keyboard.type('clear; node echo.mjs\r')
  await shows('ready')
  // What a program in a terminal should receive for each key. The terminal is in raw mode, so
  // Control+C arrives as a character and does not end the program.
  const keys = {
    'Control+C': '\x03',
    Escape: '\x1b',
    Enter: '\r',
    'Shift+Tab': '\x1b[Z',
    'Alt+b': '\x1bb',
    'Control+W': '\x17',
  }
  for (const [key, sent] of Object.entries(keys)) {
    await keyboard.press(key)
    await shows(JSON.stringify(sent))
  }

  // As an accent that was pressed before its letter.
  const keyboardOfSystem = await page.context().newCDPSession(page)
  // Begins a composition with the accent and then inserts the finished letter. The quotes in the
  // check make sure that the letter came alone, without the accent before it.
  await keyboardOfSystem.send('Input.imeSetComposition', { text: '´', selectionStart: 1, selectionEnd: 1 })
  await keyboardOfSystem.send('Input.insertText', { text: 'é' })
  await shows('"é"')

  await page.evaluate(`const canvas = new OffscreenCanvas(9, 9)
    canvas.getContext('2d')
    canvas.convertToBlob()
    .then((picture) => navigator.clipboard.write([new ClipboardItem({ 'image/png': picture })]))`)
  await keyboard.press('Shift+Insert')
  // The picture arrives as the path of a file, between the two marks of a bracketed paste,
  // ESC[200~ and ESC[201~.
  await expect.poll(screen).toMatch(/"\\u001b\[200~\S+\.png\\u001b\[201~"/)
  await page.evaluate(`const data = new DataTransfer()
    data.items.add(new File(['a picture'], 'photo.jpeg'))
    const drop = new DragEvent('drop', { dataTransfer: data, bubbles: true, cancelable: true })
    document.querySelector('.xterm-screen').dispatchEvent(drop)`)
  await expect.poll(screen).toMatch(/\S+\.jpg\\u001b/)

  await all.locator('.xterm-screen').hover()
  await page.mouse.wheel(0, 120)
  // Button 65 is the wheel turned down, and one turn of 120 must give three reports. They may come
  // in one piece or in several, so quotes and line breaks are allowed between them.
  await expect.poll(screen).toMatch(/(\\u001b\[<65;\d+;\d+M["\s]*){3}/)

  // The program follows the mouse, and its text can be selected all the same.
  await all.getByText('ready').dblclick({ force: true })
  await keyboard.press('Control+Shift+C')
  // The copy takes its time, of which the page hears nothing.
  const paste = () => keyboard.press('Control+Shift+V')
  await expect.poll(() => paste().then(screen)).toContain('"ready"')

  // Two lines would run at once: they are pasted after a yes only.
  await page.evaluate(`navigator.clipboard.writeText('one\\ntwo')`)
  await paste()
  await expect.poll(() => existsSync(`${home.dialogs}.asked`)).toBe(true)
  // Waits until the page has caught up, because text that is absent too early proves nothing.
  await takesInput(page)
  expect(await screen()).not.toContain('two')
  home.answerDialogs(1)
  await paste()
  await shows('"one\\ntwo"')

  // Takes the keyboard out of the terminal, so that `z` goes nowhere, and Tab brings it back.
  // Waiting for `q` first gives a stray `z` the time to appear.
  await keyboard.press('Control+F6')
  await keyboard.type('z')
  await keyboard.press('Tab')
  await keyboard.type('q')
  await shows('"q"')
  expect(await screen()).not.toContain('"z"')

  // Whoever opens the pane last has it.
  await page.getByRole('button', { name: 'Pin', exact: true }).click()
  await open('again')
  // Either view may be first in the page, so the notice is looked for in both.
  await all.first().getByText('superseded').or(all.last().getByText('superseded')).waitFor()
  await keyboard.press('Meta+W')
  await expect.poll(() => all.count()).toBe(1)
  await all.getByRole('button', { name: 'Close' }).click()

  await open('build')
  await keyboard.type('echo before\r')
  await shows('before')
  await herdr.stop('SIGKILL')
  await all.getByText(/reconnecting…|pane closed/).waitFor()
  // The application has started another server, and somebody brings the session back.
  await expect.poll(() => herdr.ask('server.status').catch(() => undefined)).toBeDefined()
  const { pid } = await herdr.ask('server.status')
  try {
    // The view looks for the pane by its id, so it can only reconnect if the new session gives out
    // the same one.
    expect((await makePane()).pane_id).toBe(pane.pane_id)
    await all.getByText(/reconnecting…|pane closed/).waitFor({ state: 'detached' })
    await keyboard.type('echo after\r')
    await shows('after')

    await herdr.ask('pane.close', pane)
    await all.getByText('The pane is gone from its host.').waitFor()
    // It was the last of its workspace.
    const recreate = all.getByRole('button', { name: 'recreate' })
    await recreate.click()
    // Until the new pane is there, the view looks for the old one now and then.
    await recreate.waitFor({ state: 'detached' })
    await keyboard.type('pwd\r')
    // The new pane must start in the folder of the old one, not just open any shell.
    await shows(home.path)
    expect(app.complaints()).toBe('')
  } finally {
    process.kill(pid)
  }
})
