/*
 * Shows one machine's served addresses in a list that folds out, with a button on each to open it
 * as a page. Opening the list or pressing refresh goes through load in useServeCatalog, which asks
 * the bridge and keeps the catalog, the error and the loading flags. The catalog is then split by
 * openableEntries on each render, and the three groups are drawn by Entries. A press there comes
 * back to the open callback, which hands the address to openAsPage.
 */
import { useRef, useState } from 'react'
import type { HerdrServeCatalog, HerdrServeEntry } from '../../../../shared/ipc/records/herdr.ts'
import { messageOf } from '../../../../shared/message-of.ts'
import { getOrlendApi } from '../../../app/bridge.ts'
import type { PageBridge } from '../../../app/bridge.ts'
import { openAsPage } from '../../../app/open-address.ts'
import { closeSettings } from '../../../app/settings.ts'
import { Button } from '../../../ui/button.tsx'
import { Chip, Eyebrow } from '../../../ui/captions.tsx'
import { openableEntries, openServedPage } from './served-entries.ts'
import css from './served-urls.module.css'

interface HostServeCatalogProps {
  hostId: string
  hostLabel: string
}

/** The addresses that a machine serves. They are read each time that the list is opened. */
export function HostServeCatalog({ hostId, hostLabel }: HostServeCatalogProps) {
  const [expanded, setExpanded] = useState(false)
  const { catalog, error, loading, fetched, load } = useServeCatalog(hostId)
  const { services, roots, forwards } = openableEntries(catalog)
  // Counts what is listed, not the raw catalog: a web entry with a deeper path adds nothing. It is
  // 0 before the first answer, which hides the chip.
  const count = services.length + roots.length + forwards.length
  // Placing the node and closing the settings both happen in the callback, so the dialog stays
  // open if openAsPage does not run it.
  const open = (entry: HerdrServeEntry) =>
    void openAsPage(entry.publicUrl ?? '', () => {
      openServedPage(entry, hostId)
      closeSettings()
    })
  return (
    <div className={css.served}>
      <div className={css.head}>
        <Button
          variant="subtle"
          size="xs"
          aria-expanded={expanded}
          onClick={() => {
            setExpanded(!expanded)
            // Still the value from before the press, in spite of the call above, so this loads on
            // unfolding and not on folding up.
            if (!expanded) void load('herdrServeCatalogGet')
          }}
        >
          {expanded ? '▾' : '▸'} Services {count > 0 && <Chip tone="cyan">{count}</Chip>}
        </Button>
        {expanded && (
          <Button
            variant="subtle"
            size="xs"
            disabled={loading}
            onClick={() => void load('herdrServeCatalogRefresh')}
          >
            {loading ? '…' : 'refresh'}
          </Button>
        )}
      </div>
      {expanded && (
        <div className={css.body}>
          {loading && <p>{fetched ? 'Refreshing…' : 'Loading services…'}</p>}
          {error && (
            <p role="status" className={css.error}>
              {error}
            </p>
          )}
          {fetched && !loading && !error && count === 0 && (
            <p>
              No Serve / SVC entries on {hostLabel}. Advertise with <code>tailscale serve</code> on that
              machine.
            </p>
          )}
          <Entries label={`${hostLabel} SVCs`} entries={services} onOpen={open} />
          <Entries caption="Machine HTTPS" entries={roots} onOpen={open} />
          <Entries caption="TCP forwards" entries={forwards} onOpen={open} />
          <small>
            From <code>tailscale serve status</code> on {hostId}. Open page places a browser node on the
            canvas. What is in a private network opens in your own browser.
          </small>
        </div>
      )}
    </div>
  )
}

/**
 * Lets the groups be computed before any answer has come, without a case for a missing catalog.
 */
const NO_CATALOG: Pick<HerdrServeCatalog, 'services' | 'entries'> = { services: [], entries: [] }

/**
 * Keeps the last catalog that arrived. A failed load only sets the error, so entries read earlier
 * stay listed beneath it.
 */
function useServeCatalog(hostId: string) {
  const [catalog, setCatalog] = useState(NO_CATALOG)
  const [error, setError] = useState('')
  const [loading, setLoading] = useState(false)
  const [fetched, setFetched] = useState(false)
  // A ref, because load must see the current number after its await; a state value would be the
  // one from the render that started the call.
  const newest = useRef(0)

  const load = async (call: 'herdrServeCatalogGet' | 'herdrServeCatalogRefresh') => {
    // Numbers the requests so that only the latest may write. If opening takes 1 and refresh takes
    // 2, a late answer to 1 finds 2 here and is dropped, leaving the loading flag to request 2.
    const generation = ++newest.current
    setLoading(true)
    // A missing bridge or method gives undefined, and read turns that into a text. A rejected
    // request becomes a text as well, so the loading flag is still lowered below.
    const answer = await read(getOrlendApi()?.[call]?.(hostId))
    if (generation !== newest.current) return
    if (typeof answer === 'string') setError(answer)
    else {
      setCatalog(answer)
      // A catalog may bring an error of its own, shown together with its entries. Without one, the
      // error of an earlier load is cleared.
      setError(answer.error ?? '')
    }
    setLoading(false)
    // Set after a failure too: it means that an answer came, and turns "Loading services…" into
    // "Refreshing…" from then on.
    setFetched(true)
  }
  return { catalog, error, loading, fetched, load }
}

/** The catalog, or why there is none. */
async function read(
  answer: ReturnType<Required<PageBridge>['herdrServeCatalogGet']> | undefined,
): Promise<HerdrServeCatalog | string> {
  if (!answer) return 'Serve catalog API unavailable'
  try {
    const result = await answer
    // An empty message falls back to the fixed text, since an empty error would look like success
    // to load.
    return result.ok ? result.data : result.message || 'Could not load services'
  } catch (cause) {
    return messageOf(cause)
  }
}

interface EntriesProps {
  caption?: string
  label?: string
  entries: readonly HerdrServeEntry[]
  onOpen: (entry: HerdrServeEntry) => void
}

/**
 * The label names the list for assistive technology and defaults to the visible caption. Services
 * pass a label alone and so get no heading.
 */
function Entries({ caption, label = caption, entries, onOpen }: EntriesProps) {
  // Leaves out the caption as well, so no heading stands over an empty list.
  if (entries.length === 0) return null
  return (
    <>
      {caption && <Eyebrow>{caption}</Eyebrow>}
      <ul aria-label={label}>
        {entries.map((entry) => (
          <li key={entry.id}>
            <strong>{entry.label}</strong>
            <span>{entry.publicUrl}</span>
            {entry.kind === 'svc' && entry.localPort !== undefined && <span>→ :{entry.localPort}</span>}
            <Button
              size="xs"
              disabled={!entry.publicUrl?.trim()}
              title={titleOf(entry)}
              onClick={() => onOpen(entry)}
            >
              open page
            </Button>
          </li>
        ))}
      </ul>
    </>
  )
}

/**
 * The button's tooltip. It warns on TCP forwards, because what listens behind one need not speak
 * HTTP.
 */
function titleOf({ kind, publicUrl }: HerdrServeEntry): string {
  if (!publicUrl) return 'No public URL'
  return `Open page · ${publicUrl}${kind === 'tcp-forward' ? ' (may be non-HTTP)' : ''}`
}
