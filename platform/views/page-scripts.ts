import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isForProgram } from './navigation.ts'

const script = (name: string) => readFileSync(join(import.meta.dirname, name), 'utf8')

/** For the bridge's world of the application's pages. */
export const viewsInWindow = `if (window === window.top) (() => {\n${script('in-window.js')}\n})()`

/** For every frame of a web page, in a world of the layer's own. */
export const inPage = `(() => {\nconst isForProgram = ${isForProgram}\n${script('in-page.js')}\n})()`
