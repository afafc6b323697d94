import type { Cancellable, Emits } from './events.ts'
import type { ViewHost, Views } from './views/types.ts'

/**
 * Everything the main process can ask of the desktop. `createPlatform` gives the real one; a test gives an
 * object of the members it needs, with `new EventEmitter()` wherever `Emits` stands.
 */
export interface Platform {
  readonly app: Application
  readonly channels: Channels
  readonly session: Session
  readonly dialogs: Dialogs
  readonly views: Views
  readonly loginItems: LoginItems
  readonly power: Emits<{ resume: [] }>
  /** Returns at once; the browser starts in the background and `loadUrl` waits for it. */
  openWindow(options: WindowOptions): DesktopWindow
  /** Starts the browser ahead of the first window, which then comes half a second sooner. */
  warmUp(): void
  /** Every window that is not destroyed, the oldest first. */
  windows(): readonly DesktopWindow[]
  /** Hands the address to the system's own browser; rejects when nothing takes it. */
  openExternal(url: string): Promise<void>
}

export interface PlatformOptions {
  /** The name that users see, also that of the user-data directory. */
  readonly name: string
  readonly version: string
  readonly appPath: string
  readonly resourcesPath?: string
  readonly isPackaged: boolean
  /** It opens no window: whoever starts it wants its work to be done, and not to see that of another process. */
  readonly headless?: boolean
  /** What macOS knows the installed application by. */
  readonly label?: string
  /** By default the argument "--user-data-dir=…", then the system's place for application data. */
  readonly userDataPath?: string
  /** Makes every sign be seen in what a web page asks. */
  readonly writtenOut?: (text: string) => string
}

// ---------------------------------------------------------------------------------------------- application

export interface SecondStart extends Cancellable {
  /** The other process ends when this is done, or with its failure. */
  waitFor(done: Promise<unknown>): void
}

export interface ApplicationEvents {
  /** Another start was refused the instance lock; this is its whole argument list. */
  'second-instance': [event: SecondStart, commandLine: string[]]
  /** The system hands over an address of the application's own link scheme. */
  'open-url': [event: Cancellable, url: string]
  /** The Dock icon was clicked (macOS). */
  activate: []
  'window-all-closed': []
  'before-quit': [event: Cancellable]
  'will-quit': []
}

export interface Application extends Emits<ApplicationEvents> {
  /** The process arguments without the program and the main script. */
  readonly arguments: readonly string[]
  readonly isPackaged: boolean
  readonly version: string
  /** The version of this layer, whatever browser it drives: three numbers. */
  readonly runtimeVersion: string
  readonly appPath: string
  readonly resourcesPath: string | undefined
  readonly userDataPath: string
  readonly homePath: string

  /** Whether "--name" or "--name=value" is among the arguments or was appended. */
  hasSwitch(name: string): boolean
  /** Adds a switch to the browser's command line. Only before the first window. */
  appendSwitch(name: string, value?: string): void
  /** Makes `scheme://host/…` an address that pages can have. Once for each scheme, before `whenReady` settles. */
  registerPrivilegedScheme(scheme: string, privileges: SchemePrivileges): void
  /** For a script that listens to the application: settles after it has run, and no link or other start is told before. */
  whenReady(): Promise<void>

  /**
   * Whether this process is now the one instance for its user-data directory. The holder's death frees the
   * lock, however it died. A refused process hands its arguments to the holder before it ends.
   */
  requestSingleInstanceLock(): boolean
  /** Why nobody has a window from this refused process; nothing when the holder has shown its own. */
  failedHandOver(): Promise<string | undefined>
  /** For a refused process that can wait: settles soon after the holder has ended. */
  instanceEnded(): Promise<void>
  releaseSingleInstanceLock(): void

  /**
   * Begins on a later turn: `before-quit`, then `close` of each window, then `will-quit`, then exit with 0.
   * Any of the first two that is prevented ends this attempt.
   */
  quit(): void
  /** Ends the process at once: no `before-quit`, no `close`. */
  exit(status?: number): void
  /**
   * Notes that the application starts again once this process has ended: same arguments, and these variables more. Links
   * that it was started with are not opened again, but the one that is given is.
   */
  relaunch(environment?: Readonly<Record<string, string>>, link?: string): void
}

export interface SchemePrivileges {
  readonly standard: boolean
  readonly secure: boolean
  readonly supportFetchAPI: boolean
  readonly bypassCSP: boolean
  readonly allowServiceWorkers: boolean
  readonly corsEnabled: boolean
  readonly stream: boolean
  readonly codeCache: boolean
  readonly allowExtensions: boolean
}

// -------------------------------------------------------------------------------------------------- windows

export interface WindowOptions {
  readonly width: number
  readonly height: number
  readonly minWidth?: number
  readonly minHeight?: number
  readonly title: string
  /** Shown until the page has painted: "#rrggbb". */
  readonly backgroundColor?: string
  /** False keeps the window out of sight until `show`. */
  readonly show?: boolean
  /**
   * The bundled script that stands between the page and the main process. It runs before the page's own
   * code, in a world of its own, and finds `bridgeContext` there. Without it the page has no bridge at all.
   */
  readonly bridgeScript?: string
}

export interface WindowEvents {
  /** The user, the system or `close()` wants the window gone; prevent it to keep the window. */
  close: [event: Cancellable]
  closed: []
}

/** A page in it is always sandboxed, and its scripts never reach the main process except over the bridge. */
export interface DesktopWindow extends Emits<WindowEvents>, ViewHost {
  readonly contents: PageContents
  /** Rejects when this load fails, also when the browser cannot start; the message says what to do. */
  loadUrl(url: string): Promise<void>
  /** Emits `close`, then, unless prevented, `closed`. */
  close(): void
  /** No `close` event; `closed` is emitted and `isDestroyed()` is true on return. */
  destroy(): void
  isDestroyed(): boolean
  /** Settles once the window is on the screen; rejects when it cannot come there. */
  opened(): Promise<void>
  show(): void
  focus(): void
  restore(): void
  isMinimized(): boolean
}

// ---------------------------------------------------------------------------------------------------- pages

export interface ContentsEvents {
  /** The page itself wants to go elsewhere. Prevented: nothing further follows. */
  'will-navigate': [event: Cancellable, url: string]
  'did-start-loading': []
  'did-start-navigation': [url: string, inPlace: boolean, isMainFrame: boolean]
  /** Prevented: the load fails. */
  'will-redirect': [event: Cancellable, url: string, inPlace: boolean, isMainFrame: boolean]
  /** The main frame has its new document, none of whose calls has arrived yet. */
  'did-navigate': [url: string]
  'did-finish-load': []
  'did-fail-load': [error: string, url: string, isMainFrame: boolean]
  'did-stop-loading': []
  /**
   * Also a page that has given no sign of life for 40 seconds, with "hung" as the reason, and one whose window goes to
   * another screen, with "moved".
   */
  'render-process-gone': [details: { readonly reason: string; readonly exitCode: number }]
  unresponsive: []
  responsive: []
  'bridge-script-error': [path: string, error: Error]
  'console-message': [message: ConsoleMessage]
  destroyed: []
}

export interface ConsoleMessage {
  readonly level: 'debug' | 'info' | 'warning' | 'error'
  readonly message: string
  readonly line: number
  readonly source: string
}

export interface PageContents extends Emits<ContentsEvents> {
  /** A positive whole number, the same over reloads and never used again. */
  readonly id: number
  readonly window: DesktopWindow | undefined
  isDestroyed(): boolean
  /** The address of the committed document, "" before the first. */
  url(): string
  /** Also brings back a page whose process is gone. */
  reload(): void
  /** Answers "no" to all that the page asks its user at the moment. */
  declineQuestions(): void
  /** Throws when the contents are destroyed; goes nowhere while the page's process is gone. */
  send(channel: string, ...args: unknown[]): void
  /** Pages never open windows of their own; this is told what they asked for. */
  setWindowOpenHandler(handler: (request: LinkRequest) => void): void
}

export interface LinkRequest {
  readonly url: string
  /** The user has just pressed something in the page. */
  readonly isPressed: boolean
}

// ------------------------------------------------------------------------------------------------- channels

export interface ChannelEvent {
  /** The very object that the window holds as `contents`. */
  readonly sender: PageContents
}

export type ChannelHandler = (event: ChannelEvent, ...args: unknown[]) => unknown
export type ChannelListener = (event: ChannelEvent, ...args: unknown[]) => void

/**
 * Values are copied. They may hold whatever JSON does, undefined (as an argument and as a member), bigint, NaN,
 * infinite numbers, -0, Date, Map, Set and Uint8Array; a function or a symbol is refused.
 */
export interface Channels {
  /** One handler for a channel. What it throws fails the page's call, with its message and the channel's name. */
  handle(channel: string, handler: ChannelHandler): void
  removeHandler(channel: string): void
  on(channel: string, listener: ChannelListener): void
  removeListener(channel: string, listener: ChannelListener): void
}

// -------------------------------------------------------------------------------------------------- session

export interface Session {
  readonly protocol: ProtocolRegistry
  /** Asked at every new document of a window for every permission; an absent handler refuses them all. */
  setPermissionCheckHandler(handler: PermissionCheckHandler): void
  /** Asked together with the check handler when it is set: both must agree. */
  setPermissionRequestHandler(handler: PermissionRequestHandler): void
}

export interface ProtocolRegistry {
  handle(scheme: string, handler: SchemeHandler): void
  isHandled(scheme: string): boolean
}

export type SchemeHandler = (request: SchemeRequest) => SchemeResponse | Promise<SchemeResponse>

export interface SchemeRequest {
  readonly url: string
  readonly method: string
}

export interface SchemeResponse {
  readonly status: number
  readonly headers: Readonly<Record<string, string>>
  readonly body?: Uint8Array
}

interface PermissionDetails {
  readonly requestingUrl?: string
  readonly isMainFrame: boolean
}

export type PermissionCheckHandler = (
  contents: PageContents | null,
  permission: string,
  requestingOrigin: string,
  details: PermissionDetails,
) => boolean

export type PermissionRequestHandler = (
  contents: PageContents,
  permission: string,
  callback: (granted: boolean) => void,
  details: PermissionDetails & { readonly requestingUrl: string },
) => void

// -------------------------------------------------------------------------------------------------- dialogs

/** Each is attached to the window when one is given. All may reject. */
export interface Dialogs {
  /** When the signal aborts, the box closes as without a button. */
  messageBox(
    window: DesktopWindow | undefined,
    options: MessageBoxOptions,
    signal?: AbortSignal,
  ): Promise<{ readonly response: number; readonly input?: string }>
  pickFolder(window: DesktopWindow | undefined, options: DialogOptions): Promise<PathsChoice>
  pickFiles(window: DesktopWindow | undefined, options: PickFilesOptions): Promise<PathsChoice>
  pickSavePath(window: DesktopWindow | undefined, options: SavePathOptions): Promise<SavePathChoice>
}

export interface DialogOptions {
  readonly title: string
  /** A stranger chose the moment: what the operator types elsewhere meanwhile is no answer. */
  readonly isUnexpected?: boolean
}

export interface MessageBoxOptions extends DialogOptions {
  readonly type: 'info' | 'warning' | 'error'
  readonly message: string
  readonly detail?: string
  /** Asks for a line of text, which begins as this one. */
  readonly input?: string
  readonly buttons: readonly string[]
  /** The button that Enter presses. */
  readonly defaultId: number
  /** The answer when the box is closed without a button. */
  readonly cancelId: number
}

interface PickFilesOptions extends DialogOptions {
  /** One file, unless it says otherwise. */
  readonly several?: boolean
}

interface PathsChoice {
  readonly canceled: boolean
  readonly paths: readonly string[]
}

export interface SavePathOptions {
  readonly title: string
  readonly buttonLabel: string
  readonly defaultName: string
  readonly filters: readonly { readonly name: string; readonly extensions: readonly string[] }[]
  /** Asks for another name where a file exists. The dialog of macOS offers to replace it all the same. */
  readonly mustBeNew?: boolean
}

interface SavePathChoice {
  readonly canceled: boolean
  readonly path: string | undefined
}

// ---------------------------------------------------------------------------------------------- login items

/** macOS only; both throw elsewhere. */
export interface LoginItems {
  get(): LoginItemState
  set(options: { readonly openAtLogin: boolean; readonly openAsHidden: boolean }): void
}

interface LoginItemState {
  readonly openAtLogin?: boolean
  readonly openAsHidden?: boolean
  readonly wasOpenedAtLogin?: boolean
  readonly wasOpenedAsHidden?: boolean
}
