/*
 * Runs the whole App over a fake station whose canvas holds three terminal nodes. A node's binding
 * id picks the program behind its terminal, and a program is a set of functions that return the
 * text and escape sequences to print. Browser sessions are faked too, and the bounds they are
 * given are kept in shownPages. The canvas is filled and the fake calls are installed before App
 * renders, and handles on window let a script drive the page afterwards.
 */
import '../ui/theme.css'
import { createRoot } from 'react-dom/client'
import { addressNotAllowed } from '../../shared/browser/refused-address.ts'
import type { CanvasNode } from '../../shared/canvas/types.ts'
import type { OrlendRendererApi } from '../../shared/ipc/page-api.ts'
import type { BrowserSessionInfo } from '../../shared/ipc/records/browser.ts'
import { App } from '../app/app.tsx'
import { replaceOrlendApi } from '../app/bridge.ts'
import * as dock from '../app/dock.ts'
import { editText } from '../app/document/setters.ts'
import type { Zone } from '../app/workbench.ts'
import { cacheBrowserSession, openDockBrowser } from '../browser/index.ts'
import { openHerdrTerminal } from '../herdr/index.ts'
import { openTerminal, terminal$ } from '../work/terminal/index.ts'
import { makeFakeBridge, makeFakeStation } from './fake-bridge.ts'
import { floodBareWidget, floodSurface } from './flood.ts'
import { makeFakeTerminals } from './fake-terminals.ts'
import type { FakeProgram } from './fake-terminals.ts'

// The whole page with terminals: "tui…" runs a program that fills its screen, every other one a small shell.

const ESC = '\x1b['
/**
 * Takes the colour as "red;green;blue". The closing 0m resets every attribute, not just the
 * colour, so bold or dim text must be started again after it.
 */
const colour = (rgb: string, text: string) => `${ESC}38;2;${rgb}m${text}${ESC}0m`
const PROMPT = `${colour('95;185;142', '~/shop')} ${colour('57;198;214', 'main')} ${ESC}1m❯${ESC}0m `

/**
 * What typed() returns is the output: characters come back as they are, and each carriage return
 * also prints a line with an address and a new prompt. Typing "ls" and Enter shows "ls", that
 * line, then the prompt.
 */
const shell: FakeProgram = {
  start: () => `Last login: today\r\n${PROMPT}`,
  typed: (text) => text.replaceAll('\r', `\r\nrun it: https://example.test/run(1).\r\n${PROMPT}`),
}

/**
 * start() only switches to the alternate screen and turns on bracketed paste; the picture itself
 * comes from resized(), which clears the screen and draws it anew for the given size.
 */
const tui: FakeProgram = {
  start: () => `${ESC}?1049h${ESC}?2004h`,
  resized: ({ cols, rows }) => {
    // Rows count from 1, and each text starts in the first column.
    const row = (at: number, text: string) => `${ESC}${at};1H${text}`
    // Two columns are left for the corners: 78 dashes at 80 columns. Fewer than two columns would
    // make repeat() throw.
    const rule = '─'.repeat(cols - 2)
    // At 80 columns this makes 76 cells. Cell 0 has the colour 0;200;255, and cell 40 has a share
    // of 128 and so 128;136;127. Green never drops below 73, so no channel leaves the range from 0
    // to 255.
    const bar = Array.from({ length: cols - 4 }, (_, i) => {
      const share = Math.round((255 * i) / cols)
      return `${ESC}38;2;${share};${200 - (share >> 1)};${255 - share}m█`
    }).join('')
    // The prompt "> " is written last although it stands above two other rows, because the cursor
    // stays where the last text ended.
    return [
      `${ESC}2J${ESC}?25h`,
      row(1, colour('240;116;56', `╭${rule}╮`)),
      row(2, `${colour('240;116;56', '│')} ${ESC}1m✻ Port the cart totals to integer cents${ESC}0m`),
      `${ESC}2;${cols}H${colour('240;116;56', '│')}`,
      row(3, colour('240;116;56', `╰${rule}╯`)),
      row(5, `${ESC}32m●${ESC}0m Read ${ESC}1msrc/cart/totals.ts${ESC}0m ${ESC}2m(184 lines)${ESC}0m`),
      row(6, `${ESC}32m●${ESC}0m Update ${ESC}1msrc/cart/totals.ts${ESC}0m`),
      row(7, `    ${ESC}48;2;60;20;22m 41 -  return price * quantity${' '.repeat(14)}${ESC}0m`),
      row(8, `    ${ESC}48;2;18;50;34m 41 +  return cents(price) * quantity${' '.repeat(7)}${ESC}0m`),
      row(10, `  ${bar}${ESC}0m`),
      row(11, `  ${Array.from({ length: 16 }, (_, i) => `${ESC}48;5;${i}m   `).join('')}${ESC}0m`),
      row(
        13,
        `  wide: 漢字 かな 🚀  ${ESC}4munderlined${ESC}0m  ${ESC}3mitalic${ESC}0m  ${ESC}9mgone${ESC}0m`,
      ),
      row(rows - 3, `${ESC}2m${'─'.repeat(cols)}${ESC}0m`),
      row(rows - 1, `${ESC}2m${'─'.repeat(cols)}${ESC}0m`),
      row(rows, `  ${ESC}2m? for shortcuts${ESC}0m`),
      row(rows - 2, '> '),
    ].join('')
  },
}

/**
 * 'tui' and 'tui2' both get the full-screen program, 'shell' the small one.
 */
const terminals = makeFakeTerminals((bindingId) => (bindingId.startsWith('tui') ? tui : shell))
const station = makeFakeStation()
/**
 * The node id doubles as the binding id, so renaming a node can change which program it runs.
 * Nodes start 260 apart and are 220 wide, which leaves a gap of 40.
 */
const node = (id: string, text: string, index: number): CanvasNode => ({
  id,
  type: 'text',
  text,
  x: 40 + index * 260,
  y: 80,
  width: 220,
  height: 110,
  devev: { entity: { kind: 'terminal' }, terminal: { bindingId: id } },
})
const nodes = {
  tui: node('tui', 'Builder', 0),
  tui2: node('tui2', 'Reviewer', 1),
  shell: node('shell', 'deploy shell', 2),
}
station.canvases.set('factory', { doc: { nodes: Object.values(nodes), edges: [] }, revision: 1 })

/** Where web pages were last told to show, by session id. */
const shownPages: Record<string, string> = {}
/**
 * Without a session id the first session of a ref is meant, such as "a-1" for "a". The title is
 * the last character of the ref, which tells pages apart.
 */
const webPage = (ref: string, sessionId = `${ref}-1`): BrowserSessionInfo => ({
  ref,
  sessionId,
  nodeId: 'page',
  hostId: 'local',
  url: 'https://shop.test/',
  profile: 'personal',
  state: 'ready',
  attached: true,
  title: ref.slice(-1),
})
const pageApi: Partial<OrlendRendererApi> = {
  // A ref that ends in "refused" is the way to see a forbidden address; others open at once.
  browserOpen: async ({ ref }) =>
    ref.endsWith('refused')
      ? { ok: false, code: 'forbidden', message: addressNotAllowed('http://localhost:3000/') }
      : { ok: true, data: webPage(ref) },
  // Notes the bounds as "x y width height" before it answers, and the answer is not_found each
  // time.
  browserSetBounds: async (sessionId, { x, y, width, height }) => {
    shownPages[sessionId] = [x, y, width, height].join(' ')
    return { ok: false, code: 'not_found', message: '' }
  },
}
const openPage = (ref: string, zone: Zone) =>
  openDockBrowser(ref, { nodeId: 'page', browser: { profile: 'personal' }, url: 'https://shop.test/' }, zone)
/**
 * Gives the page a session with the same ref but another session id, as if the page behind that
 * ref had been replaced.
 */
const goElsewhere = (ref: string, sessionId: string) => cacheBrowserSession(webPage(ref, sessionId))

// pageApi comes last, so its two browser calls win over any of the same name before it.
replaceOrlendApi({ ...makeFakeBridge(station), ...terminals.api, ...pageApi })
Object.assign(window, {
  ...dock,
  terminal$,
  terminals,
  openTerminal,
  openHerdrTerminal,
  editText,
  nodes,
  floodSurface,
  floodBareWidget,
})
Object.assign(window, { openPage, goElsewhere, shownPages })
createRoot(document.getElementById('root')!).render(<App />)
