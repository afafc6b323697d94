import { execFile } from 'node:child_process'
import type { DialogOptions, Dialogs, MessageBoxOptions } from '../types.ts'

const CANCELED = '(-128)'

/** Any user of the machine can read the arguments of a program. What a dialog says comes in by its standard input. */
const ENTRY = `use framework "Foundation"
use scripting additions
on run
  set inputData to current application's NSFileHandle's fileHandleWithStandardInput()'s readDataToEndOfFile()
  set wordList to current application's NSJSONSerialization's JSONObjectWithData:inputData options:0 |error|:(missing value)
  return askUser(wordList as list)
end run
`

const activate = (isUnexpected = false) => (isUnexpected ? '' : 'activate')

/**
 * An alert has no line to write in, and always a button that Enter presses. The first line of the answer is the button,
 * the rest what was written.
 */
function messageScript({ type, input, defaultId, isUnexpected }: MessageBoxOptions): string {
  const hasLine = input !== undefined
  const dialog = `display dialog item 1 of wordList & return & return & item 2 of wordList${hasLine ? ' default answer item 3 of wordList' : ''}`
  const alert = `display alert item 1 of wordList message item 2 of wordList${type === 'info' ? '' : ' as critical'}`
  return `on askUser(wordList)
  ${activate(isUnexpected)}
  set labels to items ${hasLine ? 4 : 3} thru -1 of wordList
  set answer to ${hasLine || isUnexpected ? dialog : alert} buttons labels${isUnexpected ? '' : ` default button ${defaultId + 1}`}
  return button returned of answer${hasLine ? ' & linefeed & text returned of answer' : ''}
end askUser`
}

const folderScript = ({ isUnexpected }: DialogOptions) => `on askUser(wordList)
  ${activate(isUnexpected)}
  return POSIX path of (choose folder with prompt item 1 of wordList)
end askUser`

const filesScript = ({ isUnexpected }: DialogOptions) => `on askUser(wordList)
  ${activate(isUnexpected)}
  set answer to ""
  set several to item 2 of wordList is "true"
  repeat with chosen in (choose file with prompt item 1 of wordList multiple selections allowed several) as list
    set answer to answer & POSIX path of chosen & linefeed
  end repeat
  return answer
end askUser`

const SAVE = `on askUser(wordList)
  activate
  return POSIX path of (choose file name with prompt item 1 of wordList default name item 2 of wordList)
end askUser`

/** No text is ever a part of the script. */
export function createMacDialogs(run: typeof runScript = runScript): Dialogs {
  return {
    async messageBox(_, box, signal) {
      const { message, detail = '', input, buttons, cancelId } = box
      const texts = [message, detail, ...(input === undefined ? [] : [input]), ...buttons]
      const answer = await run(messageScript(box), texts, signal)
      if (answer === undefined) return { response: cancelId }
      const [label, ...written] = answer.split('\n')
      const response = Math.max(buttons.indexOf(label!), 0)
      return input === undefined ? { response } : { response, input: written.join('\n') }
    },
    async pickFolder(_, options) {
      const path = await run(folderScript(options), [options.title])
      return path ? { canceled: false, paths: [path] } : { canceled: true, paths: [] }
    },
    async pickFiles(_, options) {
      const answer = await run(filesScript(options), [options.title, String(options.several ?? false)])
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
  texts: readonly string[],
  signal?: AbortSignal,
): Promise<string | undefined> {
  return new Promise((resolve, reject) => {
    const child = execFile('osascript', ['-e', ENTRY + script], { signal }, (error, stdout, stderr) => {
      process.off('exit', close)
      if (!error) resolve(stdout.replace(/\n$/, ''))
      else if (signal?.aborted || stderr.includes(CANCELED)) resolve(undefined)
      else reject(new Error(`The dialog could not be shown: ${stderr.trim() || error.message}`))
    })
    // It would stay on the screen without the application.
    const close = () => void child.kill()
    process.once('exit', close)
    // It may have ended already, which the callback tells.
    child.stdin!.on('error', () => {}).end(JSON.stringify(texts))
  })
}
