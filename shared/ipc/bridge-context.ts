/**
 * What the bridge script finds as the global `bridgeContext`, before any code of the page has run and anew for
 * each document. The bridge's own entry file says `declare const bridgeContext: BridgeContext`.
 */
export interface BridgeContext {
  /** The operating system identifier: "darwin" or "linux". */
  readonly platform: string
  /** The document's address as the main process knows it, such as "orlend-app://renderer/index.html". */
  readonly documentUrl: string | undefined

  /**
   * Gives the page a global that it can neither change nor replace. Members are functions and plain values.
   * Arguments and results are copied. A function that is itself an argument or a result stays callable from the
   * other side; one inside an object or a list makes the call fail. Calls return at once, also with a promise.
   */
  exposeToPage(name: string, members: Readonly<Record<string, unknown>>): void

  /** Calls the channel's handler in the main process. Its failure rejects with its message and the channel's name. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>
  /** One way; nothing tells whether anybody listened. */
  send(channel: string, ...args: unknown[]): void
  /** Calls the listener with the arguments of each push; returns what removes exactly this listener. */
  on(channel: string, listener: (...args: unknown[]) => void): () => void
}
