import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'

/** What a process has used so far. */
export function usage(pid: number): { readonly seconds: number; readonly megabytes: number } {
  const output = execFileSync('ps', ['-o', 'time=,rss=', '-p', `${pid}`], { encoding: 'utf8' })
  const [time, kilobytes] = output.trim().split(/\s+/)
  const seconds = time!.split(/[-:]/).reduce((sum, part) => sum * 60 + Number(part), 0)
  return { seconds: ticksOf(pid) ?? seconds, megabytes: Number(kilobytes) / 1024 }
}

/** Settles when a process has hardly worked for a second. */
export async function idle(pid: number): Promise<void> {
  for (let last = -1, now = usage(pid).seconds; now - last > 0.05; now = usage(pid).seconds) {
    last = now
    await sleep(1000)
  }
}

/** On Linux `ps` counts whole seconds only. */
function ticksOf(pid: number): number | undefined {
  if (process.platform !== 'linux') return undefined
  const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.split(' ')
  return (Number(fields[11]) + Number(fields[12])) / 100
}
