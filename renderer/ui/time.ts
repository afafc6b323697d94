// Made once: every card asks at every change of the page.
const TIME = new Intl.DateTimeFormat(undefined, { timeStyle: 'short' })
const DAY_AND_TIME = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' })

/** In the operator's own way of writing it; with the day, unless that is today. */
export function timeOf(moment: string | number): string {
  const date = new Date(moment)
  if (Number.isNaN(date.getTime())) return 'unknown time'
  return (date.toDateString() === new Date().toDateString() ? TIME : DAY_AND_TIME).format(date)
}
