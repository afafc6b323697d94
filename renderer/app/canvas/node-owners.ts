/**
 * What nodes own outside the document, and who lets go of it when they are deleted. Each surface adds its
 * part when the page starts; a surface that is not there owns nothing. The parts are loaded on first use.
 */
export interface NodeOwners {
  readonly dock: {
    /** Page references are canonical node references. False when the page did not stop. */
    readonly stopDockBrowser: (ref: string) => Promise<boolean>
    readonly closeDockBrowser: (ref: string) => void
    readonly closeWorkbenchSurface: (id: string) => void
    readonly chatSurfaceId: (nodeId: string) => string
  }
  readonly herdr: {
    /** Removes the node itself, or keeps it when its pane cannot be killed. False: not its business. */
    readonly handleHerdrNodeDelete: (nodeId: string) => Promise<boolean>
  }
  readonly chat: {
    readonly beginAgentNodeDelete: (agentKeys: readonly string[]) => Promise<AgentDeleteLease>
    readonly finishAgentNodeDelete: (leaseId: string, outcome: 'committed' | 'aborted') => unknown
  }
}

export type AgentDeleteLease =
  | {
      readonly ok: true
      readonly leaseId: string
      readonly closeResults: readonly { readonly agentKey: string; readonly ok: boolean }[]
    }
  | { readonly ok: false; readonly error?: string }

type Loaders = { readonly [Name in keyof NodeOwners]?: () => Promise<NodeOwners[Name]> }

let loaders: Loaders = {}

export function provideNodeOwners(more: Loaders): void {
  loaders = { ...loaders, ...more }
}

export async function loadNodeOwner<Name extends keyof NodeOwners>(
  name: Name,
): Promise<NodeOwners[Name] | undefined> {
  const load = loaders[name] as (() => Promise<NodeOwners[Name]>) | undefined
  return load?.()
}
