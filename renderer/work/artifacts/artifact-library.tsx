/*
 * Shows the artifacts of one node as a searchable shelf with a detail panel. The items are sorted
 * once, and from that sorted list come the count, the selected artifact and, after filtering by
 * the query, the rows. The selection is kept as an id, so it outlasts a new list of items; a click
 * on a row sets it and closing the panel clears it. The panel is keyed by that id, so its own
 * state starts afresh with another artifact.
 */
import { useMemo, useState } from 'react'
import { handedInAt } from '../../../shared/work/handed-in.ts'
import { MOST_LISTED_PARTS } from '../../../shared/work/item-text.ts'
import type { Artifact } from '../../../shared/work/types.ts'
import { useSeenElsewhere } from '../../app/machines.ts'
import type { WorkDetailProps } from '../../cards/card-contract.ts'
import { Chip } from '../../ui/captions.tsx'
import { timeOf } from '../../ui/time.ts'
import { Shelf, ShelfRow, ShelfSection } from '../items/shelf.tsx'
import { ArtifactDetail } from './artifact-detail.tsx'
import {
  artifactIcon,
  artifactKind,
  artifactName,
  artifactSearchText,
  artifactTaskReferenceLabel,
  newestFirst,
} from './artifact-text.ts'

/**
 * One shared empty list: a new one for each render would change the dependency of the memo below
 * and sort again each time.
 */
const NO_ARTIFACTS: readonly Artifact[] = []

export function ArtifactLibrary({ node, onClose }: WorkDetailProps) {
  const items = node.devev?.artifacts?.items ?? NO_ARTIFACTS
  const artifacts = useMemo(() => newestFirst(items), [items])
  // Where this gives a value, it takes the place of the count in the status.
  const elsewhere = useSeenElsewhere(node)
  const [query, setQuery] = useState('')
  // Read on the first render alone: the newest artifact is open at first, and one that arrives
  // later does not take over the panel.
  const [selectedId, setSelectedId] = useState<string | undefined>(artifacts[0]?.artifactId)
  // Looked up among all artifacts, not the shown ones, so a search that hides the row leaves the
  // panel open. Once the artifact is gone this is undefined and the panel disappears.
  const selected = artifacts.find(({ artifactId }) => artifactId === selectedId)
  // An empty or blank query becomes '', which every text includes, so all rows stay.
  const wanted = query.trim().toLowerCase()
  const shown = useMemo(
    () => artifacts.filter((artifact) => artifactSearchText(artifact).toLowerCase().includes(wanted)),
    [artifacts, wanted],
  )
  return (
    <Shelf
      label="Artifacts"
      eyebrow="artifacts"
      title="Artifact library"
      status={elsewhere ?? countOf(artifacts.length, 'published output')}
      searchLabel="Search artifacts"
      searchHint="Search artifacts"
      query={query}
      onSearch={setQuery}
      closeLabel="Close artifacts"
      onClose={onClose}
      hint={artifacts.length === 0 && 'Agents that are connected to this node hand in their results here.'}
      detail={
        selected && (
          <ArtifactDetail
            key={selectedId}
            artifact={selected}
            libraryId={node.id}
            onClose={() => setSelectedId(undefined)}
          />
        )
      }
    >
      <ShelfSection
        label="Published"
        items={shown}
        selected={selected}
        nothing={wanted ? 'No matching artifacts' : 'No artifacts published yet'}
      >
        {(artifact) => {
          const kind = artifactKind(artifact)
          const Icon = artifactIcon[kind]
          return (
            <ShelfRow
              key={artifact.artifactId}
              mark={<Icon aria-hidden="true" />}
              title={artifactName(artifact)}
              detail={detailOf(artifact)}
              chip={<Chip tone="violet">{kind}</Chip>}
              isSelected={artifact.artifactId === selectedId}
              onSelect={() => setSelectedId(artifact.artifactId)}
            />
          )
        }}
      </ShelfSection>
    </Shelf>
  )
}

function detailOf(artifact: Artifact): string {
  const at = handedInAt(artifact)
  // A missing time is filtered out along with its separator: an unbound artifact with one part
  // then reads "Unbound output · 1 part".
  return [at && timeOf(at), artifactTaskReferenceLabel(artifact), partsLabel(artifact)]
    .filter(Boolean)
    .join(' · ')
}

/**
 * From the limit on, the number is given as a lower bound rather than as an exact count.
 */
const partsLabel = ({ parts: { length } }: Artifact): string =>
  length < MOST_LISTED_PARTS ? countOf(length, 'part') : `${length} parts or more`

const countOf = (count: number, what: string): string => `${count} ${what}${count === 1 ? '' : 's'}`
