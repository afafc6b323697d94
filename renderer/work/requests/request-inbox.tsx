/*
 * Lists the requests of a node in two sections, pending and resolved, with a search and a panel
 * for the selected one. The requests are read from the node on every render; only the query, the
 * selection, the running answer and the last error are kept here. An answer goes from the panel
 * through `resolve` to the bridge, and its row changes section only when the node brings the new
 * state.
 */
import { useMemo, useState } from 'react'
import type { Task } from '../../../shared/work/types.ts'
import { getOrlendApi } from '../../app/bridge.ts'
import { useSeenElsewhere } from '../../app/machines.ts'
import { usePageState } from '../../app/state.ts'
import type { WorkDetailProps } from '../../cards/card-contract.ts'
import { Chip, StatusDot } from '../../ui/captions.tsx'
import { useWholeList } from '../items/finished.ts'
import { requestDetails, requestTitle } from '../items/item-text.ts'
import { OnItsWayChip } from '../items/on-its-way.tsx'
import { Refusal } from '../items/refusal.tsx'
import { seatName } from '../items/seats.ts'
import { useUnanswered } from '../../app/sent-work.ts'
import { Shelf, ShelfRow, ShelfSection } from '../items/shelf.tsx'
import { canvasName, runWorkCanvasMutation } from '../items/work-calls.ts'
import { RequestDetail } from './request-detail.tsx'
import { chipOf, isPending, toneOf, WHAT_COMES } from './request-states.ts'

/**
 * One shared list: a new empty array on every render would make `useMemo` below search again each
 * time.
 */
const NO_REQUESTS: readonly Task[] = []

/** What agents ask, with what waits for an answer first. */
export function RequestInbox({ node, onClose }: WorkDetailProps) {
  const requests = node.devev?.requests?.items ?? NO_REQUESTS
  useWholeList(node.id, requests)
  const elsewhere = useSeenElsewhere(node)
  const [query, setQuery] = useState('')
  // Runs on the first render only, so requests that arrive later do not take the selection away
  // from the operator. Without a pending one no panel is open.
  const [selectedId, setSelectedId] = useState(() => requests.find(isPending)?.id)
  const [resolvingId, setResolvingId] = useState<string>()
  const [error, setError] = useState('')

  const shown = useMemo(() => searchRequests(requests, query), [requests, query])
  // Counts only what `useUnanswered` leaves of the pending requests; the status line counts the
  // rest as resolved. With 3 requests of which 1 is left, it reads "1 need you · 2 resolved".
  const pending = useUnanswered(requests.filter(isPending)).length
  // Looked up among all requests, not those shown, so a search does not close the panel. An id
  // that is no longer in the list closes it.
  const selected = requests.find(({ id }) => id === selectedId)

  // Answers true only for a result that is ok. A missing bridge call or no result gives false
  // without a message; a refusal gives false and puts its message in the notice.
  const resolve = async (request: Task, text: string, disposition: 'completed' | 'rejected') => {
    const call = getOrlendApi()?.workRequestResolve
    if (!call) return false
    setResolvingId(request.id)
    setError('')
    // Read once, so that the mutation and the call inside it name the same canvas.
    const canvas = canvasName()
    const result = await runWorkCanvasMutation(canvas, () =>
      call(canvas, node.id, request.id, text, disposition),
    )
    setResolvingId(undefined)
    if (result?.ok === false) setError(result.message)
    return result?.ok === true
  }

  const section = (label: string, items: readonly Task[]) => (
    <ShelfSection
      label={label}
      items={items}
      selected={selected}
      nothing={query.trim() ? 'No matching requests' : `No ${label.toLowerCase()}`}
    >
      {(request) => (
        <RequestRow
          key={request.id}
          request={request}
          isSelected={request.id === selectedId}
          onSelect={() => setSelectedId(request.id)}
        />
      )}
    </ShelfSection>
  )

  // The panel has the request's id as its key: selecting another request mounts a new panel, and
  // no local state of the old one carries over.
  return (
    <Shelf
      label="Input requests"
      eyebrow="requests"
      title="Input requests"
      status={elsewhere ?? `${pending} need you · ${requests.length - pending} resolved`}
      searchLabel="Search input requests"
      searchHint="Search requests"
      query={query}
      onSearch={setQuery}
      closeLabel="Close input requests"
      onClose={onClose}
      hint={requests.length === 0 && WHAT_COMES}
      notice={<Refusal text={error} onDismiss={() => setError('')} />}
      detail={
        selected && (
          <RequestDetail
            key={selected.id}
            request={selected}
            inboxId={node.id}
            isResolving={resolvingId === selected.id}
            onClose={() => setSelectedId(undefined)}
            onResolve={resolve}
          />
        )
      }
    >
      {section('Needs your input', shown.filter(isPending))}
      {section(
        'Resolved',
        shown.filter((request) => !isPending(request)),
      )}
    </Shelf>
  )
}

interface RequestRowProps {
  request: Task
  isSelected: boolean
  onSelect: () => void
}

/**
 * `selection` holds `isSelected` and `onSelect` and goes to the row unchanged. A request without
 * details shows its id instead, and the asker stands in front when there is a name for it.
 */
function RequestRow({ request, ...selection }: RequestRowProps) {
  const asker = usePageState((state) => seatName(state, request.claimedBy))
  const details = requestDetails(request) ?? `Request ${request.id}`
  return (
    <ShelfRow
      mark={<StatusDot tone={toneOf(request)} />}
      title={requestTitle(request)}
      detail={asker ? `${asker} · ${details}` : details}
      chip={
        <OnItsWayChip itemId={request.id}>
          <Chip tone={toneOf(request)}>{chipOf(request)}</Chip>
        </OnItsWayChip>
      }
      waits={isPending(request)}
      {...selection}
    />
  )
}

/**
 * A blank query gives back the same list, not a copy. Otherwise the trimmed text must occur in the
 * title and details joined by a space, so " TYPE of " finds "type of" in either one.
 */
function searchRequests(requests: readonly Task[], query: string): readonly Task[] {
  const wanted = query.trim().toLowerCase()
  if (!wanted) return requests
  return requests.filter((request) =>
    `${requestTitle(request)} ${requestDetails(request) ?? ''}`.toLowerCase().includes(wanted),
  )
}
