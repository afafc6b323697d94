import { Suspense } from 'react'
import type { ReactNode } from 'react'
import { FailureBoundary } from '../ui/failure-boundary.tsx'
import { partsAt } from './subsystem-parts.ts'
import type { Places } from './subsystem.ts'

interface PlacedProps {
  at: Exclude<keyof Places, 'commandBar'>
  /** Stands there while a part is on its way. */
  fallback?: ReactNode
}

/** What the subsystems have at a place of the page, the first in the list lowest. */
export function Placed({ at, fallback }: PlacedProps) {
  return partsAt(at).map(({ name, Part }) => (
    <FailureBoundary key={name} name={name} floats={at === 'stage'}>
      <Suspense fallback={fallback}>
        <Part />
      </Suspense>
    </FailureBoundary>
  ))
}
