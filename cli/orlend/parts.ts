import { extname } from 'node:path'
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

function withBytes(part: unknown): unknown {
  const { path, ...others } = Object(part) as { readonly path?: unknown; readonly [member: string]: unknown }
  if (typeof path !== 'string') return part
  const mediaType = PICTURES[extname(path).toLowerCase()]
  return { ...(mediaType && { mediaType }), ...others, bytesBase64: readFileBytes(path).toString('base64') }
}
