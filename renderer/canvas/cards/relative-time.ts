/*
 * Turns millisecond timestamps into short phrases about the last and the next firing, and supplies
 * the clock that keeps them moving. The formatters take `now` as an argument and read no clock
 * themselves.
 */
import { useEffect, useState } from 'react'

const MINUTE = 60_000

export function formatAgo(firedAt: number, now: number): string {
  const minutes = Math.max(0, Math.round((now - firedAt) / MINUTE))
  if (minutes < 1) return 'fired just now'
  if (minutes < 60) return `fired ${minutes}m ago`
  // Rounds minutes that were rounded before: 90 gives 1.5 and so 2h, 1410 gives 23.5 and so 24,
  // which reads as 1d.
  const hours = Math.round(minutes / 60)
  return hours < 24 ? `fired ${hours}h ago` : `fired ${Math.round(hours / 24)}d ago`
}

/**
 * Rounds once and splits afterwards, so 59.5 minutes becomes 60 and reads 1h, with the zero
 * minutes left out.
 */
export function formatCountdown(nextFire: number, now: number): string {
  const minutes = Math.round((nextFire - now) / MINUTE)
  if (minutes <= 0) return 'now'
  if (minutes < 60) return `next pulse in ${minutes}m`
  const rest = minutes % 60
  return `next pulse in ${Math.floor(minutes / 60)}h${rest > 0 ? ` ${rest}m` : ''}`
}

/** The time, taken again every so often while the component stands. */
export function useRelativeNow(intervalMs: number): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), intervalMs)
    return () => clearInterval(timer)
  }, [intervalMs])
  return now
}
