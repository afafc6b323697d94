import { existsSync, readFileSync } from 'node:fs'
import { mkdir, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { ChannelRegistrar } from '../channels.ts'
import { bridgeScriptAt } from '../page/contents.ts'
import type { DesktopWindow, DialogOptions, Dialogs, MessageBoxOptions, WindowOptions } from '../types.ts'

export const dialogPage = readFileSync(join(import.meta.dirname, 'dialog.html'), 'utf8')
const bridgeScript = join(import.meta.dirname, 'dialog-page.js')

/** That of the page, which comes a moment later. */
const BACKGROUND = '#16130f'

/** Of a line of a message. */
const CHARACTERS = 70

const LOADS = 40
const AGAIN_MS = 250

interface DialogWindow extends DesktopWindow {
  /** Whoever turns to the owner gets the dialog, until it has closed. */
  stayBefore(owner: DesktopWindow | undefined): void
  /** Gives the page the height that it asks for. */
  setHeight(height: number): Promise<void>
}

export type OpenDialog = (options: WindowOptions, channels: ChannelRegistrar) => DialogWindow

/** Dialogs drawn in windows of the application's own browser: the only thing that is sure to be there on Linux. */
export function createPageDialogs(open: OpenDialog, address: string, start = homedir()): Dialogs {
  let folder = start
  // The first question may come when the application has been removed. A failure is told then.
  bridgeScriptAt(bridgeScript).catch(() => {})

  /** Undefined when the window was closed without an answer. */
  function ask(
    owner: DesktopWindow | undefined,
    size: { readonly width: number; readonly height: number },
    question: {
      readonly kind: string
      readonly options: DialogOptions
    },
    signal?: AbortSignal,
  ): Promise<unknown> {
    const channels = new ChannelRegistrar()
    const { title, isUnexpected } = question.options
    const window = open({ ...size, title, backgroundColor: BACKGROUND, bridgeScript }, channels)
    window.stayBefore(owner)
    signal?.addEventListener('abort', () => window.destroy())
    channels.handle('dialog', () => ({ ...question, folder }))
    channels.handle('entries', (_, path) => entriesOf(path as string))
    channels.handle('exists', (_, path) => existsSync(path as string))
    channels.handle('create', (_, path) => newFolder(path as string))
    channels.on('drawn', async (_, height) => {
      if (question.kind === 'message') await window.setHeight(height as number)
      if (!isUnexpected) window.focus()
    })
    return new Promise((settle, reject) => {
      channels.on('answer', (_, value) => {
        settle(value)
        window.destroy()
      })
      window.once('closed', () => settle(undefined))
      load(window).catch((error: unknown) => {
        reject(error)
        window.destroy()
      })
    })
  }

  /** An Escape stops a load, also one that was meant for something else. */
  async function load(window: DialogWindow): Promise<void> {
    await window.opened()
    for (let left = LOADS; ; left--) {
      try {
        return await window.loadUrl(address)
      } catch (error) {
        if (left === 1 || window.isDestroyed()) throw error
        await sleep(AGAIN_MS)
      }
    }
  }

  const choose = { width: 640, height: 520 }

  return {
    async messageBox(owner, options, signal) {
      const size = { width: 480, height: heightOf(options) }
      const answer = await ask(owner, size, { kind: 'message', options }, signal)
      return (answer ?? { response: options.cancelId }) as Awaited<ReturnType<Dialogs['messageBox']>>
    },
    async pickFolder(owner, options) {
      const path = await ask(owner, choose, { kind: 'folder', options })
      if (typeof path !== 'string') return { canceled: true, paths: [] }
      folder = resolve(path)
      return { canceled: false, paths: [folder] }
    },
    async pickFiles(owner, options) {
      const answer = await ask(owner, choose, { kind: 'files', options })
      const paths = Array.isArray(answer) ? answer.map((path: string) => resolve(path)) : []
      if (paths[0]) folder = resolve(paths[0], '..')
      return { canceled: paths.length === 0, paths }
    },
    async pickSavePath(owner, options) {
      const extension = options.filters[0]?.extensions[0]
      const shown = { ...options, extension: extension && `.${extension}` }
      const path = await ask(owner, choose, { kind: 'save', options: shown })
      if (typeof path !== 'string') return { canceled: true, path: undefined }
      folder = resolve(path, '..')
      return { canceled: false, path: resolve(path) }
    },
  }
}

/** Nearly what its page asks for once it is drawn, so that the window does not change before the operator's eyes. */
function heightOf({ message, detail, input }: MessageBoxOptions): number {
  const rows = (text: string) =>
    text.split('\n').reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / CHARACTERS)), 0)
  const texts = Math.min(rows(message) * 21, 240) + (detail ? 12 + Math.min(rows(detail) * 19.5, 360) : 0)
  return Math.ceil(87.5 + texts + (input === undefined ? 0 : 46))
}

async function entriesOf(folder: string): Promise<{ path: string; folders: string[]; files: string[] }> {
  const path = resolve(homedir(), folder.replace(/^~(?=\/|$)/, homedir()))
  const folders: string[] = []
  const files: string[] = []
  for (const entry of await readdir(path, { withFileTypes: true })) {
    const { name } = entry
    if (name.startsWith('.')) continue
    // A link is what it leads to.
    const found = entry.isSymbolicLink() ? await stat(join(path, name)).catch(() => entry) : entry
    if (found.isDirectory()) folders.push(name)
    else if (found.isFile()) files.push(name)
  }
  const { compare } = new Intl.Collator(undefined, { numeric: true })
  return { path, folders: folders.toSorted(compare), files: files.toSorted(compare) }
}

async function newFolder(parent: string): Promise<string> {
  for (let number = 1; ; number++) {
    const path = join(parent, number === 1 ? 'New folder' : `New folder ${number}`)
    if (existsSync(path)) continue
    await mkdir(path)
    return path
  }
}
