import { execFile } from 'node:child_process'
import type { Dialogs, MessageBoxOptions } from '../types.ts'

const CANCELED = '(-128)'

/**
 * An alert has no line to write in, and always a button that Enter presses. The first line of the answer is the button,
 * the rest what was written.
 */
function messageScript({ type, input, defaultId, isUnexpected }: MessageBoxOptions): string {
  const hasLine = input !== undefined
  const dialog = `display dialog item 2 of argv & return & return & item 3 of argv${hasLine ? ' default answer item 4 of argv' : ''}`
  const alert = `display alert item 2 of argv message item 3 of argv${type === 'info' ? '' : ' as critical'}`
  return `on run argv
  ${isUnexpected ? '' : 'activate'}
  set labels to items ${hasLine ? 5 : 4} thru -1 of argv
  set answer to ${hasLine || isUnexpected ? dialog : alert} buttons labels${isUnexpected ? '' : ` default button ${defaultId + 1}`}
  return button returned of answer${hasLine ? ' & linefeed & text returned of answer' : ''}
end run`
}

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
    async messageBox(_, box, signal) {
      const { type, message, detail = '', input, buttons, cancelId } = box
      // A word of our own comes first: a site's name may begin with "-", and would be taken for an option.
      const args = [type, message, detail, ...(input === undefined ? [] : [input]), ...buttons]
      const answer = await run(messageScript(box), args, signal)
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
