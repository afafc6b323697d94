import type { ActorRef, SinkRef, WorkItemKind, WorkItemRef } from './types.ts'

export const makeItemRef = (kind: WorkItemKind, itemId: string, sink: SinkRef): WorkItemRef => ({
  kind,
  itemId,
  sink,
})

export const sameSink = (a: SinkRef, b: SinkRef): boolean =>
  a.canvasName === b.canvasName && a.nodeId === b.nodeId

export const sameItem = (a: WorkItemRef, b: WorkItemRef): boolean =>
  a.kind === b.kind && a.itemId === b.itemId && sameSink(a.sink, b.sink)

export const sameActor = (a: ActorRef, b: ActorRef): boolean => a.seatId === b.seatId && sameSink(a, b)
