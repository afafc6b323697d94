import { useMemo } from 'react'
import { usePageState } from '../../app/state.ts'
import { CanvasEmpty } from './canvas-empty.tsx'
import { emptyReason } from './empty-reason.ts'
import { DamagedNotice } from './damaged-notice.tsx'
import { FilterTray } from './filter-tray.tsx'
import { NextStepHint } from './next-step-hint.tsx'

/** What is said over the field: which filters are on, what to do next, and why there is nothing to see. */
export function CanvasChrome() {
  const nodes = usePageState((state) => state.doc.nodes)
  const searchQuery = usePageState((state) => state.searchQuery)
  const flagFilter = usePageState((state) => state.flagFilter)
  const reason = useMemo(() => emptyReason(nodes, searchQuery, flagFilter), [nodes, searchQuery, flagFilter])
  return (
    <>
      <FilterTray />
      <NextStepHint />
      <DamagedNotice />
      {reason && <CanvasEmpty reason={reason} searchQuery={searchQuery} filterLabel={flagFilter} />}
    </>
  )
}
