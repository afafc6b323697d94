/** Places something that floats over the page: now, and whenever the page moves under it. Answers how to stop. */
export function keepInPlace(place: () => void): () => void {
  place()
  window.addEventListener('resize', place)
  window.addEventListener('scroll', place, true)
  return () => {
    window.removeEventListener('resize', place)
    window.removeEventListener('scroll', place, true)
  }
}
