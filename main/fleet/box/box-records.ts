/*
 * Turns the answers of the Box tool into typed records. Before a decoder looks at an object, every
 * member that it does not name is dropped, so news from the provider about other things does no
 * harm, while the named members are still checked strictly. That dropping goes one level deep, so
 * an object within an object needs its own list of names. The decoders build on one another: an
 * envelope contains a machine, and a machine starts from the same id check that the events use.
 */
import {
  boundedText,
  choice,
  finite,
  flag,
  matching,
  nullable,
  oneOf,
  optional,
  record,
  text,
} from '../../../shared/work/strict-decoder.ts'
import type { Decoder } from '../../../shared/work/strict-decoder.ts'

/** A rented machine, as the tool of its provider tells of it. */
export interface BoxMachine {
  readonly id: string
  readonly name: string
  /**
   * When this changes, `updateMachine` takes the host away until the way is proven again.
   */
  readonly ip: string | null
  readonly state: string
  readonly createdAt: string | null
  readonly updatedAt: string | null
}

/**
 * The alphabet leaves out 0, 1, i, l and o. So `bx_aaaaaaaa` passes, while `bx_0aaaaaaa` and
 * `bx_aaaaaaa`, which is one character short, fail, and so does anything that a command line could
 * take for an option.
 */
export const boxId = matching(/^bx_[23456789abcdefghjkmnpqrstuvwxyz]{8}$/, 'a Box id')

/** The provider may add what it likes. */
const known =
  <T>(names: readonly string[], decoder: Decoder<T>): Decoder<T> =>
  (value) =>
    decoder(
      typeof value === 'object' && value !== null && !Array.isArray(value)
        ? Object.fromEntries(names.flatMap((name) => (name in value ? [[name, value[name as never]]] : [])))
        : value,
    )

/**
 * Which words may come is left open. One that `isReachable` does not list simply counts as not
 * reachable.
 */
const state = boundedText(1, 32)

export const machine = known(
  ['id', 'name', 'ip', 'state', 'createdAt', 'updatedAt'],
  record<BoxMachine>({
    id: boxId,
    name: text,
    ip: nullable(text),
    state,
    createdAt: nullable(text),
    updatedAt: nullable(text),
  }),
)

export const machineEnvelope = known(['box'], record<{ readonly box: BoxMachine }>({ box: machine }))

/**
 * The receipt of an action names its machine by id even where `box` is null.
 */
export const actionEnvelope = known(
  ['id', 'status', 'box'],
  record<{ readonly id: string; readonly status: string; readonly box: BoxMachine | null }>({
    id: boxId,
    status: text,
    box: nullable(machine),
  }),
)

/** What counts of the event that names a new machine, whatever else the provider says of it. */
export const createdBox = known(
  ['event', 'id'],
  record<{ readonly event: 'created'; readonly id: string }>({ event: oneOf('created'), id: boxId }),
)

export type CreationEvent =
  | { readonly event: 'created'; readonly id: string; readonly ttlSeconds: number | null }
  | { readonly event: 'state'; readonly id: string; readonly state: string }
  | { readonly event: 'ready'; readonly id: string; readonly state: string; readonly ip: string | null }
  | { readonly event: 'error'; readonly error: string; readonly code?: string; readonly status?: number }

type EventOf<Name> = Extract<CreationEvent, { event: Name }>

/**
 * The member `event` picks the decoder, and is listed again in each of them, since it would
 * otherwise be dropped before the record checks it.
 */
export const creationEvent = choice<CreationEvent, 'event'>('event', {
  created: known(
    ['event', 'id', 'ttlSeconds'],
    record<EventOf<'created'>>({ event: oneOf('created'), id: boxId, ttlSeconds: nullable(finite) }),
  ),
  state: known(
    ['event', 'id', 'state'],
    record<EventOf<'state'>>({ event: oneOf('state'), id: boxId, state }),
  ),
  ready: known(
    ['event', 'id', 'state', 'ip'],
    record<EventOf<'ready'>>({ event: oneOf('ready'), id: boxId, state, ip: nullable(text) }),
  ),
  error: known(
    ['event', 'error', 'code', 'status'],
    record<EventOf<'error'>>({
      event: oneOf('error'),
      error: text,
      code: optional(text),
      status: optional(finite),
    }),
  ),
})

interface Account {
  readonly identifier: string
  readonly loginState: string
  readonly status: string
}

export const statusRecord = known(
  ['account', 'api'],
  record<{ readonly account: Account; readonly api: { readonly healthy: boolean } }>({
    account: known(
      ['identifier', 'loginState', 'status'],
      record<Account>({ identifier: text, loginState: text, status: text }),
    ),
    api: known(['healthy'], record<{ readonly healthy: boolean }>({ healthy: flag })),
  }),
)
