/* global bridgeContext */
const { platform, documentUrl, invoke, send, on } = bridgeContext
let later
bridgeContext.exposeToPage('desktop', {
  platform,
  documentUrl,
  invoke,
  send,
  on,
  askLater: (listener) => void (later = listener),
  // Calls the listener kept by askLater and hands it a callback: "yes" returns as "yes!".
  ask: (value) => later(value, (word) => `${word}!`),
  fails: () => {
    throw new RangeError('out of range')
  },
})
