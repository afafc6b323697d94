/*
 * Evaluates functions in a page over a bare WebSocket to the browser's debugging port, without
 * Playwright in between. unwatchedPage looks up the page by a part of its address, waits for the
 * socket to open and returns evaluate and close. Calls may overlap, because each has its own
 * number and picks its reply by it.
 */
import { testPort } from '../index.ts'

interface Answer {
  readonly id: number
  readonly result?: { readonly result: { readonly value: unknown }; readonly exceptionDetails?: unknown }
}

export type UnwatchedPage = Awaited<ReturnType<typeof unwatchedPage>>

/**
 * A page for measurements. Playwright has everything reported that its pages receive, which costs the browser more than
 * receiving it; so nothing of Playwright may be connected meanwhile.
 */
export async function unwatchedPage(userDataPath: string, address: string) {
  const targets = await fetch(`http://127.0.0.1:${await testPort(userDataPath)}/json/list`)
  const pages = (await targets.json()) as { readonly url: string; readonly webSocketDebuggerUrl: string }[]
  const { webSocketDebuggerUrl } = pages.find(({ url }) => url.includes(address))!
  const socket = new WebSocket(webSocketDebuggerUrl)
  await new Promise((resolve) => socket.addEventListener('open', resolve, { once: true }))
  let last = 0

  return {
    async evaluate<Result, Arguments extends unknown[]>(
      script: (...args: Arguments) => Result | Promise<Result>,
      ...args: Arguments
    ): Promise<Result> {
      const id = ++last
      // The function travels as source text and its arguments as JSON: (a) => a + 1 with 2 becomes
      // ((a) => a + 1)(...[2]). It therefore cannot use variables from around it.
      const expression = `(${script})(...${JSON.stringify(args)})`
      const params = { expression, awaitPromise: true, returnByValue: true }
      socket.send(JSON.stringify({ id, method: 'Runtime.evaluate', params }))
      return new Promise((resolve, reject) => {
        socket.addEventListener('message', function take({ data }) {
          const answer = JSON.parse(String(data)) as Answer
          // Replies to other calls and events without a number pass here too; the listener stays
          // until its own reply comes.
          if (answer.id !== id) return
          socket.removeEventListener('message', take)
          if (!answer.result || answer.result.exceptionDetails) reject(new Error(String(data)))
          else resolve(answer.result.result.value as Result)
        })
      })
    },
    close: () => socket.close(),
  }
}
