import { parseForeignJson } from '../foreign-json.ts'

/** What herdr's control client reads from its standard input, one to a line. */
export type HerdrControlCommand =
  | { readonly type: 'terminal.input'; readonly bytes: string }
  | { readonly type: 'terminal.input'; readonly text: string }
  | { readonly type: 'terminal.resize'; readonly cols: number; readonly rows: number }
  | {
      readonly type: 'terminal.scroll'
      readonly direction: 'up' | 'down'
      readonly lines: number
      /** With a cell, a program that follows the mouse gets a turn of the wheel there. */
      readonly column?: number
      readonly row?: number
      readonly modifiers?: number
    }
  | { readonly type: 'terminal.release' }

export const encodeHerdrControlLine = (command: HerdrControlCommand): string => `${JSON.stringify(command)}\n`

export interface HerdrTerminalFrame {
  readonly type: 'terminal.frame'
  /** Base64 of what the terminal printed. */
  readonly bytes: string
  readonly encoding?: string
  /** It paints the whole screen. */
  readonly full?: boolean
  readonly width?: number
  readonly height?: number
  readonly seq?: number
}

export interface HerdrTerminalClosed {
  readonly type: 'terminal.closed'
  readonly reason?: string
}

export type HerdrControlInbound = HerdrTerminalFrame | HerdrTerminalClosed

const OPTIONAL = {
  'terminal.frame': { encoding: 'string', full: 'boolean', width: 'number', height: 'number', seq: 'number' },
  'terminal.closed': { reason: 'string' },
} as const

/** Nothing when the line is no message of the terminal. */
export function parseHerdrControlInbound(line: string): HerdrControlInbound | undefined {
  let message: Record<string, unknown>
  try {
    message = parseForeignJson(line) as Record<string, unknown>
  } catch {
    return undefined
  }
  const type = message?.type
  if (type !== 'terminal.frame' && type !== 'terminal.closed') return undefined
  if (type === 'terminal.frame' && typeof message.bytes !== 'string') return undefined
  for (const [field, kind] of Object.entries(OPTIONAL[type])) {
    if (message[field] !== undefined && typeof message[field] !== kind) return undefined
  }
  return message as unknown as HerdrControlInbound
}

/** A missing or absurd size becomes the usual one, a tiny one the smallest that programs can draw on. */
export function normalizeControlGeometry(cols?: number, rows?: number) {
  return { cols: atLeast(20, cols, 80), rows: atLeast(5, rows, 24) }
}

const atLeast = (least: number, value: number | undefined, usual: number) =>
  Number.isFinite(value) ? Math.max(least, Math.floor(value!)) : usual
