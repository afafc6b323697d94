import type { Protocol } from 'devtools-protocol'
import type { Browser } from '../browser/browser.ts'
import { closePage } from '../browser/close-page.ts'

export type BrowserName = Protocol.Emulation.SetUserAgentOverrideRequest

/** The browser tells its full name to secure pages alone. No web page can open this one. */
export const NAME_PAGE = 'chrome://version/'
const DETAILS = [
  'architecture',
  'bitness',
  'formFactors',
  'fullVersionList',
  'model',
  'platformVersion',
  'uaFullVersion',
  'wow64',
]

/** By version: the program may be replaced by a newer one between two starts. */
const known = new Map<string, Promise<BrowserName>>()

/** What the browser calls itself when it has a window. Many sites refuse a login to one that says it is hidden. */
export async function nameInWindow(browser: Browser): Promise<BrowserName> {
  const { product, userAgent } = await browser.session.send('Browser.getVersion')
  const read = async () => ({
    userAgent: userAgent.replace('HeadlessChrome', 'Chrome'),
    // A page without these is better than none.
    userAgentMetadata: await readDetails(browser).catch(() => undefined),
  })
  const name = known.get(product) ?? read()
  known.set(product, name)
  void name.then(({ userAgentMetadata }) => userAgentMetadata ?? known.delete(product))
  return name
}

async function readDetails(browser: Browser): Promise<Protocol.Emulation.UserAgentMetadata | undefined> {
  const { id, session } = await browser.openPage({ address: NAME_PAGE, width: 1, height: 1 })
  // Answers when the page is there, which the first load does not tell.
  await session.send('Page.navigate', { url: NAME_PAGE })
  const { result } = await session.send('Runtime.evaluate', {
    expression: `navigator.userAgentData?.getHighEntropyValues(${JSON.stringify(DETAILS)})`,
    awaitPromise: true,
    returnByValue: true,
  })
  void closePage(browser.session, id)
  return result.value && { ...result.value, fullVersion: result.value.uaFullVersion }
}
