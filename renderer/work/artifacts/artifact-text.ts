/*
 * Turns an artifact into what the library and the card show of it: name, order, kind, icon, task
 * label and search text. These are pure functions, and sorting returns a new list, so the node's
 * own items stay untouched.
 */
import { Box, FileText, Image, Link } from 'lucide-react'
import type { LucideIcon } from 'lucide-react'
import { handedInAt } from '../../../shared/work/handed-in.ts'
import type { Artifact } from '../../../shared/work/types.ts'
import { isImagePart } from '../items/parts.ts'

/**
 * A name of nothing but spaces counts as missing, hence || and not ??.
 */
export const artifactName = ({ name, artifactId }: Artifact): string => name?.trim() || artifactId

/** The order of a library. Those of which nobody knows the time come last. */
export const newestFirst = (artifacts: readonly Artifact[]): readonly Artifact[] =>
  artifacts.toSorted((a, b) => (handedInAt(b) ?? 0) - (handedInAt(a) ?? 0))

export type ArtifactKind = 'image' | 'link' | 'document' | 'data'

/** The first that holds: a picture with a text beside it is a picture. */
export function artifactKind({ parts }: Pick<Artifact, 'parts'>): ArtifactKind {
  if (parts.some(isImagePart)) return 'image'
  if (parts.some(({ kind }) => kind === 'url')) return 'link'
  // An artifact without any parts ends up here too and is 'data'.
  return parts.some(({ kind }) => kind === 'text') ? 'document' : 'data'
}

export const artifactIcon: { readonly [Kind in ArtifactKind]: LucideIcon } = {
  image: Image,
  link: Link,
  document: FileText,
  data: Box,
}

export function artifactTaskReferenceLabel({ task }: Pick<Artifact, 'task'>): string {
  return task ? `Task #${task.itemId} · ${task.sink.canvasName}/${task.sink.nodeId}` : 'Unbound output'
}

export function artifactSearchText({ name = '', artifactId, task }: Artifact): string {
  const { canvasName = '', nodeId = '' } = task?.sink ?? {}
  const place = task ? `${canvasName}/${nodeId}` : ''
  return [name, artifactId, task?.itemId ?? '', canvasName, nodeId, place].join(' ')
}
