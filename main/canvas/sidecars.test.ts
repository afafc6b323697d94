/*
 * Checks the sidecar files against a real directory under `/tmp`, which each test gets anew
 * through `ORLEND_CANVASES_DIR`. The first test covers replacing and removing, the second what is
 * refused.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  rmSync,
  symlinkSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { removeCanvasProjectionSidecars, writeCanvasProjectionSidecar } from './sidecars.ts'

let home: string
let root: string

beforeEach(() => {
  home = mkdtempSync('/tmp/sc-')
  root = join(home, 'canvases')
  vi.stubEnv('ORLEND_CANVASES_DIR', root)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true })
})

test('a file is replaced as a whole and goes with its canvas', async () => {
  // Removing before anything was written must neither fail nor create the root.
  await removeCanvasProjectionSidecars('plan')
  expect(existsSync(root)).toBe(false)

  await writeCanvasProjectionSidecar('Plan', 'svg', 'old')
  const path = await writeCanvasProjectionSidecar('Plan', 'svg', 'new')
  expect(path).toBe(join(root, 'plan.svg'))
  expect(readFileSync(path, 'utf8')).toBe('new')
  expect(lstatSync(path).mode & 0o777).toBe(0o600)
  // The full listing also shows that no temporary file stays behind.
  expect(readdirSync(root)).toEqual(['plan.svg'])

  // `planet` begins with `plan`, so this would catch a removal that goes by prefix.
  await writeCanvasProjectionSidecar('planet', 'svg', 'another')
  await removeCanvasProjectionSidecars('plan')
  expect(readdirSync(root)).toEqual(['planet.svg'])
})

test('nothing is written through a link or over a directory', async () => {
  mkdirSync(join(root, 'plan.svg'), { recursive: true })
  // A directory stands at one target and a link at the other. Both must be refused, and the last
  // listing shows that both are still there.
  symlinkSync('/etc/hostname', join(root, 'plan.digest.txt'))
  for (const suffix of ['svg', 'digest.txt']) {
    await expect(writeCanvasProjectionSidecar('plan', suffix, 'x')).rejects.toThrow(
      `refusing non-regular canvas projection: plan.${suffix}`,
    )
  }
  await expect(writeCanvasProjectionSidecar('plan', 'png', 'x')).rejects.toThrow(
    'unsupported canvas projection suffix "png"',
  )
  await expect(writeCanvasProjectionSidecar('../plan', 'svg', 'x')).rejects.toThrow('invalid canvas name')

  // The link leads to a real directory, yet the root itself must not be a link.
  symlinkSync(root, join(home, 'link'))
  vi.stubEnv('ORLEND_CANVASES_DIR', join(home, 'link'))
  await expect(writeCanvasProjectionSidecar('plan', 'svg', 'x')).rejects.toThrow(
    'canvas projection root is not a real directory',
  )
  expect(readdirSync(root).toSorted()).toEqual(['plan.digest.txt', 'plan.svg'])
})
