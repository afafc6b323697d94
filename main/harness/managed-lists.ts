/*
 * Finds out which models and which Hermes profiles can be chosen, either by running a command line
 * tool or by reading a JSON file in the home folder. The harness id picks a source from a table;
 * the source gets a text, a parser turns it into entries, and these are wrapped with where they
 * came from and, if something went wrong, an error. JSON parsers put trouble into `error` instead
 * of throwing, and the two enumerate functions catch what still gets through. No result is kept
 * between calls, so asking again reads the file or runs the command again.
 */
import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { HarnessId } from '../../shared/canvas/types.ts'
import { isHarnessId, templateFor } from '../../shared/harness/templates.ts'
import type {
  HermesProfileRow,
  ManagedModelEntry,
  ManagedModelList,
  ManagedProfileList,
} from '../../shared/ipc/records/terminal.ts'
import { messageOf } from '../../shared/message-of.ts'
import { READ_WITHOUT_WAITING } from '../base/without-waiting.ts'
import { runOwnedFile, spawnEnvSettled } from '../process/index.ts'

/**
 * The order counts: claudeModels appends the aliases as they stand here, behind the cached rows.
 */
export const CLAUDE_MODEL_ALIASES: readonly string[] = [
  'default',
  'opus',
  'sonnet',
  'haiku',
  'fable',
  'opusplan',
  'opus[1m]',
  'sonnet[1m]',
  'fable[1m]',
]

const COMMAND_TIMEOUT_MS = 8000
const COMMAND_OUTPUT_LIMIT_BYTES = 4 * 1024 * 1024

/**
 * A source does not know the efforts of its harness. They come from the template and are added in
 * enumerateManagedModels, on success and on failure alike.
 */
type ModelList = Omit<ManagedModelList, 'efforts'>
type Parsed = { readonly models: readonly ManagedModelEntry[]; readonly error?: string }

/** The models that the operator may choose from. Never rejects: the answer says why a list is short. */
export async function enumerateManagedModels(harness: string): Promise<ManagedModelList> {
  if (!isHarnessId(harness)) return { ...nothing(`unknown harness: ${harness}`), efforts: [] }
  const { efforts } = templateFor(harness)
  try {
    return { ...(await MODEL_LISTS[harness]()), efforts }
  } catch (error) {
    return { ...nothing(messageOf(error)), efforts }
  }
}

/** Never rejects. */
export async function enumerateManagedProfiles(): Promise<ManagedProfileList> {
  try {
    const output = await runCommand('hermes', ['profile', 'list'])
    if (output.trim() === '') {
      const error = 'hermes profile list produced no output (stub or unavailable)'
      return { profiles: [], source: 'empty', error }
    }
    const profiles = parseHermesProfiles(output)
    // Output without a usable row is `empty` but carries no error, unlike a command that printed
    // nothing.
    return { profiles, source: profiles.length > 0 ? 'command' : 'empty' }
  } catch (error) {
    return { profiles: [], source: 'empty', error: messageOf(error) }
  }
}

/**
 * The mapped type demands a source for each harness id, so a new id does not compile until it has
 * one here.
 */
const MODEL_LISTS: { readonly [Id in HarnessId]: () => ModelList | Promise<ModelList> } = {
  claude: () => claudeModels(homeFile('.claude.json')),
  codex: async () => {
    const output = await runCommand('codex', ['debug', 'models'])
    // Tested before parsing, so the message for empty text in parseCodexModels is met only by
    // those who call that function directly.
    if (output.trim() === '') return nothing('codex debug models produced no output (stub or unavailable)')
    return listOf('command', parseCodexModels(output))
  },
  grok: () => cachedModels('.grok/models_cache.json', parseGrokModels),
  hermes: () => cachedModels('.hermes/provider_models_cache.json', parseHermesModels),
}

/**
 * The list is never empty: the aliases are there even when the file cannot be read or parsed, and
 * then `error` says why nothing else is.
 */
function claudeModels(text: string | undefined): ModelList {
  const aliases = CLAUDE_MODEL_ALIASES.map((alias) => ({ id: alias, label: alias }))
  if (text === undefined) return { models: aliases, source: 'aliases', error: 'missing ~/.claude.json' }
  let cached: ManagedModelEntry[]
  try {
    // A file without this array is no error. rowsOf gives no rows, and the aliases are returned
    // with the source `cache`.
    cached = rowsOf(recordOf(JSON.parse(text))?.additionalModelOptionsCache).flatMap((row) => {
      const id = textOf(row.value) ?? textOf(row.id)
      return id === undefined ? [] : [entry(id, textOf(row.label), { description: textOf(row.description) })]
    })
  } catch (error) {
    return { models: aliases, source: 'aliases', error: messageOf(error) }
  }
  const own = uniqueById(cached)
  // Ids are taken as written and labels in lower case, so a cached row labelled `Opus` hides the
  // alias `opus` but leaves `opus[1m]`.
  const taken = new Set(own.flatMap(({ id, label }) => [id, label.toLowerCase()]))
  return { models: [...own, ...aliases.filter(({ id }) => !taken.has(id))], source: 'cache' }
}

/** JSON, or a table of a model and its efforts in each line. */
export function parseCodexModels(output: string): Parsed {
  const text = output.trim()
  if (text === '') return { models: [], error: 'empty codex debug models output' }
  // Only a text that begins with `[` or `{` is tried as JSON; any other is read as a table, which
  // yields no error.
  if (!/^[[{]/.test(text)) return { models: text.split('\n').flatMap(codexTableRow) }
  return parsing(text, (json) => {
    const rows = Array.isArray(json) ? json : recordOf(json)?.models
    if (!Array.isArray(rows)) return { models: [], error: 'unrecognized codex models json' }
    return { models: rows.flatMap(codexJsonRow) }
  })
}

function codexTableRow(raw: string): readonly ManagedModelEntry[] {
  const line = raw.trim()
  if (line === '' || line.startsWith('#') || /^model\b/i.test(line)) return []
  // The line `m1 low high` gives the id `m1` with the efforts `low` and `high`. It is trimmed and
  // not empty, so a first word exists, which the `!` below relies on.
  const [id, ...efforts] = line.split(/\s+/)
  return [entry(id!, undefined, { efforts: efforts.length > 0 ? efforts : undefined })]
}

function codexJsonRow(row: unknown): readonly ManagedModelEntry[] {
  if (typeof row === 'string') return [entry(row)]
  const model = recordOf(row)
  const id = textOf(model?.id) ?? textOf(model?.slug) ?? textOf(model?.name)
  if (!model || id === undefined) return []
  // The first of these that is an array wins, even an empty one, which is then kept as `efforts:
  // []`.
  const efforts = [model.efforts, model.reasoning_efforts, model.effort].find(Array.isArray)
  return [
    entry(id, textOf(model.label), { efforts: efforts?.filter((effort) => typeof effort === 'string') }),
  ]
}

/**
 * The keys of the map are the ids. A model whose `info` is missing or malformed still counts, with
 * its id as the label.
 */
function parseGrokModels(text: string): Parsed {
  return parsing(text, (json) => {
    const models = recordOf(recordOf(json)?.models)
    if (!models) return { models: [], error: 'models_cache.json missing models map' }
    const entries = Object.entries(models).filter(([id]) => id !== '')
    return {
      models: sortedById(
        entries.map(([id, model]) => {
          const info = recordOf(recordOf(model)?.info)
          const label = textOf(info?.name) ?? textOf(info?.model)
          return entry(id, label, { description: textOf(info?.description) })
        }),
      ),
    }
  })
}

/**
 * The name of the provider becomes the description. Where two providers list the same id, only the
 * first stays, so the description names that one alone.
 */
function parseHermesModels(text: string): Parsed {
  return parsing(text, (json) => {
    const providers = recordOf(json)
    if (!providers) return { models: [], error: 'provider_models_cache.json is not an object' }
    const models = Object.entries(providers).flatMap(([provider, value]) => {
      const rows = recordOf(value)?.models
      return (Array.isArray(rows) ? rows : []).flatMap((row) => {
        const model = recordOf(row)
        const id =
          typeof row === 'string'
            ? row.trim()
            : (textOf(model?.id) ?? textOf(model?.name) ?? textOf(model?.model))
        // A blank string is empty once trimmed, and an object may have no usable name; both fail
        // the test of `id`.
        return id && !isProviderError(id) ? [entry(id, undefined, { description: provider })] : []
      })
    })
    return { models: sortedById(uniqueById(models)) }
  })
}

/** The cache also keeps what a provider answered instead of a list. */
const isProviderError = (id: string) => /^https?:\/\//i.test(id) || /\b404\b/.test(id) || id.includes('\n')

/**
 * Columns are parted by two or more spaces, so a single space stays within a value. `◆ main   m1
 * on` gives the name `main`, the model `m1` and the gateway `on`; a line with one column is
 * dropped.
 */
export function parseHermesProfiles(output: string): readonly HermesProfileRow[] {
  return output.split('\n').flatMap((raw) => {
    const line = raw.replaceAll('◆', '').trim()
    if (line === '' || line.includes('───') || /^Profile\b/i.test(line)) return []
    const [name, model, gateway] = line.split(/\s{2,}/)
    return model === undefined ? [] : [{ name: name!, model, ...(gateway !== undefined && { gateway }) }]
  })
}

/** Empty for every failure: a missing tool cannot be told from one that has nothing to say. */
async function runCommand(command: string, args: readonly string[]): Promise<string> {
  await spawnEnvSettled()
  const limits = { timeoutMs: COMMAND_TIMEOUT_MS, maxBuffer: COMMAND_OUTPUT_LIMIT_BYTES }
  const result = await runOwnedFile(command, args, limits)
  return result.ok ? result.stdout : ''
}

function cachedModels(path: string, parse: (text: string) => Parsed): ModelList {
  const text = homeFile(path)
  return text === undefined ? nothing(`missing ~/${path}`) : listOf('cache', parse(text))
}

/**
 * Undefined stands for any failed read, not just for a file that is absent, though callers report
 * it as missing.
 */
function homeFile(path: string): string | undefined {
  try {
    return readFileSync(join(homedir(), path), { encoding: 'utf8', flag: READ_WITHOUT_WAITING })
  } catch {
    return undefined
  }
}

/**
 * Covers `read` as well as JSON.parse: a parser that throws halfway gives no rows at all, only the
 * message.
 */
function parsing(text: string, read: (json: unknown) => Parsed): Parsed {
  try {
    return read(JSON.parse(text))
  } catch (error) {
    return { models: [], error: messageOf(error) }
  }
}

const nothing = (error: string): ModelList => ({ models: [], source: 'empty', error })

/**
 * The given source is named only when there are rows; an empty list is `empty`, with or without an
 * error.
 */
function listOf(source: 'cache' | 'command', { models, error }: Parsed): ModelList {
  return { models, source: models.length > 0 ? source : 'empty', ...(error !== undefined && { error }) }
}

/**
 * Passing undefined as the label makes it the id. Absent details leave their keys out instead of
 * holding undefined.
 */
function entry(
  id: string,
  label = id,
  { description, efforts }: Pick<ManagedModelEntry, 'description' | 'efforts'> = {},
): ManagedModelEntry {
  return { id, label, ...(description !== undefined && { description }), ...(efforts && { efforts }) }
}

function uniqueById(models: readonly ManagedModelEntry[]): readonly ManagedModelEntry[] {
  const known = new Set<string>()
  // `add` returns the set, which is truthy, so the first entry of an id passes and later ones do
  // not. The order is kept.
  return models.filter(({ id }) => !known.has(id) && known.add(id))
}

const sortedById = (models: readonly ManagedModelEntry[]) =>
  models.toSorted((a, b) => a.id.localeCompare(b.id))

type JsonRecord = { readonly [name: string]: unknown }

function recordOf(value: unknown): JsonRecord | undefined {
  // `typeof` says `object` for null and for arrays too, hence the two further tests.
  const isRecord = typeof value === 'object' && value !== null && !Array.isArray(value)
  return isRecord ? (value as JsonRecord) : undefined
}

function rowsOf(value: unknown): readonly JsonRecord[] {
  return Array.isArray(value) ? value.map(recordOf).filter((row) => row !== undefined) : []
}

/**
 * An empty string counts as absent, so that the `??` chains move on: a row with `value: ''` and
 * `id: 'x'` gets the id `x`.
 */
const textOf = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined)
