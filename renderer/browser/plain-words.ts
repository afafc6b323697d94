import { addressNotAllowed, whyAddressIsRefused } from '../../shared/browser/refused-address.ts'
import { oneLine } from '../../shared/one-line.ts'
import { writtenOut } from '../../shared/written-out.ts'

const REASONS: readonly (readonly [RegExp, string])[] = [
  [/ERR_(CERT|SSL)_/, 'The site cannot prove that it is the one in the address.'],
  [/ERR_(EMPTY|CONNECTION_(RESET|CLOSED|ABORTED))/, 'The site broke off the connection.'],
  [/ERR_TOO_MANY_REDIRECTS/, 'The site sends its visitors round in circles.'],
  [
    /ERR_(SOCKS|NAME|ADDRESS|CONNECTION|PROXY|INTERNET|TIMED)_/,
    'The site cannot be reached: it does not exist, does not answer, or is in a private network, where pages may not go.',
  ],
  [/ERR_/, 'The page could not be loaded.'],
  [/^navigation blocked by browser policy/, 'The page wanted to go where pages may not go.'],
  [
    /^page host does not declare browser capability/,
    'This machine may open no web pages. On the Ruvoded Center, switch on “Browser” for it under Settings → Hosts, then choose “Configure Remote” in the fleet.',
  ],
  [/^browser views did not terminate/, 'The page is slow to end.'],
  [
    /^warm browser session capacity/,
    'No more pages can be open at once. Close one of them, or allow more in the settings.',
  ],
]

/** A link to a new tab, a window for a login: what pages get only in the operator's own browser. */
export const wish = (url: string): string => `This page wants to open ${oneLine(writtenOut(url))}`

/** Where a link of the page leads, which has done nothing else. */
export const notOpened = (url: string): string => `Not opened: ${oneLine(writtenOut(url))}`

export const whyNotOpened = (url: string): string | undefined =>
  /^https?:/.test(url)
    ? whyAddressIsRefused(addressNotAllowed(url))
    : 'Another program would have to open this. Pages here open nothing but other pages.'

/** What kept a page from opening or loading, in plain words. */
export const inPlainWords = (error: string): string =>
  whyAddressIsRefused(error) ?? REASONS.find(([pattern]) => pattern.test(error))?.[1] ?? error

/** Whether the browser has nothing to show in place of the page. Others leave the page before it where it was. */
export const isWithoutPage = ({
  state,
  lastError = '',
  title,
}: {
  readonly state?: string
  readonly lastError?: string
  readonly title?: string
}): boolean =>
  state === 'failed' &&
  (/ERR_(?!ABORTED)/.test(lastError) || (!title && lastError.includes('browser policy')))
