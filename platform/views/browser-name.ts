import type { Protocol } from 'devtools-protocol'
import type { Browser } from '../browser/browser.ts'

type Name = Protocol.Emulation.SetUserAgentOverrideRequest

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
const known = new Map<string, Promise<Name>>()

/** As what the browser shows itself to sites when it has a window. Many refuse a login to one that says it is hidden. */
export async function nameInWindow(browser: Browser): Promise<Name> {
  const { product, userAgent } = await browser.session.send('Browser.getVersion')
  let name = known.get(product)
  if (!name) {
    name = readDetails(browser).then((userAgentMetadata) => ({
      userAgent: userAgent.replace('HeadlessChrome', 'Chrome'),
      userAgentMetadata,
    }))
    known.set(product, name)
    name.catch(() => known.delete(product))
  }
  return name
}

async function readDetails(browser: Browser): Promise<Protocol.Emulation.UserAgentMetadata | undefined> {
  const { id, session } = await browser.openPage({ address: 'about:blank', width: 1, height: 1 })
  // Only scripts of a secure address are told.
  await session.send('Page.navigate', { url: 'chrome://version' })
  const { result } = await session.send('Runtime.evaluate', {
    expression: `navigator.userAgentData?.getHighEntropyValues(${JSON.stringify(DETAILS)})`,
    awaitPromise: true,
    returnByValue: true,
  })
  await browser.session.send('Target.closeTarget', { targetId: id })
  return result.value && { ...result.value, fullVersion: result.value.uaFullVersion }
}
