import type { ProtocolRegistry, SchemeHandler, SchemeRequest, SchemeResponse } from '../types.ts'

/**
 * A browser asks nobody about a scheme that it does not know. It loads `http://host.scheme.localhost/…` instead,
 * which counts as a secure place and never leaves the process; nobody outside this layer sees that address.
 */
export class Schemes implements ProtocolRegistry {
  readonly #registered = new Set<string>()
  readonly #handlers = new Map<string, SchemeHandler>()

  register(scheme: string): void {
    if (this.#registered.has(scheme)) throw new Error(`The scheme ${scheme} is registered already.`)
    this.#registered.add(scheme)
  }

  names(): string[] {
    return [...this.#registered]
  }

  handle(scheme: string, handler: SchemeHandler): void {
    if (!this.#registered.has(scheme)) throw new Error(`The scheme ${scheme} was not registered.`)
    if (this.#handlers.has(scheme)) throw new Error(`The scheme ${scheme} has a handler already.`)
    this.#handlers.set(scheme, handler)
  }

  isHandled(scheme: string): boolean {
    return this.#handlers.has(scheme)
  }

  isPrivate(url: string): boolean {
    return this.toBrowser(url) !== url
  }

  toBrowser(url: string): string {
    const [, scheme, host, rest] = /^([^:/]+):\/\/([^/?#]+)(.*)$/s.exec(url) ?? []
    return scheme && this.#registered.has(scheme) ? `http://${host}.${scheme}.localhost${rest || '/'}` : url
  }

  fromBrowser(url: string): string {
    const [, host, scheme, rest] = /^http:\/\/([^/:]+)\.([^./:]+)\.localhost(\/.*)$/s.exec(url) ?? []
    return scheme && this.#registered.has(scheme) ? `${scheme}://${host}${rest}` : url
  }

  /** Undefined when the address belongs to no scheme with a handler. */
  async answer(request: SchemeRequest): Promise<SchemeResponse | undefined> {
    return this.#handlers.get(request.url.slice(0, request.url.indexOf(':')))?.(request)
  }
}
