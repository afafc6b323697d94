import type { Protocol } from 'devtools-protocol'
import type { Dialogs, MessageBoxOptions } from '../types.ts'

/** Much more than anybody reads; a page may send megabytes. */
const LONGEST_TEXT = 2000
const SILENCE = 'Silence this page'

export type Question = Protocol.Page.JavascriptDialogOpeningEvent
type Answer = Protocol.Page.HandleJavaScriptDialogRequest

/** Shows a message box on the window that the page is in. */
export type ShowBox = (options: MessageBoxOptions, signal: AbortSignal) => ReturnType<Dialogs['messageBox']>

/** What a page says and asks. It does nothing else until it has its answer. */
export class Questions {
  /** Sites that the operator wants to hear no more of. */
  readonly #silenced = new Set<string>()
  #open: AbortController | undefined

  /** Without a box nobody sees the page, and it is told no. */
  async answer(question: Question, showBox: ShowBox | undefined): Promise<Answer> {
    const { type, url } = question
    // The wish to stay is never granted.
    if (type === 'beforeunload') return { accept: true }
    const site = URL.parse(url)?.host || 'This page'
    if (!showBox || this.#silenced.has(site)) return { accept: false }
    const open = (this.#open = new AbortController())
    try {
      const box = boxFor(question, site)
      const { response, input } = await showBox(box, open.signal)
      const pressed = box.buttons[response]
      if (pressed === SILENCE && !open.signal.aborted) this.#silenced.add(site)
      return { accept: pressed === 'OK', promptText: input }
    } finally {
      if (this.#open === open) this.#open = undefined
    }
  }

  /** The page is out of sight, or has its answer from elsewhere. */
  callOff(): void {
    this.#open?.abort()
  }

  /** Whoever opens a page anew wants to hear it again. */
  listenAgain(): void {
    this.#silenced.clear()
  }
}

/** The site's name stands where no page can write. */
function boxFor({ type, message, defaultPrompt }: Question, site: string): MessageBoxOptions {
  const buttons = type === 'alert' ? [SILENCE, 'OK'] : [SILENCE, 'Cancel', 'OK']
  return {
    type: 'info',
    title: site,
    message: `${site} ${type === 'alert' ? 'says' : 'asks'}`,
    detail: shortened(message),
    ...(type === 'prompt' && { input: shortened(defaultPrompt ?? '') }),
    buttons,
    defaultId: buttons.length - 1,
    // Whoever closes an alert has read it.
    cancelId: 1,
    isUnexpected: true,
  }
}

/** Programs that show a box end their texts at a NUL. */
function shortened(text: string): string {
  const shown = text.slice(0, LONGEST_TEXT).replaceAll('\0', '')
  return text.length > LONGEST_TEXT ? `${shown}…` : shown
}
