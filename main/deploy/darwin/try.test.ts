/*
 * Interrupts an install at 40 different points, follows each with a second install from a good or
 * a broken input, and appends what lies on the disk between and after them to a log. Nothing is
 * asserted.
 */
import { readdirSync, appendFileSync } from 'node:fs'
import { it } from 'vitest'
import { makeMac } from './mac.fixture.ts'
/**
 * The directory must exist already, as appendFileSync creates no more than the file.
 */
const log = (x: unknown) => appendFileSync('/tmp/deploy/kills.txt', JSON.stringify(x) + '\n')
it('x', async () => {
  // Runs from 10 to 361 in steps of 9.
  const points = Array.from({ length: 40 }, (_, i) => 10 + i * 9)
  const one = async (killAt: number) => {
    for (const next of ['good', 'broken']) {
      const mac = makeMac()
      await mac.install()
      const killed = await mac.install({ cdHash: 'c'.repeat(40), killAt })
      const between = { installed: mac.installed(), pid: mac.has('pid'), lock: mac.has('Applications/.orlend-command-deploy.lock') }
      const after = await mac.install({ cdHash: 'd'.repeat(40), ...(next === 'broken' && { input: Buffer.from('nonsense') }) })
      log({ killAt, next, killed: killed.status, between, status: after.status, stderr: after.stderr.slice(0, 300), installed: mac.installed(), runs: mac.has('pid'), job: mac.has('job'), left: readdirSync(mac.file('Applications')), agents: readdirSync(mac.file('home/Library/LaunchAgents')) })
    }
  }
  // Lane 2 takes the points 2, 7, 12 and so on, so the five lanes share no point.
  const lanes = [0, 1, 2, 3, 4].map(async (lane) => {
    for (let i = lane; i < points.length; i += 5) await one(points[i]!)
  })
  await Promise.all(lanes)
})
