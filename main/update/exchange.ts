import { createRequire } from 'node:module'

const load = createRequire(import.meta.url)
const EXCHANGE = 2
const FROM_WORKING_DIRECTORY = -100

/** Two folders of one disk change places in one step: whoever looks, and whenever power fails, both are there. */
export function exchange(one: string, other: string): void {
  const library = (load('koffi') as typeof import('koffi')).load(null)
  const failed =
    process.platform === 'darwin'
      ? library.func('int renamex_np(const char *, const char *, unsigned int)')(one, other, EXCHANGE)
      : library.func('int renameat2(int, const char *, int, const char *, unsigned int)')(
          FROM_WORKING_DIRECTORY,
          one,
          FROM_WORKING_DIRECTORY,
          other,
          EXCHANGE,
        )
  if (failed) throw new Error(`${one} and ${other} could not change places`)
}
