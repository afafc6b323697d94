/*
 * Writes the record of a take as JSON below the operator's home, once the two fields that form its
 * file name are checked.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { DemoEdl, DemoEdlResult } from '../../shared/ipc/records/demo.ts'
import { failed } from './commands.ts'
import { homeOfOperator } from './isolation.ts'

/** Keeps what a take did and when, to line up its sound with. It outlives the demo. */
export async function writeDemoEdl(edl: DemoEdl): Promise<DemoEdlResult> {
  try {
    const { scenarioId, startedAtEpochMs } = edl
    // The declared types do not bind what a page sends, hence the check at run time.
    if (!isFileName(scenarioId) || !Number.isSafeInteger(startedAtEpochMs)) {
      return { ok: false, error: 'the record names no scenario or no start' }
    }
    const folder = join(homeOfOperator(), '.orlend', 'demo')
    await mkdir(folder, { recursive: true })
    const path = join(folder, `edl-${scenarioId}-${startedAtEpochMs}.json`)
    await writeFile(path, JSON.stringify(edl, null, 2))
    return { ok: true, path }
  } catch (error) {
    return failed(error)
  }
}

/**
 * `basename` turns `../trailer` into `trailer`, which differs and is refused. The three listed
 * texts equal their own base name, so they need a rule of their own.
 */
const isFileName = (text: unknown): text is string =>
  typeof text === 'string' &&
  !['', '.', '..'].includes(text) &&
  basename(text) === text &&
  !text.includes('\\')
