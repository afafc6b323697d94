/*
 * Checks how the parts of an artifact decide its kind, and what text the search runs over.
 */
import { expect, test } from 'vitest'
import type { Artifact, Part } from '../../../shared/work/types.ts'
import { artifactKind, artifactSearchText } from './artifact-text.ts'

const PICTURE: Part = { kind: 'raw', bytesBase64: '', mediaType: 'image/png' }
const LINK: Part = { kind: 'url', url: 'https://a.test' }
const TEXT: Part = { kind: 'text', text: '' }
const DATA: Part = { kind: 'data', data: {} }

test('the first of picture, link and text names the kind', () => {
  // The deciding part stands last or in the middle, so the result cannot come from the order of
  // the parts.
  const kinds = [[TEXT, LINK, PICTURE], [DATA, TEXT, LINK], [DATA, TEXT], [DATA]].map((parts) =>
    artifactKind({ parts }),
  )
  expect(kinds).toEqual(['image', 'link', 'document', 'data'])
})

test('an artifact is found by its task, wherever that is filed', () => {
  const bare: Artifact = { artifactId: 'a1', parts: [] }
  // Six fields are joined by five spaces; without name and task just the id is filled.
  expect(artifactSearchText(bare)).toBe(' a1    ')
  const sink = { canvasName: 'factory', nodeId: 'todo' }
  const bound: Artifact = { ...bare, name: 'Report', task: { kind: 'task', itemId: 't1', sink } }
  expect(artifactSearchText(bound)).toBe('Report a1 t1 factory todo factory/todo')
})
