import type { Cancellable, Emits } from '../events.ts'

/** Web pages that are shown inside the application's windows and live in browser processes of their own. */
export interface Views {
  /**
   * Throws when this machine has no browser. Otherwise it returns at once: what is asked of the view before its page
   * exists is done in its order as soon as it does.
   */
  open(partition: Partition): EmbeddedView
  /**
   * The same object for the same name, as long as this process lives. "persist:NAME" is kept on disk; every other name
   * stands for storage in memory, which goes with its last view.
   */
  fromPartition(name: string): Partition
  /** A place for views that nobody needs to see. It takes no window, so it works without a display as well. */
  openHiddenHost(): ViewHost
  /** The folders that every `storagePath` lies in, without links; both exist. */
  roots(): { readonly userDataPath: string; readonly sessionDataPath: string }
  /** Ends the browsers that an application which was killed has left here. For the holder of the instance lock alone. */
  endFormer(): void
  /** Ends every browser in good order; all that their pages keep is on disk afterwards. */
  close(): Promise<void>
}

/** What holds views: every window, or a hidden host. */
export interface ViewHost {
  readonly contentView: ContentView
  isDestroyed(): boolean
  destroy(): void
}

export interface ContentView {
  /** The view shows at its bounds from now on. It is taken from whatever held it before, without a reload. */
  add(view: EmbeddedView): void
  remove(view: EmbeddedView): void
}

/** In CSS pixels of the window's content. */
export interface ViewBounds {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

// ----------------------------------------------------------------------------------------------------- view

/**
 * In the order of one navigation: `will-navigate`, `did-start-navigation`, `will-redirect` and
 * `did-redirect-navigation`, `did-navigate`, then `did-finish-load` or `did-fail-load`. All but the two that can be
 * prevented tell of the main frame alone.
 */
export interface ViewEvents {
  /** The page itself wants to go elsewhere, in any frame. Prevented: it stays as it is, and nothing further follows. */
  'will-navigate': [event: Cancellable, url: string, isMainFrame: boolean]
  /** A server sends any load elsewhere, also one of `loadUrl`. Prevented: the load ends as aborted. */
  'will-redirect': [event: Cancellable, url: string, isMainFrame: boolean]
  'did-start-navigation': [url: string, inPlace: boolean]
  'did-redirect-navigation': [url: string]
  'did-navigate': [url: string]
  'did-navigate-in-page': [url: string]
  'did-finish-load': []
  /**
   * Code -3 ("ERR_ABORTED") stands for a load that was stopped or refused, turned out to be a download, or had no
   * content: the page before it is still there. Nothing is told of a load that a newer one has replaced.
   */
  'did-fail-load': [code: number, description: string, url: string]
  /** Somebody has pressed what opens a new window. No page gets one. */
  'window-wanted': [url: string]
  /** The page wants to go where another program would have to take it: a mail, a meeting. It stays as it is. */
  'program-wanted': [url: string]
  'render-process-gone': []
  /** Once, also after `close`; never before the process of the page has let go of it. */
  destroyed: []
}

/**
 * A page has no permissions, devices, downloads or windows of its own, and cannot hold up its end. On a window the
 * operator can give it files, and hears what it says and asks; elsewhere it is told no. It lays itself out for 1280 by 800 pixels until it gets bounds, whether anybody sees it
 * or not.
 */
export interface EmbeddedView extends Emits<ViewEvents> {
  readonly partition: Partition
  /** Rejects when the load fails; a load that was aborted or replaced has "ERR_ABORTED" in its message. */
  loadUrl(url: string): Promise<void>
  /** The address of the page that is shown, "" before the first. A load that has failed does not change it. */
  url(): string
  title(): string
  stop(): void
  setBounds(bounds: ViewBounds): void
  /** Gives the page the keys, if it is on a window. */
  focus(): void
  /**
   * Runs a script that the page's own scripts cannot see, and gives its result, or that of its promise, as JSON would
   * carry it. The same number means the same globals until the page goes elsewhere. Rejects with the message of what
   * the script throws. When the script sends the page elsewhere, `did-start-navigation` comes before the result.
   */
  evaluate(world: number, source: string): Promise<unknown>
  /** A PNG picture of what the page shows now, on a window or not. */
  capture(): Promise<Uint8Array>
  /** Begins to end the page; `destroyed` follows. */
  close(): void
  isDestroyed(): boolean
}

// ------------------------------------------------------------------------------------------------ partition

export interface Partition {
  readonly name: string
  isPersistent(): boolean
  /** Absolute and without links; the folder exists. Undefined for a partition in memory. */
  storagePath(): string | undefined
  /** Without a policy no page of the partition reaches anything. */
  setNetworkPolicy(policy: NetworkPolicy): void
  /** Ends the browser of the partition and with it every view; all that it keeps is on disk afterwards. */
  flush(): Promise<void>
  /** Ends the browser as well, and leaves an empty folder. */
  clear(): Promise<void>
}

/**
 * Every connection of a partition is judged, whatever opens it: pages, frames, workers, sockets, connections made ahead
 * of time. The address that was judged is the one that is dialled.
 */
export interface NetworkPolicy {
  /**
   * Asked with "http://HOST:PORT/", whatever the protocol. "allow" lets this host and port through as they are, which is
   * also how a single local origin is granted; "resolve" leaves it to the addresses of the name, each of which must
   * be allowed.
   */
  networkDecision(url: string): 'allow' | 'deny' | 'resolve'
  /** Without brackets. */
  allowsAddress(address: string): boolean
}
