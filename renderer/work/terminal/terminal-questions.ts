import type { IFunctionIdentifier, Terminal } from '@xterm/xterm'

const ASKING: readonly IFunctionIdentifier[] = [
  { final: 'c' },
  { prefix: '>', final: 'c' },
  { prefix: '=', final: 'c' },
  { final: 'n' },
  { prefix: '?', final: 'n' },
  { intermediates: '$', final: 'p' },
  { prefix: '?', intermediates: '$', final: 'p' },
  { final: 't' },
]
const ASKING_COLOURS = [4, 10, 11, 12]

/**
 * Programs ask their terminal what it is and where its cursor stands, and the widget answers like typed text.
 * While output from before is painted again, a program would find those answers in its input.
 */
export function answerQuestionsWhen(widget: Terminal, mayAnswer: () => boolean): void {
  for (const id of ASKING) widget.parser.registerCsiHandler(id, () => !mayAnswer())
  widget.parser.registerDcsHandler({ intermediates: '$', final: 'q' }, () => !mayAnswer())
  for (const code of ASKING_COLOURS) {
    widget.parser.registerOscHandler(code, (data) => data.includes('?') && !mayAnswer())
  }
}
