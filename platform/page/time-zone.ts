/** Where the machine is now. Node.js, too, keeps the zone of its start, until somebody touches the variable for it. */
export function timeZoneHere(): string {
  if (process.env.TZ === undefined) delete process.env.TZ
  return new Intl.DateTimeFormat().resolvedOptions().timeZone
}
