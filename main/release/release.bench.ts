/*
 * Measures how long the verification of a bundle with a package of 1 GiB takes and how much memory
 * it adds, with sha256sum on the same file as the yardstick for time. Both benchmarks draw on one
 * shared run, which builds a bundle in a temporary folder, verifies it in several rounds and
 * reports medians and the peak.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { median } from '../../test/benchmark.ts'
import type { Benchmark } from '../../test/benchmark.ts'
import { verifyProductionLinuxDeployBundle } from './bundle-authority.ts'
import { makeReleaseBundle, PACKAGE_FILE, RELEASED_AT } from './release-bundle.fixture.ts'

const BYTES = 1024 ** 3
const ROUNDS = 5
const MEMORY_MB = 64

/**
 * The output begins with the digest in 64 hexadecimal digits, followed by the file name.
 */
const sha256sum = (path: string) => execFileSync('sha256sum', [path], { encoding: 'utf8' }).slice(0, 64)

/** A hole of 1 GB costs no room on the disk, and is read and hashed like any other file. */
function writePackage(path: string) {
  writeFileSync(path, '')
  truncateSync(path, BYTES)
  return { file: PACKAGE_FILE, bytes: BYTES, sha256: sha256sum(path) }
}

async function measureVerification() {
  const home = mkdtempSync(join(tmpdir(), 'release-'))
  const { directory, trust } = makeReleaseBundle(join(home, 'bundle'), {}, writePackage)
  const [ours, bare]: [number[], number[]] = [[], []]
  // Taken after the bundle has been made, so that the making does not count.
  const before = process.memoryUsage.rss()
  let most = before
  // Samples are taken only when the event loop is free. While the synchronous sha256sum runs there
  // are none, and the memory of that child process is not part of this figure anyway.
  const sampling = setInterval(() => (most = Math.max(most, process.memoryUsage.rss())), 5)
  // Both are timed in turn within a round, so a slow spell of the machine is likely to touch both.
  for (let round = 0; round < ROUNDS; round++) {
    let start = performance.now()
    await verifyProductionLinuxDeployBundle({ bundleDirectory: directory, trust, now: RELEASED_AT })
    ours.push(performance.now() - start)
    start = performance.now()
    sha256sum(join(directory, PACKAGE_FILE))
    bare.push(performance.now() - start)
  }
  clearInterval(sampling)
  rmSync(home, { recursive: true })
  return { ours: median(ours), bare: median(bare), memory: (most - before) / 1024 ** 2 }
}

let measured: ReturnType<typeof measureVerification> | undefined
/**
 * Keeps the promise and not the result, so a second caller shares the run even while it is still
 * going.
 */
const verification = () => (measured ??= measureVerification())

export default [
  {
    name: 'a release bundle of 1 GB is verified, against sha256sum',
    limit: 2,
    measure: async () => {
      const { ours, bare } = await verification()
      return { ours, yardstick: bare, unit: 'ms' }
    },
  },
  {
    name: 'a release bundle of 1 GB is verified, the memory it takes',
    limit: 1,
    measure: async () => ({ ours: (await verification()).memory, yardstick: MEMORY_MB, unit: 'MB' }),
  },
] satisfies readonly Benchmark[]
