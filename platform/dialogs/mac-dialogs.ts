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

/** An alert has no line to write in. The first line of the answer is the button, the rest what was written. */
const INPUT = `on run argv
  activate
  set labels to items 5 thru -1 of argv
  set answer to display dialog item 2 of argv & return & return & item 3 of argv default answer item 4 of argv buttons labels default button LABEL
  return button returned of answer & linefeed & text returned of answer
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
    async messageBox(_, { type, message, detail = '', input, buttons, defaultId, cancelId }, signal) {
      const script = input === undefined ? MESSAGE : INPUT
      // A word of our own comes first: a site's name may begin with "-", and would be taken for an option.
      const args = [type, message, detail, ...(input === undefined ? [] : [input]), ...buttons]
      const answer = await run(script.replaceAll('LABEL', String(defaultId + 1)), args, signal)
      if (answer === undefined) return { response: cancelId }
      const [label, ...written] = answer.split('\n')
      const response = Math.max(buttons.indexOf(label!), 0)
      return input === undefined ? { response } : { response, input: written.join('\n') }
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
