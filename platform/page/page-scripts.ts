import { createCodec, type Codec } from './codec.ts'
import { createTransport } from './transport.ts'

// The functions below run in the page, from their source text: nothing from outside a function is known to it.
declare const document: EventTarget & { readonly baseURI: string }
declare const window: EventTarget & {
  readonly top: unknown
  readonly outerWidth: number
  readonly outerHeight: number
  readonly navigation: EventTarget
}
declare const location: { readonly href: string }
declare const WebSocket: new (address: string) => {
  onopen: () => void
  onclose: () => unknown
  onmessage: (event: { readonly data: string }) => void
  send(text: string): void
  close(): void
}

export const BRIDGE_WORLD = 'bridge'
export const BINDING = 'toMainProcess'
export const RECEIVER = 'fromMainProcess'

/** On the page's own host; the answer is its user's. */
export const QUESTION_PATH = '/.question'

/** So long after it a press may lead to a new window. */
const PRESS_MS = 5_000

export interface PageScripts {
  /** For the page's own world, before anything else. */
  readonly page: string
  /** For the bridge's world, after it. */
  readonly bridge: string
}

/** The two worlds of one document share nothing but its events; the names of these are secret. */
export function pageScripts(platform: string, schemes: readonly string[]): PageScripts {
  const toPage = crypto.randomUUID()
  const toBridge = crypto.randomUUID()
  const page = [toPage, toBridge].map((name) => JSON.stringify(name)).join()
  const bridge = [toBridge, toPage].map((name) => JSON.stringify(name)).join()
  const facts = JSON.stringify({ platform, schemes, binding: BINDING, receiver: RECEIVER, pressMs: PRESS_MS })
  return {
    page: `if (window === window.top) (${servePage})((${linkWorlds})(${page}), ${JSON.stringify(QUESTION_PATH)})`,
    bridge: `if (window === window.top) (${serveBridge})((${linkWorlds})(${bridge}), (${createCodec})(), ${createTransport}, ${facts})`,
  }
}

type Lent = ['value' | 'json' | 'function' | 'promise' | 'thrown', unknown]
type Answer = Lent | undefined

/**
 * Calls between the two worlds of a document. Data is copied; a function that stands as an argument or as a
 * result stays where it is and is called from afar.
 */
function linkWorlds(here: string, there: string) {
  const dispatch = document.dispatchEvent.bind(document)
  const functions = new Map<number, (...args: unknown[]) => unknown>()
  const promises = new Map<number, { resolve: (value: unknown) => void; reject: (error: unknown) => void }>()
  /** To copy a large value takes many times as long as to read its text again. */
  const texts = new WeakMap<object, string>()
  const unused = new FinalizationRegistry<number>((id) => tell('drop', id))
  const requests: Record<string, (subject: never, details: never) => unknown> = {
    call: (id: number, args: Lent[]) => functions.get(id)!(...args.map(borrow)),
    drop: (id: number) => void functions.delete(id),
    resolve: (id: number, value: Lent) => settle(id).resolve(borrow(value)),
    reject: (id: number, value: Lent) => settle(id).reject(borrow(value)),
  }
  let last = 0
  let answer: Answer

  document.addEventListener(here, (event) => {
    const detail = (event as CustomEvent<[string, never, never] | null>).detail
    // What cannot be copied arrives as null. The sender notices that it gets no answer.
    if (!detail) return
    if (detail[0] === 'answer') {
      answer = detail[1]
      return
    }
    let reply: Lent
    try {
      reply = lend(requests[detail[0]]!(detail[1], detail[2]))
    } catch (error) {
      reply = ['thrown', error]
    }
    dispatch(new CustomEvent(there, { detail: ['answer', reply] }))
  })

  function tell(request: string, subject: unknown, details?: unknown): unknown {
    answer = undefined
    dispatch(new CustomEvent(there, { detail: [request, subject, details] }))
    if (!answer)
      throw new TypeError('Only data can cross here, and functions that are arguments of their own')
    if (answer[0] === 'thrown') throw answer[1]
    return borrow(answer)
  }

  function settle(id: number) {
    const promise = promises.get(id)!
    promises.delete(id)
    return promise
  }

  function lend(value: unknown): Lent {
    if (typeof value === 'function') {
      functions.set(++last, value as () => unknown)
      return ['function', last]
    }
    if (typeof (value as { then?: unknown } | undefined | null)?.then !== 'function') {
      const text = texts.get(value as object)
      return text === undefined ? ['value', value] : ['json', text]
    }
    const id = ++last
    const tellOutcome = (outcome: string, result: unknown) => {
      try {
        tell(outcome, id, lend(result))
      } catch (error) {
        tell('reject', id, ['value', error])
      }
    }
    ;(value as Promise<unknown>).then(
      (result) => tellOutcome('resolve', result),
      (error) => tellOutcome('reject', error),
    )
    return ['promise', id]
  }

  function borrow([kind, value]: Lent): unknown {
    if (kind === 'promise') {
      return new Promise((resolve, reject) => promises.set(value as number, { resolve, reject }))
    }
    if (kind === 'json') return JSON.parse(value as string)
    if (kind !== 'function') return value
    const call = (...args: unknown[]) => tell('call', value, args.map(lend))
    unused.register(call, value as number)
    return Object.freeze(call)
  }

  return { tell, lend, borrow, requests, texts }
}

type Link = ReturnType<typeof linkWorlds>

function servePage({ tell, borrow, requests }: Link, questionPath: string) {
  requests.expose = (name: string, members: [string, Lent][]) => {
    const value = Object.freeze(Object.fromEntries(members.map(([key, member]) => [key, borrow(member)])))
    Object.defineProperty(globalThis, name, { value, enumerable: true })
  }
  Object.defineProperty(globalThis, 'open', {
    writable: true,
    configurable: true,
    value: (url?: string) => {
      tell('open', url === undefined || url === '' ? 'about:blank' : new URL(url, document.baseURI).href)
      return null
    },
  })

  let questions = 0
  // The browser's own question holds the page up, and shows its inner address.
  const original = (globalThis as unknown as { confirm(text: string): boolean }).confirm
  Object.defineProperty(globalThis, 'askUser', {
    value: async (text: string) => {
      questions++
      try {
        const answer = await fetch(questionPath, { method: 'POST', body: text })
        if (answer.ok) return (await answer.text()) === 'true'
      } catch {
        // A page from elsewhere has nobody to ask at that address.
      } finally {
        questions--
      }
      return original(text)
    },
  })
  // What is still clicked and typed here is not meant: the user looks at the question, or for it.
  const ignore = (event: Event) => {
    if (questions === 0) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  for (const type of [
    'keydown',
    'pointerdown',
    'mousedown',
    'click',
    'dblclick',
    'auxclick',
    'contextmenu',
    'paste',
    'drop',
  ]) {
    window.addEventListener(type, ignore, true)
  }
}

function serveBridge(
  { tell, lend, requests, texts }: Link,
  { encode, createDecoder }: Codec,
  openTransport: typeof createTransport,
  facts: { platform: string; schemes: string[]; binding: string; receiver: string; pressMs: number },
) {
  const world = globalThis as unknown as Record<string, (text: string) => void>
  const calls = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>()
  const listeners = new Map<string, Set<{ readonly listener: (...args: unknown[]) => void }>>()
  let lastCall = 0

  function post(...message: unknown[]) {
    for (const part of encode(message)) transport.send(part)
  }

  const receive = createDecoder((message, json) => {
    const [kind, subject, details] = message as [string, never, never]
    if (kind === 'connect') return connect(subject)
    if (kind === 'push') {
      for (const { listener } of new Set(listeners.get(subject))) {
        try {
          listener(...(details as unknown[]))
        } catch (error) {
          reportError(error)
        }
      }
      return
    }
    const call = calls.get(subject)
    calls.delete(subject)
    // The text of the message is `["result",subject,details]`.
    const isObject = typeof details === 'object' && details !== null
    if (isObject && json) texts.set(details, json.slice(json.indexOf(',', '["result",'.length) + 1, -1))
    if (kind === 'result') call?.resolve(details)
    else call?.reject(details)
  })
  const transport = openTransport(world[facts.binding]!, receive)
  Object.defineProperty(globalThis, facts.receiver, { value: transport.arrive })

  let newest: unknown
  function connect(address: string) {
    const socket = new WebSocket(address)
    newest = socket
    socket.onopen = () => transport.useFast((text) => socket.send(text))
    socket.onmessage = ({ data }) => transport.arrive(data)
    // A page that was busy for long comes to several offers at once, and only the last one is still open.
    socket.onclose = () => newest === socket && transport.useFast()
    // The connection ends with the document, whether or not the last words have left. A page that stays gets a new one.
    const leave = () => {
      transport.useFast()
      socket.close()
    }
    window.addEventListener('beforeunload', leave, { once: true })
  }

  let pressedAt = -Infinity
  for (const type of ['pointerdown', 'pointerup', 'keydown']) {
    window.addEventListener(type, ({ isTrusted }) => isTrusted && (pressedAt = performance.now()), true)
  }
  const openLink = (url: string) => post('open', url, performance.now() - pressedAt < facts.pressMs)
  requests.open = openLink

  const [, host, scheme, path] = /^http:\/\/([^/:]+)\.([^./:]+)\.localhost(\/.*)$/.exec(location.href) ?? []
  const documentUrl = scheme && facts.schemes.includes(scheme) ? `${scheme}://${host}${path}` : location.href

  Object.defineProperty(globalThis, 'bridgeContext', {
    value: Object.freeze({
      platform: facts.platform,
      documentUrl,
      exposeToPage(name: string, members: Record<string, unknown>) {
        tell(
          'expose',
          name,
          Object.entries(members).map(([key, member]) => [key, lend(member)]),
        )
      },
      invoke: (channel: string, ...args: unknown[]) =>
        new Promise((resolve, reject) => {
          post('invoke', ++lastCall, channel, args)
          calls.set(lastCall, { resolve, reject })
        }),
      send: (channel: string, ...args: unknown[]) => post('send', channel, args),
      on(channel: string, listener: (...args: unknown[]) => void) {
        let entry: { readonly listener: typeof listener } | undefined = { listener }
        const entries = listeners.get(channel) ?? new Set()
        listeners.set(channel, entries.add(entry))
        return () => {
          if (entry) entries.delete(entry)
          // Listener and this function may hold each other, which no garbage collector sees across the worlds.
          entry = undefined
        }
      },
    }),
  })

  // Asks the main process whether the window may close. A page that goes elsewhere needs no such question.
  let leaving = false
  window.navigation.addEventListener('navigate', (event) => {
    if ((event as Event & { destination: { sameDocument: boolean } }).destination.sameDocument) return
    leaving = true
    setTimeout(() => (leaving = false))
  })
  window.addEventListener('beforeunload', (event) => leaving || event.preventDefault())

  let resized: unknown
  const tellSize = () => post('window')
  const tellSizeSoon = () => {
    clearTimeout(resized as number)
    resized = setTimeout(tellSize, 200)
  }
  window.addEventListener('resize', tellSizeSoon)
  document.addEventListener('visibilitychange', tellSize)
  tellSize()
  window.addEventListener('focus', () => post('focus'))

  /**
   * The listener runs after all others of the page, so that what the page took for itself stays untouched. That is at
   * the window, or wherever the page lets the event go no further.
   */
  function last(type: string, listener: (event: never) => void) {
    const follow = (event: Event) => {
      const passed = new AbortController()
      const arrived = (same: Event) => {
        if (same !== event || !(event.cancelBubble || event.currentTarget === window)) return
        passed.abort()
        listener(event as never)
      }
      for (const place of event.composedPath() as EventTarget[]) {
        for (const capture of [true, false]) {
          place.addEventListener(type, arrived, { capture, signal: passed.signal })
        }
      }
      setTimeout(() => passed.abort())
    }
    window.addEventListener(type, follow, true)
  }

  interface Click extends Event {
    readonly button: number
    readonly ctrlKey: boolean
    readonly metaKey: boolean
    readonly shiftKey: boolean
  }
  const toNewWindow = (event: Click) => {
    if (event.defaultPrevented || event.button > 1) return
    const link = (
      event.composedPath() as unknown as { tagName?: string; href: string; target: string }[]
    ).find(({ tagName, href }) => tagName === 'A' && href)
    if (!link) return
    const modified = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey
    if (!modified && (link.target === '' || link.target === '_self')) return
    event.preventDefault()
    openLink(link.href)
  }
  last('click', toNewWindow)
  last('auxclick', toNewWindow)

  const takesText = (event: Event) => {
    const target = event.composedPath()[0] as unknown as { isContentEditable: boolean; tagName: string }
    return target.isContentEditable || /^(INPUT|TEXTAREA)$/.test(target.tagName)
  }

  // Keys and menus that would bring up parts of a browser which this window does not have.
  const isMac = facts.platform === 'darwin'
  // The history has a key of its own on macOS, where H hides the application.
  const commands = isMac ? 'dfgjnopstuy' : 'dfghjnopstu'
  last('keydown', (event: Click & { readonly key?: string; readonly altKey: boolean }) => {
    // The browser's suggestions for a field come as keys without a name.
    if (!event.key) return
    const key = event.key.toLowerCase()
    const command = (isMac ? event.metaKey : event.ctrlKey) && !event.altKey
    const ofBrowser =
      (command && commands.includes(key)) ||
      (event.shiftKey && (key === 'escape' || (command && key === 'delete'))) ||
      ['f1', 'f3', 'f7'].includes(key)
    if (ofBrowser) event.preventDefault()
  })
  last('contextmenu', (event: Event) => {
    if (!takesText(event)) event.preventDefault()
  })

  // A file that is dropped where nobody wants it would take the place of the page, and a link would open a browser.
  const refuseDrop = (event: Event & { dataTransfer: { types: readonly string[]; dropEffect: string } }) => {
    const { types } = event.dataTransfer
    const unwanted = types.includes('Files') || (types.includes('text/uri-list') && !takesText(event))
    if (event.defaultPrevented || !unwanted) return
    event.dataTransfer.dropEffect = 'none'
    event.preventDefault()
  }
  last('dragover', refuseDrop)
  last('drop', refuseDrop)
}

declare const reportError: (error: unknown) => void
