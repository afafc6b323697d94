import { testPort } from '../../platform/index.ts'
import type { RunningApplication } from './application.ts'

interface Answer {
  readonly id: number
  readonly result?: { readonly result: { readonly value: unknown }; readonly exceptionDetails?: unknown }
}

export type UnwatchedPage = Awaited<ReturnType<typeof unwatchedPage>>

/**
 * The page of an application for measurements. Playwright has everything reported that a page receives, which costs
 * the browser more than receiving it; so it lets go of the page here, and a bare connection runs the scripts.
 */
export async function unwatchedPage(app: RunningApplication) {
  await app.page.context().browser()!.close()
  const targets = await fetch(`http://127.0.0.1:${await testPort(app.userData)}/json/list`)
  const pages = (await targets.json()) as { readonly url: string; readonly webSocketDebuggerUrl: string }[]
  const { webSocketDebuggerUrl } = pages.find(({ url }) => url.includes('renderer.orlend-app'))!
  const socket = new WebSocket(webSocketDebuggerUrl)
  await new Promise((resolve) => socket.addEventListener('open', resolve, { once: true }))
  let last = 0

  return {
    async evaluate<Result, Arguments extends unknown[]>(
      script: (...args: Arguments) => Result | Promise<Result>,
      ...args: Arguments
    ): Promise<Result> {
      const id = ++last
      const expression = `(${script})(...${JSON.stringify(args)})`
      const params = { expression, awaitPromise: true, returnByValue: true }
      socket.send(JSON.stringify({ id, method: 'Runtime.evaluate', params }))
      return new Promise((resolve, reject) => {
        socket.addEventListener('message', function take({ data }) {
          const answer = JSON.parse(String(data)) as Answer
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
