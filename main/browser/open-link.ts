import type { DesktopWindow, Dialogs, LinkRequest, Platform } from '../../platform/index.ts'
import { Destinations } from '../../platform/index.ts'
import { writtenOut } from '../../shared/written-out.ts'
import { PRODUCT_NAME } from '../base/product.ts'
import { isTrustedMainWebContents } from '../ipc/trusted-sender.ts'
import { classifyBrowserTarget, classifyIpAddress } from './browser-target.ts'

const OPEN = 1

interface Desktop extends Pick<Platform, 'openExternal'> {
  readonly dialogs: Pick<Dialogs, 'messageBox'>
}

/**
 * Opens links of the operator's window in his own browser. Agents write some of them, and a request alone can do harm on
 * this machine or beside it: there he is asked.
 */
export function makeLinkOpener({ openExternal, dialogs }: Desktop) {
  const asked = new Set<string>()

  const mayOpen = async (window: DesktopWindow, { href: url, username, password, host }: URL) => {
    if (asked.has(url)) return false
    asked.add(url)
    try {
      const { response } = await dialogs.messageBox(window, {
        type: 'info',
        title: PRODUCT_NAME,
        message: `Open ${shown(url)} in your browser?`,
        // A name before the host looks like one: "http://site.com@192.168.0.1".
        ...((username || password) && { detail: `It leads to ${host}.` }),
        buttons: ['Cancel', 'Open'],
        defaultId: OPEN,
        cancelId: 0,
      })
      return response === OPEN
    } finally {
      asked.delete(url)
    }
  }

  return async (window: DesktopWindow, { url, isPressed }: LinkRequest): Promise<void> => {
    const address = URL.parse(url)
    if (!isTrustedMainWebContents(window.contents) || !/^https?:$/.test(address?.protocol ?? '')) return
    const { href } = address!
    try {
      if (await isPrivateAddress(url)) {
        if (!isPressed || !(await mayOpen(window, address!))) return
      }
      await openExternal(href)
    } catch (error) {
      console.error('[window] external URL open failed', (error as Error).message)
      const message = 'Your browser could not be opened.'
      const box = { type: 'error', title: PRODUCT_NAME, message, detail: shown(href) } as const
      await dialogs.messageBox(window, { ...box, buttons: ['OK'], defaultId: 0, cancelId: 0 }).catch(() => {})
    }
  }
}

/** Whether an address leads to this machine or into a private network, also by a name that looks public. */
export async function isPrivateAddress(url: string): Promise<boolean> {
  const target = classifyBrowserTarget(url)
  if (!target.allowed) return true
  let isPrivate = false
  const names = new Destinations()
  names.policy = {
    networkDecision: () => 'resolve',
    allowsAddress(address) {
      isPrivate = classifyIpAddress(address) !== 'public'
      return !isPrivate
    },
  }
  await names.of(target.hostname.replace(/^\[(.*)\]$/, '$1'), 443)
  return isPrivate
}

/** As one writes it: without the "/" that stands for nothing. */
const shown = (url: string) => writtenOut(url.replace(/^([^/]+\/\/[^/]+)\/$/, '$1'))
