/*
 * Carries a rented machine from its creation to its removal: it calls the provider's tool, stores
 * what it learns in ownership rows and makes the machine a host once SSH works. Refresh, stop and
 * resume share one path that checks the role and the row, asks the tool, compares the id, stores
 * the answer and reads the row again. Creation, resuming and SSH preparation end in the same
 * provisioning steps. Provisioning takes the address from the stored row, so the machine's record
 * must be updated first.
 */
import { join } from 'node:path'
import { Effect } from 'effect'
import type { BoxResourceRow, RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import { decode } from '../../../shared/work/strict-decoder.ts'
import type { Run } from '../../base/subsystem.ts'
import { Ssh, describeSshError, parseHostSshRoute } from '../../ssh/index.ts'
import { SettingsService, StateEngine } from '../../state/index.ts'
import type { StateWriter } from '../../state/index.ts'
import { CAPABILITIES_IN_STORAGE_ORDER, HostsService } from '../../hosts/index.ts'
import { StationFleetTargetRepository } from '../../station/index.ts'
import { questionOfRentedRemoval } from '../farewell.ts'
import {
  BoxCliCommandError,
  BoxCliProtocolError,
  BoxFleetAuthorizationError,
  BoxFleetProvisioningError,
  BoxFleetValidationError,
  BoxOwnershipNotFoundError,
} from './box-failures.ts'
import type { ProvisioningStage } from './box-failures.ts'
import { boxId as boxIdDecoder } from './box-records.ts'
import type { BoxMachine } from './box-records.ts'
import {
  enrollVerifiedHost,
  enrollCreated,
  forgetBox,
  isReachable,
  markSshPrepared,
  markUnknown,
  selectBox,
  selectBoxes,
  updateMachine,
} from './box-rows.ts'
import type { BoxCli, BoxSecrets } from './box-cli.ts'

interface Options {
  readonly run: Run<HostsService | SettingsService | Ssh | StateEngine | StationFleetTargetRepository>
  readonly tool: BoxCli
  readonly home: string
  /** What is open on a machine of the fleet, for the operator. */
  readonly workAt: (hostId: string) => Promise<string>
}

/** Machines that this installation has rented. Whatever breaks, each of them is known from its first moment. */
export class BoxFleetService {
  readonly #options: Options
  /** The key that the provider's tool sets up. */
  readonly #identityFile: string

  constructor(options: Options) {
    this.#options = options
    this.#identityFile = join(options.home, '.ssh', 'ascii_box_ed25519')
  }

  availability() {
    return this.#options.tool.availability()
  }

  /**
   * Reads the stored rows without asking the tool, so a state changed at the provider shows only
   * after a refresh.
   */
  async list(): Promise<readonly BoxResourceRow[]> {
    const state = await this.#options.run(StateEngine)
    return this.#options.run(state.read('box.ownership.list', selectBoxes))
  }

  /** It runs until the operator stops it: agents may be at work there for days. */
  async create({ includeAccountSecrets }: BoxSecrets = {}): Promise<BoxResourceRow> {
    await this.#mustBeCenter()
    // Handed to the tool's wrapper, which calls it as soon as an id is named. The row is thus
    // begun while the creation is still running.
    const record = (id: string) => this.#write('enroll', (db) => enrollCreated(db, id, now()))
    const options = { autoStop: false, includeAccountSecrets }
    const machine = await this.#options.tool.create(record, options).catch((error: unknown) => {
      // An error without an id means that no machine was named, and it passes unchanged. With an
      // id, the failure becomes a provisioning error that names the machine.
      if (!(error instanceof BoxCliCommandError) || error.boxId === undefined) throw error
      throw provisioningError(error.boxId, 'record-ownership', error)
    })
    await this.#update(machine)
    return this.#provision(machine.id)
  }

  refresh(id: string): Promise<BoxResourceRow> {
    return this.#ask(id, (tool) => tool.info(id))
  }

  stop(id: string): Promise<BoxResourceRow> {
    return this.#ask(id, (tool) => tool.stop(id))
  }

  async resume(id: string): Promise<BoxResourceRow> {
    const box = await this.#ask(id, (tool) => tool.resume(id))
    // A resumed machine may not be reachable yet. Its row is then returned as it stands, and SSH
    // can be prepared by a later call.
    return isReachable(box) ? this.#provision(id) : box
  }

  async prepareSsh(id: string): Promise<BoxResourceRow> {
    await this.#mustBeCenter()
    // Refuses an id that has no row here before the tool is run on it.
    await this.#owned(id)
    return this.#provision(id)
  }

  /** Answers the question to the operator, unless he has answered it. */
  async remove(id: string, isSure: boolean): Promise<string | undefined> {
    // Undefined means that the refresh succeeded. If it failed and the row stands at `unknown`,
    // the error's detail is kept as the reason, and removal may go on without a stopped machine.
    const unknown = await this.refresh(id).then(
      () => undefined,
      async (error: BoxCliCommandError) => {
        if ((await this.#owned(id)).state === 'unknown') return error.detail
        throw error
      },
    )
    // Read after the refresh, which may have changed the state: the check below must not rest on
    // an older row.
    const { name, state, hostId, fleetId } = await this.#owned(id)
    if (state !== 'stopped' && unknown === undefined) {
      throw new BoxFleetValidationError({ detail: `It is ${state}. Stop it first.` })
    }
    const { run, workAt } = this.#options
    // Up to here nothing has been removed. Without the operator's consent the call ends with the
    // question.
    if (!isSure) return questionOfRentedRemoval(name, fleetId ? await workAt(fleetId) : '', unknown)
    if (fleetId) await run(Effect.flatMap(StationFleetTargetRepository, (fleet) => fleet.remove(fleetId)))
    if (hostId) await run(HostsService.use((hosts) => hosts.remove(hostId)))
    if (unknown !== undefined) await this.#write('forget', (db) => forgetBox(db, id))
    return undefined
  }

  async #ask(id: string, ask: (tool: BoxCli) => Promise<BoxMachine>): Promise<BoxResourceRow> {
    await this.#mustBeCenter()
    await this.#owned(id)
    const { tool } = this.#options
    const machine = await ask(tool).catch(async (error: unknown) => {
      // The tool has answered, and nothing else is wrong with it.
      const isAnswer = error instanceof BoxCliCommandError && error.exitCode !== undefined
      // One failed command is not enough to call a machine unknown. The tool must have exited with
      // a status, the account must be signed in and healthy, and a separate info call must fail
      // with a status too. A lost login would otherwise look like a lost machine.
      const { authenticated, healthy } = isAnswer ? await tool.availability() : {}
      if (authenticated && healthy && !(await this.#isKnown(id))) {
        await this.#write('mark-unknown', (db) => markUnknown(db, id))
      }
      // Thrown even after the row was marked. Removal relies on this: it catches the error and
      // looks at the state.
      throw error
    })
    // Compared before the write, so an answer about another machine does not reach the rows.
    if (machine.id !== id) {
      const detail = 'Box command receipt did not match the admitted resource'
      throw new BoxCliProtocolError({ operation: 'update-machine', detail })
    }
    await this.#update(machine)
    return this.#owned(id)
  }

  async #update(machine: BoxMachine): Promise<void> {
    await this.#write('update-machine', (db) => updateMachine(db, machine))
    await this.#refreshRouting()
  }

  /** Makes a host of it, one proven step after another. */
  async #provision(id: string): Promise<BoxResourceRow> {
    // Names the stage in which a failure happened. The error also ends the provisioning, so later
    // steps do not run.
    const step = async <T>(stage: ProvisioningStage, work: () => Promise<T>): Promise<T> => {
      try {
        return await work()
      } catch (error) {
        throw provisioningError(id, stage, error)
      }
    }
    const { run, tool } = this.#options
    await step('prepare-ssh', () => tool.prepareSsh(id))
    await step('record-ssh-preparation', () =>
      this.#write('mark-ssh-prepared', (db) => markSshPrepared(db, id, now())),
    )
    // The same row serves the check and the enrolment below, so the host that is stored is built
    // from the address that was tried.
    const box = await this.#owned(id)
    const host = await step('verify-openssh', async () => {
      if (!isReachable(box)) throw new Error('Box is not running with an SSH address')
      const made = this.#hostFor(box)
      const [ssh, route] = [await run(Ssh), parseHostSshRoute(made)]
      ssh.knockAgain(route.endpoint)
      // Must succeed before the enrolment: if it rejects, no host is written.
      await ssh.warm(route)
      return made
    })
    await step('enroll-host', () =>
      this.#write('enroll-verified-host', (db) => enrollVerifiedHost(db, box, host, now())),
    )
    await step('refresh-routing', () => this.#refreshRouting())
    return this.#owned(id)
  }

  /** The provider's tool ends well only for a machine that exists. */
  #isKnown(id: string): Promise<boolean> {
    // Only a failure with an exit status says that the machine is not known. A timeout or an
    // unreadable answer leaves it in doubt and counts as known.
    return this.#options.tool.info(id).then(
      () => true,
      (error: unknown) => !(error instanceof BoxCliCommandError) || error.exitCode === undefined,
    )
  }

  /** Its cards and agents keep their machine when it comes back. */
  #hostFor({ boxId, name, ip, fleetId }: BoxResourceRow): RemoteHost {
    // For `bx_7f3a` the first id is `box-7f3a`. If the row already has the fleet id `studio`, the
    // host keeps `studio` and carries `box-7f3a` as its `hermesId`; with no fleet id, or the same
    // one, that field is left out. A blank name gives the label `Box 7f3a`.
    const short = boxId.slice('bx_'.length)
    const firstId = `box-${short}`
    return {
      id: fleetId ?? firstId,
      ...(fleetId && fleetId !== firstId && { hermesId: firstId }),
      label: name.trim().slice(0, 64) || `Box ${short}`,
      kind: 'remote',
      sshEndpoint: `user@${ip}`,
      sshIdentityFile: this.#identityFile,
      sshHostKeyPolicy: 'accept-new',
      capabilities: CAPABILITIES_IN_STORAGE_ORDER,
      appearance: { glyph: 'compute-tower' },
    }
  }

  async #refreshRouting(): Promise<void> {
    const { run } = this.#options
    // Listing the hosts is the whole refresh; the answer is not used.
    await run((await run(HostsService)).list)
  }

  /**
   * Takes any value and checks its form before the query. With no row for it the call fails, so
   * callers can count on a recorded machine.
   */
  async #owned(id: unknown): Promise<BoxResourceRow> {
    const decoded = decode(boxIdDecoder, id)
    if (!decoded.ok) throw new BoxFleetValidationError({ detail: 'A valid Box id is required' })
    const state = await this.#options.run(StateEngine)
    const box = await this.#options.run(
      state.read('box.ownership.require', (db) => selectBox(db, decoded.value)),
    )
    if (box) return box
    const detail = `Box ${JSON.stringify(id)} is not recorded as Orlend-created; lifecycle access refused`
    throw new BoxOwnershipNotFoundError({ boxId: decoded.value, detail })
  }

  async #write(operation: string, body: (db: StateWriter) => void): Promise<void> {
    const { run } = this.#options
    const state = await run(StateEngine)
    // The flush follows the transaction, and callers wait for both before they go on to the next
    // step.
    await run(Effect.andThen(state.transaction(`box.ownership.${operation}`, body), state.flush))
  }

  async #mustBeCenter(): Promise<void> {
    // The role is read at each call, so a change in the settings holds from the next operation on.
    const { station } = await this.#options.run(SettingsService.use(({ get }) => get))
    if (station.role === 'command-center') return
    throw new BoxFleetAuthorizationError({ detail: 'Only Ruvoded Center may operate a Fleet Box' })
  }
}

/**
 * An error that brings its own detail keeps it; anything else, null included, is put into words as
 * an SSH failure.
 */
const provisioningError = (boxId: string, stage: ProvisioningStage, error: unknown) => {
  const { detail } = (error ?? {}) as { readonly detail?: string }
  return new BoxFleetProvisioningError({
    boxId,
    stage,
    detail: detail || describeSshError(error, '“Prepare SSH”'),
  })
}

/**
 * ISO text in UTC, so stored times sort correctly as plain strings.
 */
const now = () => new Date().toISOString()
