/*
 * Checks three makers of dialogs against the answers that their callers get. The first group
 * drives the dialogs of a started desktop through a browser, playing the user on the page at
 * /dialog. The tests for macOS run on any system, because they pass a runner of their own or put a
 * false osascript first in PATH. The last test feeds scripted answers from a file. Tests in the
 * browser group share one desktop, the temporary folder and the place of the last choice, so those
 * that pick files and folders depend on their order.
 */
import { execFileSync } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, describe, expect, test, vi } from 'vitest'
import type { Locator, Page } from 'playwright-core'
import type { MessageBoxOptions, SavePathOptions, WindowOptions } from '../types.ts'
import { ORIGIN, startDesktop } from '../testing/desktop.ts'
import { createMacDialogs } from './mac-dialogs.ts'
import { createPageDialogs } from './page-dialogs.ts'
import { createScriptedDialogs } from './scripted-dialogs.ts'

const folder = mkdtempSync(join(tmpdir(), 'dialogs-'))
/**
 * Cancel has index 0 and is also the answer for closing, so a response of 1 can come from Quit
 * alone.
 */
const QUIT: MessageBoxOptions = {
  type: 'warning',
  title: 'Quit?',
  message: 'Work is under way.',
  detail: 'It stops.',
  buttons: ['Cancel', 'Quit'],
  defaultId: 0,
  cancelId: 0,
}
/**
 * The extension comes from the first filter: the name "state" ends up as state.db.
 */
const EXPORT: SavePathOptions = {
  title: 'Export',
  buttonLabel: 'Export backup',
  defaultName: 'state',
  filters: [{ name: 'SQLite database', extensions: ['db'] }],
}

describe('in windows of the browser', () => {
  const desktop = startDesktop()
  const { dialogs, windows } = desktop.platform
  // The desktop ends first, so that no dialog still reads the folder while it is removed.
  afterAll(async () => {
    await desktop.end()
    rmSync(folder, { recursive: true })
  })

  /** The user's view of the next dialog, once the one before has left the screen. */
  async function dialog(): Promise<Page> {
    // The first call has no earlier dialog and passes at once. Later calls wait, or userAt could
    // hand back the page that is just closing.
    await expect.poll(() => last?.isClosed() ?? true).toBe(true)
    last = await desktop.userAt('/dialog')
    return last
  }
  // It may stand below the function that uses it, since dialog() is first called when the tests
  // run, after this whole body.
  let last: Page | undefined

  /** The dialog may be gone before the click is over. */
  const choose = (button: Locator) => button.click().catch(unlessClosed)
  // Other errors are thrown again, so a button that cannot be found still fails its test.
  const unlessClosed = (error: Error) => {
    if (!error.message.includes('has been closed')) throw error
  }

  test('a message box answers with the pressed button, or with the one for closing', async () => {
    const pressed = dialogs.messageBox(undefined, QUIT)
    await choose((await dialog()).getByRole('button', { name: 'Quit' }))
    expect(await pressed).toEqual({ response: 1 })
    // The focus begins on Quit here. Escape must still give cancelId, 0, and not the index of the
    // focused button, 1.
    const escaped = dialogs.messageBox(undefined, { ...QUIT, defaultId: 1 })
    const focused = (await dialog()).getByRole('button', { name: 'Quit' })
    await focused.press('Escape').catch(unlessClosed)
    expect(await escaped).toEqual({ response: 0 })
    expect(windows()).toEqual([])
  })

  // The cases follow the terms of heightOf. QUIT as it stands has one row of message and one of
  // detail: 87.5 + 21 + 12 + 19.5 = 140. A field adds 46. The sixty lines run into the limit of
  // 360 for a detail, which gives 481.
  test.each<[string, Partial<MessageBoxOptions>]>([
    ['a line of detail', {}],
    ['nothing but the question', { detail: undefined }],
    ['a field', { input: 'Ada' }],
    [
      'a long detail',
      { detail: `${'The agents finish what they have in hand. '.repeat(5)}\n\nThen it ends.` },
    ],
    ['more than there is room for', { detail: 'One more line.\n'.repeat(60) }],
  ])('a question opens in the size that it needs: %s', async (_name, more) => {
    const box = { ...QUIT, ...more }
    // This opener notes the size that was asked for and then throws, so the estimate is known
    // without a second window on the screen.
    const opened = vi.fn<(options: WindowOptions) => never>(() => {
      throw new Error('no window')
    })
    await expect(createPageDialogs(opened, '').messageBox(undefined, box)).rejects.toThrow('no window')
    const answered = dialogs.messageBox(undefined, box)
    const page = await dialog()
    await page.getByRole('button', { name: 'Quit' }).waitFor()
    // The window already has the height that its page asked for. With an automatic height the body
    // shrinks or grows to its content, which is the number to compare with.
    const needed = await page.evaluate(() => {
      document.body.style.height = 'auto'
      return document.body.offsetHeight
    })
    await choose(page.getByRole('button', { name: 'Cancel' }))
    await answered
    // The estimate counts characters and not real line breaks, so it may be off by one row of the
    // message, which is 21 high.
    expect(Math.abs(opened.mock.calls[0]![0].height - needed)).toBeLessThanOrEqual(21)
  })

  test('a question is drawn on its own page only, not on the empty one that its window shows before', async () => {
    const answered = dialogs.messageBox(undefined, QUIT)
    const page = await dialog()
    const quit = page.getByRole('button', { name: 'Quit' })
    await quit.waitFor()
    const own = page.url()
    // The same page under another address must not draw the question. Going back to its own
    // address asks for the question once more, and it can still be answered.
    await page.goto(`${own}?title=Quit`)
    // A fixed wait is needed: a count of 0 would be true at once, before the page had time to draw
    // anything.
    await sleep(300)
    expect(await quit.count()).toBe(0)
    await page.goto(own)
    await choose(quit)
    expect(await answered).toEqual({ response: 1 })
  })

  // Tried again: a busy machine may pause for a second between two keys, and then the next one counts.
  test('an unexpected question is not answered by keys meant for elsewhere', { retry: 3 }, async () => {
    // With Quit as the default, an Enter that counted too early would show up as response 1.
    const box = { ...QUIT, defaultId: 1, isUnexpected: true }
    for (const input of [undefined, 'Ada']) {
      let answer: unknown
      // Not awaited, so that the keys can be pressed while the answer is still open.
      void dialogs.messageBox(undefined, { ...box, input }).then((given) => (answer = given))
      const page = await dialog()
      await page.getByText('Work is under way.').waitFor()
      // Twelve rounds with 100 ms between them keep the keys coming for more than a second. Escape
      // is among them, so the box must not be closed by stray keys either.
      for (let key = 0; key < 12; key++) {
        for (const name of ['x', 'Space', 'Enter', 'Escape']) await page.keyboard.press(name)
        await sleep(100)
      }
      expect(answer).toBeUndefined()
      // One that comes too early is dropped as well.
      const enter = async () => {
        await page.keyboard.press('Enter').catch(unlessClosed)
        return answer
      }
      // Tries lie 1200 ms apart, so that one follows a quiet time and counts. The input must still
      // be "Ada", untouched by the x and the spaces before. Without a field, toEqual takes an
      // undefined input as equal to none.
      await expect.poll(enter, { interval: 1200 }).toEqual({ response: 1, input })
    }
  })

  test('a web page gets no files by keys and clicks meant for elsewhere', { retry: 3 }, async () => {
    let answer: unknown
    const options = { title: 'Choose a folder', isUnexpected: true }
    const picked = dialogs.pickFolder(undefined, options).then((given) => (answer = given))
    const page = await dialog()
    const open = page.getByRole('button', { name: 'Open' })
    for (let round = 0; round < 12; round++) {
      await open.focus()
      await page.keyboard.press('Enter')
      await open.click()
      await sleep(100)
    }
    expect(answer).toBeUndefined()
    // The attribute stands on the body as long as presses are dropped. Once it is gone, the same
    // click is an answer.
    await page.locator('body:not([data-waits])').waitFor()
    await choose(open)
    // No test before this one has chosen a folder, so the dialog still begins in the home folder.
    expect(await picked).toEqual({ canceled: false, paths: [homedir()] })
  })

  // What follows the question mark, after a space or a line break, becomes the detail. The last
  // column is the button that has the focus at first: Cancel where a program will be stopped.
  test.each([
    ['Delete this relation?', '', 'OK'],
    ['Delete this node? Its program keeps running.', 'Its program keeps running.', 'OK'],
    ['Delete this node?\nIts program will be stopped.', 'Its program will be stopped.', 'Cancel'],
  ])('a page asks its user, and goes on meanwhile: %j', async (text, detail, focused) => {
    desktop.pages.question = ''
    const window = desktop.open()
    await window.loadUrl(`${ORIGIN}/question`)
    const user = await desktop.userAt('/question')
    // The promise stays open until the box is answered, so it is awaited only after the click.
    const answer = user.evaluate(`askUser(${JSON.stringify(text)})`)
    const page = await dialog()
    // The page still runs scripts while its question is open, which a built-in confirm() would
    // prevent.
    expect(await user.evaluate('1 + 1')).toBe(2)
    await page.getByRole('heading', { name: /^Delete this \w+\?$/ }).waitFor()
    expect(await page.locator('#detail').textContent()).toBe(detail)
    expect(await page.evaluate('document.activeElement.textContent')).toBe(focused)
    await choose(page.getByRole('button', { name: 'OK' }))
    expect(await answer).toBe(true)
    window.destroy()
  })

  test('a page whose user is asked takes no keys and clicks until he has answered', async () => {
    // The handlers note whatever reaches the page, so keys and clicks that are held back leave no
    // trace in the list.
    desktop.pages.waiting =
      '<body style="height: 99px"><script>heard = []; onkeydown = ({ key }) => heard.push(key); onclick = ondblclick = ({ type }) => heard.push(type)</script>'
    const window = desktop.open()
    await window.loadUrl(`${ORIGIN}/waiting`)
    const user = await desktop.userAt('/waiting')
    const answer = user.evaluate('askUser("Delete this node?")')
    const page = await dialog()
    await page.getByText('Delete this node?').waitFor()
    await user.keyboard.press('Delete')
    await user.mouse.dblclick(9, 9)
    await choose(page.getByRole('button', { name: 'OK' }))
    await answer
    await user.keyboard.press('a')
    await user.mouse.click(9, 9)
    // Neither the Delete key nor the double click was kept for later: the list has just what came
    // after the answer.
    expect(await user.evaluate('heard')).toEqual(['a', 'click'])

    // A page that is lost takes its question along, and the next one hears its user.
    const session = await user.context().newCDPSession(user)
    // The void lets evaluate return at once instead of waiting for an answer that will not come.
    await user.evaluate('void askUser("Delete this node?")')
    const left = await dialog()
    await left.getByText('Delete this node?').waitFor()
    // Both listeners are set before the crash, or the events could pass unheard.
    const back = new Promise<void>((resolve) => window.contents.once('did-finish-load', resolve))
    window.contents.once('render-process-gone', () => window.contents.reload())
    // The command may fail along with its page, so its outcome is ignored.
    session.send('Page.crash').catch(() => {})
    await expect.poll(() => left.isClosed()).toBe(true)
    await back
    await session.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'b' })
    const { result } = await session.send('Runtime.evaluate', { expression: 'heard.join()' })
    expect(result.value).toBe('b')
    window.destroy()
  })

  test('a question of the page is declined for its user, and its box closes', async () => {
    desktop.pages.declined = ''
    const window = desktop.open()
    await window.loadUrl(`${ORIGIN}/declined`)
    const user = await desktop.userAt('/declined')
    // The order matters: the first two leave the window usable for the next round, and destroy
    // ends it.
    const ways = [
      () => window.contents.declineQuestions(),
      () => window.contents.reload(),
      () => window.destroy(),
    ]
    for (const decline of ways) {
      // The catch is attached at once, since a reload or a destroyed window breaks off the
      // evaluation. Only declineQuestions leaves the page there to receive its false.
      const answer = user.evaluate('askUser("Delete this node?")').catch(() => 'nobody waits for it')
      const page = await dialog()
      await page.getByText('Delete this node?').waitFor()
      decline()
      await expect.poll(() => page.isClosed()).toBe(true)
      expect(await answer).toBe(decline === ways[0] ? false : 'nobody waits for it')
    }
  })

  test('a folder is found by its address and by walking', async () => {
    mkdirSync(join(folder, 'outer/inner'), { recursive: true })
    const picked = dialogs.pickFolder(undefined, { title: 'Open a local folder' })
    const page = await dialog()
    // Without exact, the label would also match longer ones that contain the word.
    await page.getByLabel('Folder', { exact: true }).fill(folder)
    await page.getByLabel('Folder', { exact: true }).press('Enter')
    // A double click walks into a folder, while the single click below merely selects one, and
    // Open answers with the selected one.
    await page.getByRole('option', { name: 'outer' }).dblclick()
    await page.getByRole('option', { name: 'inner' }).click()
    await choose(page.getByRole('button', { name: 'Open' }))
    expect(await picked).toEqual({ canceled: false, paths: [join(folder, 'outer/inner')] })
  })

  test('a file gets its extension, and an existing one is replaced only on a second press', async () => {
    writeFileSync(join(folder, 'outer/state.db'), 'old')
    const picked = dialogs.pickSavePath(undefined, EXPORT)
    const page = await dialog()
    // It begins where the last choice was made.
    await expect
      .poll(() => page.getByLabel('Folder', { exact: true }).inputValue())
      .toBe(join(folder, 'outer/inner'))
    await page.getByRole('button', { name: 'Up', exact: true }).click()
    // Its entry shows that the list of the outer folder has arrived, so Enter is pressed for a
    // file in the right place.
    await page.getByRole('option', { name: 'inner' }).waitFor()
    await page.getByLabel('Name').press('Enter')
    await page.getByText('This file exists.').waitFor()
    await choose(page.getByRole('button', { name: 'Export backup' }))
    expect(await picked).toEqual({ canceled: false, path: join(folder, 'outer/state.db') })
  })

  test('a file that must be new gets another name', async () => {
    const picked = dialogs.pickSavePath(undefined, { ...EXPORT, mustBeNew: true })
    const page = await dialog()
    await page.getByLabel('Name').press('Enter')
    await page.getByText('This file exists. Choose another name.').waitFor()
    // A second Enter would replace the file in the test before. Here it must not, or the answer
    // would be state.db.
    await page.getByLabel('Name').press('Enter')
    await page.getByLabel('Name').fill('newer')
    await choose(page.getByRole('button', { name: 'Export backup' }))
    expect(await picked).toEqual({ canceled: false, path: join(folder, 'outer/newer.db') })
  })

  test('only the folder that stands in the dialog is answered, and one that is gone is no place to begin', async () => {
    const picked = dialogs.pickFolder(undefined, { title: 'Open a local folder' })
    const page = await dialog()
    const place = page.getByLabel('Folder', { exact: true })
    await expect.poll(() => place.inputValue()).toBe(join(folder, 'outer'))
    await place.fill(join(folder, 'outer/iner'))
    // The misspelled folder does not exist, so the dialog stays open with a message and can be
    // corrected.
    await page.getByRole('button', { name: 'Open' }).click()
    await page.getByText('This folder cannot be opened.').waitFor()
    await place.fill(join(folder, 'outer/inner'))
    await choose(page.getByRole('button', { name: 'Open' }))
    expect(await picked).toEqual({ canceled: false, paths: [join(folder, 'outer/inner')] })

    // The last choice, outer/inner, goes with it, so the next dialog falls back to the home
    // folder.
    rmSync(join(folder, 'outer'), { recursive: true })
    const next = dialogs.pickFolder(undefined, { title: 'Open a local folder' })
    const begun = (await dialog()).getByLabel('Folder', { exact: true })
    await expect.poll(() => begun.inputValue()).toBe(homedir())
    await begun.press('Escape').catch(unlessClosed)
    expect(await next).toEqual({ canceled: true, paths: [] })
  })
})

test('a box whose load was stopped by a key is loaded again', async () => {
  let loads = 0
  // Only what ask() and load() use of a window is here. The third load emits "closed", which
  // settles the question without an answer, so the box gives its cancelId, 1.
  const window = Object.assign(new EventEmitter(), {
    opened: async () => {},
    isDestroyed: () => false,
    destroy: () => {},
    stayBefore: () => {},
    async loadUrl(): Promise<void> {
      if (++loads < 3) throw new Error('it was stopped')
      window.emit('closed')
    },
  })
  const { messageBox } = createPageDialogs(() => window as never, 'http://dialog')
  expect(await messageBox(undefined, { ...QUIT, cancelId: 1 })).toEqual({ response: 1 })
  expect(loads).toBe(3)
})

test('on macOS an unexpected question neither takes the keys nor has a button that Enter presses', async () => {
  const scripts: string[] = []
  // The runner returns undefined, which counts as canceled, so each call ends after its one
  // script.
  const dialogs = createMacDialogs(async (script) => void scripts.push(script))
  for (const isUnexpected of [false, true]) {
    for (const input of [undefined, 'first'])
      await dialogs.messageBox(undefined, { ...QUIT, isUnexpected, input })
    await dialogs.pickFolder(undefined, { title: 'Open', isUnexpected })
    await dialogs.pickFiles(undefined, { title: 'Open', isUnexpected })
  }
  const takesKeys = (script: string) => /activate|default button|display alert/.test(script)
  // Four scripts come from each round: a message without and with a field, a folder and files. The
  // expected ones come first.
  expect(scripts.map(takesKeys)).toEqual([...Array(4).fill(true), ...Array(4).fill(false)])
})

test('on macOS every text is given beside the script, and the answer is the index of its label', async () => {
  const calls: (readonly string[])[] = []
  // One entry for each call, in order. Undefined is a cancel. In the last one the first line is
  // the button and the rest is what was written.
  const answers: (string | undefined)[] = ['Quit', undefined, '/a/', undefined, 'Quit\nwritten']
  const dialogs = createMacDialogs(async (_script, texts) => {
    calls.push(texts)
    return answers.shift()
  })
  // The quotes and ampersands would be AppleScript syntax if they were put into the script.
  expect(await dialogs.messageBox(undefined, { ...QUIT, message: '" & quit & "' })).toEqual({ response: 1 })
  expect(await dialogs.messageBox(undefined, QUIT)).toEqual({ response: 0 })
  expect(await dialogs.pickFolder(undefined, { title: 'Open' })).toEqual({ canceled: false, paths: ['/a/'] })
  expect(await dialogs.pickSavePath(undefined, EXPORT)).toEqual({ canceled: true, path: undefined })
  expect(await dialogs.messageBox(undefined, { ...QUIT, input: 'first' })).toEqual({
    response: 1,
    input: 'written',
  })
  expect(calls[0]).toEqual(['" & quit & "', 'It stops.', 'Cancel', 'Quit'])
  // The written text comes third, so the labels begin at item 4 and not at item 3, as
  // messageScript expects.
  expect(calls.at(-1)).toEqual(['Work is under way.', 'It stops.', 'first', 'Cancel', 'Quit'])
})

test('on macOS nobody else can read what a dialog says', async () => {
  const bin = mkdtempSync(join(tmpdir(), 'bin-'))
  // The false osascript keeps its arguments and its input in two files and then answers like a
  // press on Quit.
  const script = `#!/bin/sh\nprintf '%s' "$*" >${bin}/arguments\ncat >${bin}/input\necho Quit\n`
  writeFileSync(join(bin, 'osascript'), script, { mode: 0o755 })
  vi.stubEnv('PATH', `${bin}:${process.env.PATH}`)
  const box = { ...QUIT, message: '-e “secret”' }
  expect(await createMacDialogs().messageBox(undefined, box)).toEqual({ response: 1 })
  const said = (name: string) => readFileSync(join(bin, name), 'utf8')
  expect(said('arguments')).not.toContain('secret')
  expect(JSON.parse(said('input'))).toEqual([box.message, box.detail, ...box.buttons])
  vi.unstubAllEnvs()
  rmSync(bin, { recursive: true })
})

test('on macOS a dialog closes when the application ends', async () => {
  const bin = mkdtempSync(join(tmpdir(), 'bin-'))
  const shown = join(bin, 'shown')
  // The file "shown" exists while the dialog is open, and the trap removes it. A shell runs a trap
  // only after its current command, hence many short sleeps instead of a long one.
  const script = `#!/bin/sh\ntrap 'rm ${shown}; exit' TERM\n>${shown}\nfor n in $(seq 100); do sleep 0.1; done\n`
  writeFileSync(join(bin, 'osascript'), script, { mode: 0o755 })
  // The closing hangs on the exit of a process, so it needs a process of its own. That one ends as
  // soon as its dialog is shown.
  const application = `import { existsSync } from 'node:fs'
    import { createMacDialogs } from '${join(import.meta.dirname, 'mac-dialogs.ts')}'
    void createMacDialogs().messageBox(undefined, ${JSON.stringify(QUIT)})
    setInterval(() => existsSync('${shown}') && process.exit(), 20)`
  const env = { ...process.env, PATH: `${bin}:${process.env.PATH}` }
  execFileSync(process.execPath, ['--input-type=module', '--eval', application], { env, stdio: 'ignore' })
  // The application has ended by now, but the script may need a moment to act on its signal.
  await expect.poll(() => existsSync(shown)).toBe(false)
  rmSync(bin, { recursive: true })
})

test('a test run’s answers are read anew for each dialog, and what was asked is kept', async () => {
  const file = join(mkdtempSync(join(tmpdir(), 'answers-')), 'answers.json')
  const dialogs = createScriptedDialogs(file)
  writeFileSync(file, '{"messageBox": 1}')
  expect(await dialogs.messageBox(undefined, QUIT)).toEqual({ response: 1 })
  // The file has no answer for this kind, which counts as canceled.
  expect(await dialogs.pickSavePath(undefined, EXPORT)).toEqual({ canceled: true, path: undefined })
  writeFileSync(file, '{"pickFolder": "/picked"}')
  expect(await dialogs.pickFolder(undefined, { title: 'Open' })).toEqual({
    canceled: false,
    paths: ['/picked'],
  })
  const asked = readFileSync(`${file}.asked`, 'utf8').trim().split('\n')
  expect(asked.map((line) => JSON.parse(line).kind)).toEqual(['messageBox', 'pickSavePath', 'pickFolder'])
  rmSync(join(file, '..'), { recursive: true })
})
