/** One drain at a time. After a clean one, its receipt answers all later calls. */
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
