import { Context, Effect, Layer } from 'effect'
import { DEFAULT_STATION_HOST_ID } from '../../shared/canvas/station-hosts.ts'
import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { decode } from '../../shared/work/strict-decoder.ts'
import { StateEngine } from '../state/index.ts'
import type { StateEngineError, StateWriter } from '../state/index.ts'
import { isLocalHost, makeLocalHost, remoteHost, RemoteHostsError } from './host-record.ts'
import {
  ensureHostRegistryState,
  isRegistryBegun,
  removeHostState,
  renameHostState,
  selectHosts,
  upsertHostState,
} from './host-rows.ts'
import { machineName, setHostsSnapshot, projectHostsWithCodeDefaultLocal } from './routing-snapshot.ts'

type Hosts = Effect.Effect<readonly RemoteHost[], RemoteHostsError>

/** The machines that this installation knows. Whatever it reads or writes, the routing snapshot knows as well. */
export class HostsService extends Context.Service<
  HostsService,
  {
    readonly list: Hosts
    readonly get: (id: string) => Effect.Effect<RemoteHost | undefined, RemoteHostsError>
    /** Adds a host, or takes the place of the one with its id. Takes whatever the page sends. */
    readonly upsert: (host: unknown) => Hosts
    readonly remove: (id: string) => Hosts
    /** To a free id, under which the same machine is known from then on. */
    readonly rename: (id: string, newId: string) => Hosts
  }
>()('@orlend/HostsService') {}

export const HostsServiceLive = Layer.effect(HostsService)(
  Effect.gen(function* () {
    const state = yield* StateEngine

    const known = (stored: readonly RemoteHost[]) =>
      Effect.sync(() => {
        const hosts = projectHostsWithCodeDefaultLocal(stored, machineName())
        setHostsSnapshot(hosts)
        return hosts
      })
    const change = (
      name: 'list' | 'upsert' | 'remove' | 'rename',
      body: (db: StateWriter) => readonly RemoteHost[],
    ): Hosts =>
      state
        .transaction(`hosts.${name}`, (db) => {
          ensureHostRegistryState(db, new Date().toISOString())
          return body(db)
        })
        // What was committed must be known to whoever looks for a route.
        .pipe(Effect.mapError(failureOf(name)), Effect.flatMap(known), Effect.uninterruptible)
    /** Another program may have locked the database, and whoever only reads need not wait for it. */
    const list = state
      .read('hosts.list', (db) => (isRegistryBegun(db) ? selectHosts(db) : undefined))
      .pipe(
        Effect.mapError(failureOf('list')),
        Effect.flatMap((hosts) => (hosts ? known(hosts) : change('list', selectHosts))),
      )

    yield* list.pipe(Effect.catch(() => Effect.sync(() => setHostsSnapshot([makeLocalHost()]))))
    return {
      list,
      get: (id) => Effect.map(list, (hosts) => hosts.find((host) => host.id === id)),
      upsert: (given) => {
        const decoded = decode(remoteHost, given)
        if (!decoded.ok) return refused('validation', `invalid host: ${decoded.message}`)
        const host = decoded.value
        if (isLocalHost(host) && (host.kind !== 'local' || host.id !== DEFAULT_STATION_HOST_ID)) {
          return refused('validation', 'host id "local" and kind local are an immutable pair')
        }
        if (isLocalHost(host) && host.sshEndpoint !== undefined) {
          return refused('validation', 'the local host cannot carry an enrollment sshEndpoint')
        }
        return change('upsert', (db) => upsertHostState(db, host))
      },
      remove: (id) =>
        id === DEFAULT_STATION_HOST_ID
          ? refused('conflict', 'cannot remove the local station host')
          : change('remove', (db) => removeHostState(db, id)),
      rename: (id, newId) => change('rename', (db) => renameHostState(db, id, newId)),
    }
  }),
)

const refused = (code: RemoteHostsError['code'], message: string) =>
  Effect.fail(new RemoteHostsError({ code, message }))

const failureOf =
  (name: 'list' | 'upsert' | 'remove' | 'rename') =>
  ({ cause, message }: StateEngineError): RemoteHostsError =>
    // A stored list that breaks the rules is a fault of the database, not of the caller.
    cause instanceof RemoteHostsError && name !== 'list'
      ? cause
      : new RemoteHostsError({ code: 'io', message: `hosts database ${name} failed: ${message}` })
