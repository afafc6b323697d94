import { spawn } from 'node:child_process'
import type { MessageBoxOptions } from '../types.ts'

/** What desktops have to show a text. The last one is gone after a moment. */
const programs = (title: string, text: string): readonly (readonly [string, ...string[]])[] => [
  ['zenity', '--warning', '--no-markup', '--width=480', `--title=${title}`, `--text=${text}`],
  ['kdialog', '--title', title, '--sorry', text],
  // It breaks no lines.
  ['xmessage', '-center', '-title', title, text.replaceAll(/(.{1,90})(?: |$)/gm, '$1\n')],
  ['notify-send', title, text],
]

/** Without a browser there is no window to say so in. Rejects where the desktop has no other way. */
export async function showPlainMessage({ title, message, detail }: MessageBoxOptions): Promise<void> {
  const text = [message, detail].filter(Boolean).join('\n\n')
  for (const [program, ...args] of programs(title, text)) {
    const wasShown = await new Promise<boolean>((settle) => {
      const child = spawn(program, args, { stdio: 'ignore' })
      child.once('error', () => settle(false))
      child.once('exit', () => settle(true))
    })
    if (wasShown) return
  }
  throw new Error('The desktop has no program that shows a message.')
}
