let formats:
  | {
      readonly zone: string
      readonly time: DateFormat
      readonly day: DateFormat
      readonly dayAndTime: DateFormat
    }
  | undefined
type DateFormat = Intl.DateTimeFormat

/** Made once, since every card asks at every change of the page. They keep their zone, but a laptop travels. */
function formatsHere() {
  const [zone = ''] = /GMT.*/.exec(String(new Date())) ?? []
  if (formats?.zone !== zone) {
    const time = new Intl.DateTimeFormat(undefined, { timeStyle: 'short' })
    const day = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium' })
    const dayAndTime = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' })
    formats = { zone, time, day, dayAndTime }
  }
  return formats
}

/** In the operator's own way of writing it; with the day, unless that is today. */
export function timeOf(moment: string | number): string {
  const date = new Date(moment)
  if (Number.isNaN(date.getTime())) return 'unknown time'
  return isToday(date) ? clockOf(date) : formatsHere().dayAndTime.format(date)
}

export function dayOf(moment: number): string {
  const date = new Date(moment)
  return isToday(date) ? 'today' : formatsHere().day.format(date)
}

const isToday = (date: Date): boolean => date.toDateString() === new Date().toDateString()

export const clockOf = (moment: Date | number): string => formatsHere().time.format(moment)
