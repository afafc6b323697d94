/*
 * Keeps the search text in the page state, so the field shows whatever is stored there. A window
 * listener moves the focus here by key; in the field, Enter goes to the first match and Escape
 * gives up, and both empty the text. Changes made here go through search, which also drops the
 * selection.
 */
import { Search, X } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { firstFound } from '../app/document/node-text.ts'
import { isCovered, isTextEditing } from '../app/page-keys.ts'
import { focusNode } from '../app/selection.ts'
import { state$, usePageState } from '../app/state.ts'
import { IconButton } from '../ui/button.tsx'
import { Input } from '../ui/fields.tsx'
import { keyHint } from '../ui/key-hint.ts'
import css from './search-field.module.css'

/** Leaves only the matching nodes on the canvas. */
export function SearchField({ canvasName }: { canvasName: string }) {
  const input = useRef<HTMLInputElement>(null)
  const query = usePageState((state) => state.searchQuery)

  useEffect(() => {
    const focusOnKey = (event: KeyboardEvent) => {
      if (isTextEditing(event.target) || isCovered()) return
      const withCommand = event.metaKey || event.ctrlKey
      // With Cmd or Ctrl only K counts, in either case; without them only the slash does. Ctrl+/
      // is thus ignored.
      if (withCommand ? event.key.toLowerCase() !== 'k' : event.key !== '/') return
      // Otherwise the slash would be typed into the field that gets the focus.
      event.preventDefault()
      input.current?.focus()
    }
    window.addEventListener('keydown', focusOnKey)
    return () => window.removeEventListener('keydown', focusOnKey)
  }, [])

  return (
    <div className={css.search} title={keyHint('Search nodes · / or ⌘K')}>
      <Search className={css.mark} aria-hidden="true" />
      <Input
        ref={input}
        className={css.input}
        value={query}
        placeholder="search nodes"
        aria-label={`Search ${canvasName || 'factory'}`}
        onChange={({ target }) => search(target.value)}
        onKeyDown={(event) => {
          // The key belongs to the input method.
          if (event.nativeEvent.isComposing) return
          const { doc, flagFilter } = state$.getState()
          // Holds the found node itself, or a falsy value for another key or no match. Enter
          // without a match leaves the text as it is.
          const isFound = event.key === 'Enter' && firstFound(doc, query, flagFilter)
          if (event.key !== 'Escape' && !isFound) return
          event.preventDefault()
          search('')
          event.currentTarget.blur()
          // Comes after search, which empties the selection and would undo one made here.
          if (isFound) focusNode(isFound.id)
        }}
      />
      {query === '' ? (
        <kbd className={css.key} aria-hidden="true">
          /
        </kbd>
      ) : (
        <IconButton className={css.clear} size="sm" aria-label="Clear search" onClick={() => search('')}>
          <X />
        </IconButton>
      )}
    </div>
  )
}

const search = (searchQuery: string) =>
  state$.setState({ searchQuery, selectedNodeId: '', selectedEdgeId: '' })
