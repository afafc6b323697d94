import { isSea } from 'node:sea'

/** What starts this very program again, with arguments of its own. A Mac's application brings its script inside it. */
export const ownCommand = (args = process.argv.slice(2)): readonly string[] =>
  isSea() ? [process.execPath, ...args] : [process.execPath, ...process.execArgv, process.argv[1]!, ...args]
