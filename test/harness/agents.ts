import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { type RunningApplication, until } from './application.ts'
import { typeText } from './canvas.ts'

const standIns = join(import.meta.dirname, '..', 'stand-ins')

/** The home of an operator who has all four agent tools: the stand-ins, ahead of whatever the machine has. */
export class HomeWithAgents implements Disposable {
  readonly path = mkdtempSync('/tmp/or-')
  readonly dialogs = join(this.path, 'dialogs.json')

  constructor() {
    this.#write('.profile', `PATH="$HOME/bin:${standIns}:$PATH"\n`)
    this.#write('.grok/models_cache.json', JSON.stringify({ models: { 'grok-4': {} } }))
    this.answerDialogs(0)
  }

  /** Puts a shell script in the place of a tool, until it is called without one. */
  replaceTool(tool: string, script?: string): void {
    const file = join('bin', tool)
    if (script === undefined) rmSync(join(this.path, file))
    else this.#write(file, `#!/bin/sh\n${script}\n`)
  }

  /** The button that every question of the application gets from now on. */
  answerDialogs(messageBox: number): void {
    this.#write('dialogs.json', JSON.stringify({ messageBox }))
  }

  #write(name: string, text: string): void {
    const file = join(this.path, name)
    mkdirSync(join(file, '..'), { recursive: true })
    writeFileSync(file, text, { mode: 0o755 })
  }

  [Symbol.dispose](): void {
    rmSync(this.path, { recursive: true, force: true, maxRetries: 5 })
  }
}

export const standIn = (tool: string) => join(standIns, tool)

/** Picks an agent from the palette; its terminal opens. Answers its card. */
export async function addAgent(page: Page, tool: string, ...choices: string[]): Promise<Locator> {
  await page.getByRole('button', { name: 'Add canvas item' }).click()
  await page.getByRole('button', { name: `Choose ${tool} agent` }).hover()
  const items = choices.map((name) => page.getByRole('menuitem', { name, exact: true }))
  for (const item of items) await item.hover()
  await items.at(-1)!.click()
  return page.getByRole('group', { name: new RegExp(`^${tool}`) })
}

/** What the terminal in front shows, line by line. */
export async function screen(page: Page): Promise<string> {
  const rows = page.locator('[data-pane="0"] .xterm-rows > div')
  return (await rows.allTextContents())
    .map((row) => row.trimEnd())
    .join('\n')
    .trim()
}

/** How the screen of Claude Code ends while it waits for a prompt, without its line breaks. */
const IDLE = String.raw`❯─+\s+\? for shortcuts$`

/** Waits until Claude Code in front takes the next prompt, after it has printed what the pattern says. */
export async function idle(page: Page, printed = ''): Promise<void> {
  const pattern = new RegExp(`${printed}.*${IDLE}`)
  let last = ''
  await until(
    async () => pattern.test((last = await screen(page)).replaceAll('\n', '')),
    () => `the agent is not ready for a prompt:\n${last}`,
  )
}

/** Has Claude Code in front run commands, as the program of an agent does. Answers the JSON that each prints. */
export function commandsOf({ page, home }: RunningApplication): (line: string) => Promise<any> {
  let calls = 0
  return async (line) => {
    const file = join(home, `call-${++calls}`)
    await typeText(page, `/run ${line} > ${file} 2>&1; touch ${file}.done`)
    await page.keyboard.press('Enter')
    await until(
      () => existsSync(`${file}.done`),
      () => `"${line}" never ended`,
    )
    await idle(page, String.raw`call-${calls}\.done.*● Exit code 0`)
    return JSON.parse(readFileSync(file, 'utf8'))
  }
}

/** Says something to the agent whose chat is open, once it is done with what came before. */
export async function say(page: Page, text: string): Promise<void> {
  await page.getByRole('status', { name: 'sending', exact: true }).first().waitFor({ state: 'detached' })
  const field = page.getByRole('textbox', { name: 'Message' })
  // Out of the way of the next question: one that comes under the resting pointer takes no click at first.
  await field.hover()
  await field.fill(text)
  await page.keyboard.press('Control+Enter')
}

/** Every process that was started for this run, however far removed: they all have its home. */
export function descendants(app: RunningApplication): string[] {
  const all = execFileSync('ps', ['axeww', '-o', 'pid=,command='], { encoding: 'utf8', maxBuffer: 1e8 })
  const ours = all.split('\n').filter((line) => line.includes(` HOME=${app.home}`))
  return ours.map((line) => line.split(/ \w+=/, 1)[0]!)
}
