/*
 * Lays out a list of items over the page: a header with a search field, the sections passed as
 * children, and the panel of the picked item beside them. The state lives with the caller: the
 * query, the selection and the closing come in as props and go back through callbacks.
 * ShelfSection puts a heading, a count and a LongList around its items, and its caller draws them,
 * for instance with ShelfRow. A row also carries the marks by which side-panel.tsx finds it again
 * in the page.
 */
import { Search } from 'lucide-react'
import { useId } from 'react'
import type { ReactNode } from 'react'
import { oneLine } from '../../../shared/one-line.ts'
import { writtenOut } from '../../../shared/written-out.ts'
import { IconButton } from '../../ui/button.tsx'
import { Input } from '../../ui/fields.tsx'
import { FocusSurface } from '../../ui/focus-surface.tsx'
import { OverlayHeader } from '../../ui/overlay-header.tsx'
import { LongList } from './long-list.tsx'
import css from './shelf.module.css'
import { enterPanel, WAITS } from './side-panel.tsx'

interface ShelfProps {
  /** The accessible name. */
  label: string
  eyebrow: string
  title: string
  status: ReactNode
  searchLabel: string
  searchHint: string
  query: string
  onSearch: (query: string) => void
  closeLabel: string
  onClose: () => void
  notice?: ReactNode
  /** What will stand here, as long as nothing does. */
  hint: string | false
  /** The panel of the item that was picked. */
  detail: ReactNode
  children: ReactNode
}

/** A list of items over the page, with one of them open beside it. */
export function Shelf(props: ShelfProps) {
  const { label, eyebrow, title, status, notice, hint, detail, children, onClose } = props
  return (
    <FocusSurface label={label} onClose={onClose}>
      <OverlayHeader
        eyebrow={eyebrow}
        title={title}
        status={status}
        actions={
          <>
            <SearchField {...props} />
            <IconButton aria-label={props.closeLabel} data-tooltip="Close" onClick={onClose}>
              ×
            </IconButton>
          </>
        }
      />
      {notice}
      <div className={css.body}>
        <div className={css.lists}>
          {children}
          {hint && <p className={css.hint}>{hint}</p>}
        </div>
        {detail}
      </div>
    </FocusSurface>
  )
}

function SearchField({
  searchLabel,
  searchHint,
  query,
  onSearch,
}: Pick<ShelfProps, 'searchLabel' | 'searchHint' | 'query' | 'onSearch'>) {
  return (
    <div className={css.search}>
      <Search aria-hidden="true" />
      <Input
        aria-label={searchLabel}
        placeholder={searchHint}
        value={query}
        onChange={(event) => onSearch(event.target.value)}
        onKeyDown={(event) => {
          // Escape has two steps: with "abc" in the field it empties the query, and with an empty
          // field the key passes on untouched to whatever surrounds it. preventDefault marks the
          // first press as used, which is what SidePanel looks at too before it acts on the key.
          if (event.key !== 'Escape' || !query) return
          event.preventDefault()
          onSearch('')
        }}
      />
    </div>
  )
}

/**
 * LongList gets this as the height of an item. Nothing here measures a row, so a change to how
 * rows look may call for another number.
 */
const ROW_HEIGHT = 53

interface ShelfSectionProps<Item> {
  label: string
  items: readonly Item[]
  /**
   * Handed on to LongList as the item to be shown; undefined when nothing is picked.
   */
  selected: Item | undefined
  /** Stands there when there are none. */
  nothing: string
  children: (item: Item) => ReactNode
}

export function ShelfSection<Item>({ label, items, selected, nothing, children }: ShelfSectionProps<Item>) {
  // Ties the section to its heading by an id of its own, so that several sections on one shelf
  // keep their names apart.
  const heading = useId()
  return (
    <section aria-labelledby={heading} className={css.section}>
      <header>
        <h3 id={heading}>{label}</h3>
        <span>{items.length}</span>
      </header>
      {items.length === 0 && <p className={css.nothing}>{nothing}</p>}
      <LongList items={items} itemHeight={ROW_HEIGHT} shown={selected} className={css.stretch}>
        {children}
      </LongList>
    </section>
  )
}

interface ShelfRowProps {
  mark: ReactNode
  title: string
  detail: string
  chip: ReactNode
  isSelected: boolean
  /** For the operator. */
  waits?: boolean
  onSelect: () => void
}

/**
 * A click on the row that is already selected does not select it again but moves the focus into
 * the open panel. Both marks are left out rather than set to false: SidePanel looks for
 * aria-current="true" when it closes, and useGoOn takes the first element that has the WAITS
 * attribute, whatever its value.
 */
export function ShelfRow({ mark, title, detail, chip, isSelected, waits, onSelect }: ShelfRowProps) {
  return (
    <button
      type="button"
      className={css.row}
      aria-current={isSelected || undefined}
      onClick={() => (isSelected ? enterPanel() : onSelect())}
      {...{ [WAITS]: waits || undefined }}
    >
      {mark}
      <strong>{writtenOut(oneLine(title))}</strong>
      <span className={css.detail}>{writtenOut(oneLine(detail))}</span>
      {chip}
    </button>
  )
}
