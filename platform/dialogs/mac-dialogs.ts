import { execFile } from 'node:child_process'
import type { Dialogs } from '../types.ts'

const CANCELED = '(-128)'

const MESSAGE = `on run argv
  activate
  set labels to items 4 thru -1 of argv
  if item 1 of argv is "info" then
    set answer to display alert item 2 of argv message item 3 of argv buttons labels default button LABEL
  else
    set answer to display alert item 2 of argv message item 3 of argv as critical buttons labels default button LABEL
  end if
  return button returned of answer
end run`

const FOLDER = `on run argv
  activate
  return POSIX path of (choose folder with prompt item 1 of argv)
end run`

const FILES = `on run argv
  activate
  set answer to ""
  set several to item 2 of argv is "true"
  repeat with chosen in (choose file with prompt item 1 of argv multiple selections allowed several) as list
    set answer to answer & POSIX path of chosen & linefeed
  end repeat
  return answer
end run`

const SAVE = `on run argv
  activate
  return POSIX path of (choose file name with prompt item 1 of argv default name item 2 of argv)
end run`

/** Every text is an argument of its own and never a part of the script. */
export function createMacDialogs(run: typeof runScript = runScript): Dialogs {
  return {
    async messageBox(_, { type, message, detail = '', buttons, defaultId, cancelId }, signal) {
      const script = MESSAGE.replaceAll('LABEL', String(defaultId + 1))
      const label = await run(script, [type, message, detail, ...buttons], signal)
      return { response: label === undefined ? cancelId : Math.max(buttons.indexOf(label), 0) }
    },
    async pickFolder(_, { title }) {
      const path = await run(FOLDER, [title])
      return path ? { canceled: false, paths: [path] } : { canceled: true, paths: [] }
    },
    async pickFiles(_, { title, several = false }) {
      const answer = await run(FILES, [title, String(several)])
      const paths = answer?.split('\n').filter((path) => path !== '') ?? []
      return { canceled: paths.length === 0, paths }
    },
    async pickSavePath(_, { title, defaultName }) {
      const path = await run(SAVE, [title, defaultName])
      return { canceled: path === undefined, path }
    },
  }
}

/** Undefined when the user has canceled. */
function runScript(
  script: string,
  args: readonly string[],
  signal?: AbortSignal,
): Promise<string | undefined> {
  return new Promise((resolve, reject) => {
    execFile('osascript', ['-e', script, ...args], { signal }, (error, stdout, stderr) => {
      if (!error) resolve(stdout.replace(/\n$/, ''))
      else if (signal?.aborted || stderr.includes(CANCELED)) resolve(undefined)
      else reject(new Error(`The dialog could not be shown: ${stderr.trim() || error.message}`))
    })
  })
}
