/** One drain at a time. One that left nothing behind answers for ever after. */
export function drainOnce<Receipt extends { readonly clean: boolean }>(
  drain: () => Promise<Receipt>,
): () => Promise<Receipt> {
  let last: Promise<Receipt> | undefined
  return () => {
    if (last) return last
    const flight = drain()
    last = flight
    const forget = () => (last = undefined)
    flight.then(({ clean }) => clean || forget(), forget)
    return flight
  }
}
