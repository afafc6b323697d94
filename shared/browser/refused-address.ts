/** What the application says of an address that no page may open. The words in brackets fit only some of them. */
export const addressNotAllowed = (url: string) => `url not allowed (http/https only): ${url}`

/** Why that address is refused; nothing for another message. */
export function whyAddressIsRefused(message: string): string | undefined {
  const opening = addressNotAllowed('')
  if (!message.startsWith(opening)) return undefined
  const url = URL.parse(message.slice(opening.length))
  if (!url || !['http:', 'https:'].includes(url.protocol)) {
    return 'The address has to begin with https:// or http://.'
  }
  if (url.username || url.password) return 'The address may hold no user name and no password.'
  return 'Pages may go to the public web only, not to this machine or a private network.'
}
