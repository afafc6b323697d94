import type { Port } from './types.ts'

/** What an actor can be allowed to do to a node, in the order in which ports are always listed. */
export const ALL_PORTS: readonly Port[] = [
  'tasks.list',
  'tasks.claim',
  'tasks.update',
  'msg.list',
  'msg.send',
  'request.create',
  'artifact.publish',
  'browser.automate',
]

export type PortSet = ReadonlySet<Port>

export const portSet = (...ports: readonly Port[]): PortSet => new Set(ports)

export type PortMode = 'full' | 'empty' | 'subset'

/** The ports that an actor holds on one target. It can only ever be narrowed. */
export class PortGrant {
  static readonly empty = new PortGrant('empty', portSet())
  static readonly full = new PortGrant('full', portSet())

  readonly mode: PortMode
  /** Means something only in mode "subset". */
  readonly ports: PortSet

  private constructor(mode: PortMode, ports: PortSet) {
    this.mode = mode
    this.ports = ports
  }

  static subset(ports: PortSet): PortGrant {
    return ports.size === 0 ? PortGrant.empty : new PortGrant('subset', new Set(ports))
  }

  static of(...ports: readonly Port[]): PortGrant {
    return PortGrant.subset(portSet(...ports))
  }

  get isEmpty(): boolean {
    return this.mode === 'empty'
  }

  get isFull(): boolean {
    return this.mode === 'full'
  }

  attenuate(mask: PortSet): PortGrant {
    if (this.isEmpty) return PortGrant.empty
    return PortGrant.subset(this.isFull ? mask : this.ports.intersection(mask))
  }

  /** Even a full grant reaches only what the target offers. */
  allows(port: Port, offers: PortSet): boolean {
    return offers.has(port) && (this.isFull || this.ports.has(port))
  }
}
