/*
 * Shows a strip with a chip for the edge filter and for the flag filter, whichever is on, and a
 * button that clears them.
 */
import { clearGraphFilters, usePageState } from '../../app/state.ts'
import { Button } from '../../ui/button.tsx'
import { Chip, Eyebrow } from '../../ui/captions.tsx'
import css from './filter-tray.module.css'

/** Part of the canvas is out of sight: says so, and brings it back. */
export function FilterTray() {
  const edge = usePageState((state) => state.edgeFilter)
  const flag = usePageState((state) => state.flagFilter)
  // An empty string means that a filter is off. A search by itself doesn't bring up the tray.
  if (!edge && !flag) return null
  return (
    <div data-field-notice="" className={css.tray}>
      <Eyebrow>filters</Eyebrow>
      {edge && <Chip tone="steel">edge / {edge}</Chip>}
      {flag && <Chip tone="amber">flag / {flag}</Chip>}
      <Button variant="subtle" size="xs" aria-label="Clear all filters" onClick={clearGraphFilters}>
        clear
      </Button>
    </div>
  )
}
