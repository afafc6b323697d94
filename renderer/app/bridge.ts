import type { FramletApi, OrlendRendererApi } from '../../shared/ipc/page-api.ts'

/** A call can be missing: callers test for the one they need and take their own "unavailable" path. */
export type PageBridge = Partial<OrlendRendererApi>

let replacement: { readonly bridge: PageBridge | undefined } | undefined

/** The page's only way to the main process; nothing outside the application's own window. */
export function getOrlendApi(): PageBridge | undefined {
  if (replacement) return replacement.bridge
  return (globalThis as { readonly orlend?: PageBridge }).orlend
}

/** The older part of the bridge, which reads folders of this machine. */
export const getFolderApi = (): Partial<FramletApi> | undefined =>
  (globalThis as { readonly framlet?: Partial<FramletApi> }).framlet

/** For tests: `undefined` stands for a page without a bridge. */
export function replaceOrlendApi(bridge: PageBridge | undefined): void {
  replacement = { bridge }
}
