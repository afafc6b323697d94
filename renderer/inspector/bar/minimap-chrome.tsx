/*
 * Stacks the minimap between its tools and a row of flag toggles. The toggles count flagged nodes
 * from the document and share one filter, flagFilter in the page state, so a press here reaches
 * whatever else reads that filter.
 */
import type { ReactNode } from 'react'
import { toggleFlagFilter, usePageState } from '../../app/state.ts'
import { FLAG_META } from './flags.tsx'
import css from './minimap-chrome.module.css'

interface MinimapChromeProps {
  tools?: ReactNode
  children: ReactNode
}

/** The minimap, and what of the canvas it and the field show. */
export function MinimapChrome({ tools, children }: MinimapChromeProps) {
  return (
    <div className={css.column}>
      <div className={css.tools}>{tools}</div>
      {children}
      <FlagToggles />
    </div>
  )
}

function FlagToggles() {
  const nodes = usePageState((state) => state.doc.nodes)
  const shown = usePageState((state) => state.flagFilter)
  // A flag that no node carries gets no button. If it is the active filter, the "all" button is
  // still there to lift it.
  const counts = FLAG_META.map(({ flag, tone }) => {
    // Groups are left out of the count; a node with two flags counts once under each.
    const flagged = nodes.filter(({ type, devev }) => type !== 'group' && devev?.flags?.includes(flag))
    return { flag, tone, count: flagged.length }
  })
  return (
    <div role="group" aria-label="Flag layer toggles" className={css.toggles}>
      {counts
        .filter(({ count }) => count > 0)
        .map(({ flag, tone, count }) => (
          <button
            key={flag}
            type="button"
            data-tone={tone}
            aria-pressed={flag === shown}
            onClick={() => toggleFlagFilter(flag)}
          >
            {count} {flag}
          </button>
        ))}
      {shown && (
        <button type="button" data-tone="steel" onClick={() => toggleFlagFilter(shown)}>
          all
        </button>
      )}
    </div>
  )
}
