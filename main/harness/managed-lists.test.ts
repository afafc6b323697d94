/*
 * Checks how the models and profiles of agent tools are listed: from a cache file in the home
 * directory, from the output of the tool's own command, or from built-in aliases. Each test gets a
 * fresh directory as `HOME`, into which `listFrom` writes a cache file before it asks for the
 * list. The `source` and `error` of a result show which way was taken and why. The parsers are
 * also given text directly.
 */
import { execFileSync, spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { resolvedSpawnEnv } from '../process/index.ts'
import { CLAUDE_MODEL_ALIASES, enumerateManagedModels, enumerateManagedProfiles } from './managed-lists.ts'
import { parseCodexModels, parseHermesProfiles } from './managed-lists.ts'

let home: string

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'lists-'))
  // Keeps the lists of whoever runs the tests out of the results.
  vi.stubEnv('HOME', home)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true })
})

const ids = (list: { readonly models: readonly { readonly id: string }[] }) => list.models.map(({ id }) => id)

/**
 * Text is written as it is, so that a test can also leave broken JSON behind; anything else is
 * serialized first.
 */
async function listFrom(harness: string, path: string, content: unknown) {
  mkdirSync(dirname(join(home, path)), { recursive: true })
  writeFileSync(join(home, path), typeof content === 'string' ? content : JSON.stringify(content))
  return enumerateManagedModels(harness)
}

describe('the models of', () => {
  it('claude: what its cache holds, then the aliases that it does not name', async () => {
    // Five entries give two models: `value` or `id` names one, the second 'opus' is a duplicate,
    // and the string and the empty object name nothing.
    const cache = [
      { value: 'opus', label: 'Opus 4', description: 'the large one' },
      { id: 'opus', label: 'again' },
      { value: 'x-1', label: 'Sonnet' },
      'text',
      {},
    ]
    const list = await listFrom('claude', '.claude.json', { additionalModelOptionsCache: cache })
    expect(list.models.slice(0, 2)).toEqual([
      { id: 'opus', label: 'Opus 4', description: 'the large one' },
      { id: 'x-1', label: 'Sonnet' },
    ])
    // 'sonnet' is left out too, although the cached id is 'x-1': its label already names that
    // alias.
    const rest = CLAUDE_MODEL_ALIASES.filter((alias) => alias !== 'opus' && alias !== 'sonnet')
    expect(ids(list).slice(2)).toEqual(rest)
    expect(list).toMatchObject({ source: 'cache', efforts: expect.arrayContaining(['ultracode']) })
  })

  // A readable file without models still counts as the cache, while a broken one is reported with
  // its parse error. The aliases are listed in both cases.
  it.each([
    ['{}', { source: 'cache' }],
    ['{', { source: 'aliases', error: expect.stringContaining('JSON') }],
  ])('claude: the aliases when its file says %s', async (text, facts) => {
    const list = await listFrom('claude', '.claude.json', text)
    expect(ids(list)).toEqual(CLAUDE_MODEL_ALIASES)
    expect(list).toMatchObject(facts)
  })

  it('grok: its cache in order', async () => {
    // The file has b before a, and the list is sorted by id. The bare 1 has no name to show, so
    // the id serves as label.
    const models = { b: { info: { name: 'Bee', description: 'buzzes' } }, a: 1 }
    expect(await listFrom('grok', '.grok/models_cache.json', { models })).toMatchObject({
      source: 'cache',
      models: [
        { id: 'a', label: 'a' },
        { id: 'b', label: 'Bee', description: 'buzzes' },
      ],
    })
  })

  it('hermes: every provider once, without what went wrong', async () => {
    // ' m1 ' is trimmed and the object gives its name. The address, the error text, the id with a
    // line break, the number and the provider that is only a string are dropped.
    const list = await listFrom('hermes', '.hermes/provider_models_cache.json', {
      one: { models: ['m2', ' m1 ', 'HTTPS://x', 'error 404 page', 'a\nb', { name: 'm3' }, 7] },
      two: { models: ['m1'] },
      three: 'x',
    })
    expect(ids(list)).toEqual(['m1', 'm2', 'm3'])
    // Both providers have m1; the description keeps the first one.
    expect(list.models[0]).toEqual({ id: 'm1', label: 'm1', description: 'one' })
  })

  it('grok, when a named pipe stands in its place, without waiting for a writer', async () => {
    mkdirSync(join(home, '.grok'))
    const pipe = join(home, '.grok/models_cache.json')
    execFileSync('mkfifo', [pipe])
    // Whoever does wait reads this.
    const writer = spawn('sh', ['-c', 'sleep 3; echo \'{"models":{"late":{}}}\' > "$0"', pipe])
    // Opening a pipe to read normally blocks until someone writes. A reader that waited would come
    // back with the model 'late' after three seconds, so an empty list proves that it did not.
    expect(await enumerateManagedModels('grok')).toMatchObject({ models: [] })
    writer.kill()
  })

  it.each([
    ['claude', 'aliases', 'missing ~/.claude.json'],
    ['grok', 'empty', 'missing ~/.grok/models_cache.json'],
    ['hermes', 'empty', 'missing ~/.hermes/provider_models_cache.json'],
    ['codex', 'empty', 'codex debug models produced no output (stub or unavailable)'],
    ['gemini', 'empty', 'unknown harness: gemini'],
  ])('%s that is not there', async (harness, source, error) => {
    // The fresh home holds no programs, so a codex installed on this machine is not found.
    vi.stubEnv('PATH', home)
    expect(await enumerateManagedModels(harness)).toMatchObject({ source, error })
  })

  // In plain text the heading, the note and the lone 'model-x' yield nothing. In JSON the effort 3
  // and the entry without a slug are dropped, and broken JSON gives an empty list instead of an
  // error.
  it.each([
    [
      'model efforts\ngpt-a low high\n# note\nmodel-x',
      [{ id: 'gpt-a', label: 'gpt-a', efforts: ['low', 'high'] }],
    ],
    [
      '{"models":[{"slug":"m1","reasoning_efforts":["low",3]},{}]}',
      [{ id: 'm1', label: 'm1', efforts: ['low'] }],
    ],
    ['["m1"]', [{ id: 'm1', label: 'm1' }]],
    ['{"a":1}', []],
    ['[', []],
  ])('codex: %s', (output, models) => {
    expect(parseCodexModels(output).models).toEqual(models)
  })
})

it('asks the tools themselves where they keep no file', async () => {
  vi.stubEnv('PATH', `${join(import.meta.dirname, '../../test/stand-ins')}:${process.env.PATH}`)
  expect(await enumerateManagedModels('codex')).toMatchObject({
    source: 'command',
    models: [{ id: 'gpt-large', efforts: ['low', 'medium', 'high'] }, { id: 'gpt-small' }],
  })
  expect(await enumerateManagedProfiles()).toEqual({
    source: 'command',
    profiles: [
      { name: 'default', model: 'model-x', gateway: 'gw' },
      { name: 'research', model: 'model-y', gateway: 'gw' },
    ],
  })
  expect(parseHermesProfiles('no table here')).toEqual([])
})

it('finds them right after the start, when only the login shell knows where they are', async () => {
  const shell = join(home, 'shell')
  // The directory of the running Node is included, since the `PATH` set below may not lead to it.
  const path = [join(import.meta.dirname, '../../test/stand-ins'), dirname(process.execPath)].join(':')
  writeFileSync(shell, `#!/bin/sh\nsleep 0.2\necho ${path}\n`, { mode: 0o755 })
  vi.stubEnv('SHELL', shell)
  vi.stubEnv('PATH', '/usr/bin:/bin')
  // Started but not awaited: the shell still sleeps when the models are asked for, so the list has
  // to wait for the `PATH` that it prints.
  void resolvedSpawnEnv()
  expect(await enumerateManagedModels('codex')).toMatchObject({ source: 'command' })
})
