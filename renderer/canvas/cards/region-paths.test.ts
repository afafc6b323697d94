import { expect, test, vi } from 'vitest'
import type { RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import {
  addRow,
  folderProblem,
  hostOptions,
  optionsForRow,
  pathsFromRows,
  rowsFromPaths,
} from './region-paths.ts'

const host = (id: string, label: string, kind: RemoteHost['kind'] = 'remote'): RemoteHost => ({
  id,
  label,
  kind,
  capabilities: ['terminal'],
})
/**
 * Out of order on purpose, with "z" twice, a local host without a label and one host without an
 * id. The second "z" and the nameless one must not turn up among the options.
 */
const HOSTS = [host('z', 'alpha'), host('local', '', 'local'), host('z', 'twin'), host('', 'nameless')]

test('this machine comes first, then the others, then those that are gone', () => {
  expect(hostOptions(HOSTS, { old: '/x', z: '/y' })).toEqual([
    { id: 'local', label: 'this machine' },
    { id: 'z', label: 'alpha (remote)' },
    { id: 'old', label: 'old' },
  ])
  expect(hostOptions([])).toEqual([{ id: 'local', label: 'this machine' }])
})

test('a new row takes a host that has none yet, else the first', () => {
  const options = hostOptions(HOSTS)
  // The blank path of "b" is dropped, so there is one row, for local. The new row takes "z"; the
  // next finds no free host and falls back on the first option.
  const two = addRow(rowsFromPaths({ local: '/a', b: ' ' }), options)
  const three = addRow(two, options)
  expect(three.map((row) => row.host)).toEqual(['local', 'z', 'local'])
  expect(optionsForRow(two[1]!, two, options).map(({ id }) => id)).toEqual(['z'])
  // A host that is not among the options is still offered to its own row, trimmed and ahead of the
  // others.
  const stray = { ...two[1]!, host: ' gone ' }
  expect(optionsForRow(stray, [stray], options).map(({ id }) => id)).toEqual(['gone', 'local', 'z'])
})

test.each([
  ['local', '~/shop', undefined],
  ['local', ' ', undefined],
  ['local', '~/shpo', 'There is no folder “~/shpo” on this machine.'],
  ['z', '~/shpo', undefined],
  ['z', 'shop', 'Write the whole path of “shop”, such as ~/shop.'],
])('a folder on %s: “%s”', async (name, path, problem) => {
  // Only ~/shop can be read. The rejection for ~/shpo yields the message on this machine, while
  // the same path on "z" passes because remote folders are not looked up.
  const readDirectory = async (folder: string) => {
    if (folder !== '~/shop') throw new Error('ENOENT')
    return []
  }
  vi.stubGlobal('framlet', { readDirectory })
  expect(await folderProblem({ key: '', host: name, path })).toBe(problem)
  vi.unstubAllGlobals()
})

test('half-filled rows are dropped and the later of two rows wins', () => {
  const row = (name: string, path: string) => ({ key: name + path, host: name, path })
  expect(pathsFromRows([row('a', '/1'), row(' a ', ' /2 '), row('b', ' '), row('', '/3')])).toEqual({
    a: '/2',
  })
  expect(pathsFromRows([row('a', '')])).toBeUndefined()
  // JSON.parse makes "__proto__" an ordinary own key, whereas an object literal would set the
  // prototype and compare wrongly.
  expect(pathsFromRows([row('__proto__', '/p')])).toEqual(JSON.parse('{"__proto__":"/p"}'))
})
