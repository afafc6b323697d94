import { appendFileSync, readFileSync } from 'node:fs'
import type { Dialogs } from '../types.ts'

interface Answers {
  /** The index of the pressed button. */
  readonly messageBox?: number
  readonly pickFolder?: string
  readonly pickFiles?: readonly string[]
  readonly pickSavePath?: string
}

/**
 * For test runs: the answers stand in a JSON file, which is read anew for every dialog; a missing one cancels.
 * What was asked is added to the file's name with ".asked", one line of JSON for each dialog.
 */
export function createScriptedDialogs(file: string): Dialogs {
  const answer = <Kind extends keyof Answers>(kind: Kind, options: unknown): Answers[Kind] => {
    const { [kind]: given } = JSON.parse(readFileSync(file, 'utf8')) as Answers
    // Last: whoever sees it may change the answers.
    appendFileSync(`${file}.asked`, `${JSON.stringify({ kind, options })}\n`)
    return given
  }
  return {
    async messageBox(_, options) {
      return { response: answer('messageBox', options) ?? options.cancelId }
    },
    async pickFolder(_, options) {
      const path = answer('pickFolder', options)
      return path === undefined ? { canceled: true, paths: [] } : { canceled: false, paths: [path] }
    },
    async pickFiles(_, options) {
      const paths = answer('pickFiles', options) ?? []
      return { canceled: paths.length === 0, paths }
    },
    async pickSavePath(_, options) {
      const path = answer('pickSavePath', options)
      return { canceled: path === undefined, path }
    },
  }
}
