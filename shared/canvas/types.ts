import type { Artifact, Message, Task, WorkList } from '../work/types.ts'

export type { StationRole } from '../settings/types.ts'
export type { ActorRef } from '../work/types.ts'

/** A JSON Canvas 1.0 document. Without its `devev` sections it is still a valid one. */
export interface CanvasDoc {
  readonly nodes: readonly CanvasNode[]
  readonly edges: readonly CanvasEdge[]
}

export type CanvasNode = TextNode | FileNode | LinkNode | GroupNode

interface NodeBase {
  readonly id: string
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  /** A preset `1` (red) to `6` (purple), or a hex colour. */
  readonly color?: string
  readonly devev?: DevevNodeExtension
}

export interface TextNode extends NodeBase {
  readonly type: 'text'
  readonly text: string
}

export interface FileNode extends NodeBase {
  readonly type: 'file'
  readonly file: string
  readonly subpath?: string
}

export interface LinkNode extends NodeBase {
  readonly type: 'link'
  readonly url: string
}

/** A region. */
export interface GroupNode extends NodeBase {
  readonly type: 'group'
  readonly label?: string
  readonly background?: string
  readonly backgroundStyle?: 'cover' | 'ratio' | 'repeat'
}

export type NodeSide = 'top' | 'right' | 'bottom' | 'left'
type EdgeEnd = 'none' | 'arrow'

export interface CanvasEdge {
  readonly id: string
  readonly fromNode: string
  readonly fromSide?: NodeSide
  readonly fromEnd?: EdgeEnd
  readonly toNode: string
  readonly toSide?: NodeSide
  readonly toEnd?: EdgeEnd
  readonly color?: string
  readonly label?: string
  readonly devev?: DevevEdgeExtension
}

/** What a node stands for and how it behaves. */
export interface DevevNodeExtension {
  readonly entity?: DevevEntity
  readonly flags?: readonly DevevFlag[]
  readonly view?: DevevView
  readonly region?: DevevRegion
  readonly watch?: DevevWatch
  readonly timer?: DevevTimer
  // The four work lists are filled in from the work records when a document is read, and never stored.
  readonly tasks?: WorkList<Task>
  readonly requests?: WorkList<Task>
  readonly artifacts?: WorkList<Artifact>
  readonly messages?: WorkList<Message>
  readonly herdr?: DevevHerdr
  readonly terminal?: DevevTerminal
  readonly browser?: DevevBrowser
  /** The station host that executes or serves this node. */
  readonly host?: string
  /** The operator's claim-routing role, 1 to 64 characters. */
  readonly workRole?: string
}

export interface DevevEntity {
  readonly kind: string
  /** For an agent the agent key: a host id, a colon and an agent profile. */
  readonly name?: string
}

export type DevevFlag = 'blocker' | 'parked' | 'attention'

export interface DevevView {
  readonly orbit?: string
  readonly glyphQuery?: string
  readonly states?: readonly string[]
}

export interface DevevRegion {
  /** Dragging the region moves its members with it. */
  readonly hold?: boolean
  readonly instruction?: string
  readonly defaults?: DevevRegionDefaults
}

/** What nodes made inside a region start with. */
export interface DevevRegionDefaults {
  readonly herdr?: {
    readonly host: string
    /** null names the default unnamed session, which is not the same as absent. */
    readonly session?: string | null
    readonly workspaceId?: string
    readonly tabId?: string
  }
  readonly page?: { readonly url?: string; readonly profile?: string; readonly host?: string }
  /** Working directories by host id. */
  readonly paths?: { readonly [host: string]: string }
}

export interface DevevWatch {
  readonly kind: 'glyphs_done' | 'glyphs_entered_state' | 'stat_threshold'
  readonly project?: string
  readonly orbit?: string
  readonly glyphIds?: readonly string[]
  readonly state?: string
  readonly source?: 'hermes'
  readonly key?: string
  readonly stat?: string
  readonly op?: 'gt' | 'lt' | 'eq'
  readonly value?: number
  readonly flagOnUnsatisfied?: boolean
}

export interface DevevTimer {
  readonly everyMinutes: number
}

/** The display binding of a herdr pane. */
export interface DevevHerdr {
  readonly host: string
  readonly session?: string | null
  readonly workspaceId?: string
  readonly tabId?: string
  /** Absent while the node is only partly authored. */
  readonly paneId?: string
  readonly terminalId?: string
  readonly label?: string
  readonly onDelete?: 'detach' | 'kill-pane'
}

export type HarnessId = 'claude' | 'codex' | 'grok' | 'hermes'

/** A plain local terminal, or an agent's managed seat. */
export interface DevevTerminal {
  /** The authored identity of the binding, not a runtime session id. */
  readonly bindingId: string
  readonly label?: string
  readonly onDelete?: 'detach' | 'kill-session'
  readonly launch?: DevevTerminalLaunch
  /** Absent on a plain terminal. */
  readonly harness?: HarnessId
  /** The harness session to wake up again. */
  readonly sessionId?: string
}

export interface DevevTerminalLaunch {
  readonly kind: 'shell' | 'command' | 'harness'
  readonly argv?: readonly string[]
  readonly cwd?: string
  readonly env?: { readonly [name: string]: string }
}

export interface DevevBrowser {
  readonly profile: string
  readonly onDelete?: 'detach' | 'kill-session'
}

export interface DevevEdgeExtension {
  /** Absent: the edge only relates its ends and never blocks. */
  readonly criteria?: EdgeCriteria
  /** The last live phase, mirrored for readers that know only JSON Canvas. */
  readonly kind?: EdgePhase
  /** What the edge lets through. Absent or empty: all that its roles allow. */
  readonly ports?: readonly Port[]
}

export type EdgePhase = 'blocks' | 'relates'

export type EdgeCriteria =
  | { readonly mode: 'tasks'; readonly itemIds?: readonly string[] }
  | { readonly mode: 'proof'; readonly step: string; readonly inputsHash?: string }
  | { readonly mode: 'approval'; readonly step: string }

export type Port =
  | 'tasks.list'
  | 'tasks.claim'
  | 'tasks.update'
  | 'msg.list'
  | 'msg.send'
  | 'request.create'
  | 'artifact.publish'
  | 'browser.automate'

export type FactoryRole = 'actor' | 'sink' | 'scheduler' | 'geography'

/** A node of a named canvas. */
export interface NodeRef {
  readonly canvasName: string
  readonly nodeId: string
}
