import { basename, extname } from 'node:path'
import { firstLine } from '../../shared/work/item-text.ts'
import { fail } from './failures.ts'
import { readFileBytes } from './input.ts'

/** The page shows these; it offers everything else for download. */
const PICTURES: { readonly [extension: string]: string } = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
}

interface Content {
  readonly text?: unknown
  readonly url?: unknown
  readonly file?: unknown
  readonly parts?: unknown
}

/** What a result consists of, as the application takes it: files travel as their bytes. */
export function partsOf({ text, url, file, parts = [] }: Content): readonly unknown[] {
  if (!Array.isArray(parts)) fail('InputError', 'parts must be a list')
  const content = [
    ...(text === undefined ? [] : [{ kind: 'text', text }]),
    ...(url === undefined ? [] : [{ kind: 'url', url }]),
    ...(file === undefined ? [] : [{ kind: 'raw', path: file }]),
    ...parts,
  ]
  return content.map(withBytes)
}

const MAX_NAME_CHARS = 80

/** For a result without a name: the operator would see its id instead. */
export function nameOf({ text, url, file }: Content): string | undefined {
  const names = [
    firstLine(String(text ?? '').trimStart()).replace(/^#+\s*/, ''),
    basename(String(file ?? '')),
    String(url ?? ''),
  ]
  return names.find((name) => name !== '')?.slice(0, MAX_NAME_CHARS)
}

function withBytes(part: unknown): unknown {
  const { path, ...others } = Object(part) as { readonly path?: unknown; readonly [member: string]: unknown }
  if (typeof path !== 'string') return part
  const mediaType = PICTURES[extname(path).toLowerCase()]
  return { ...(mediaType && { mediaType }), ...others, bytesBase64: readFileBytes(path).toString('base64') }
}
