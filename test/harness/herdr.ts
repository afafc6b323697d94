import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as sleep } from 'node:timers/promises'
import { standIn } from './agents.ts'

/** The stand-in for herdr in one home: its server, which can die and come back, and its commands. */
export class StandInHerdr implements AsyncDisposable {
  readonly socket: string
  readonly #home: string
  readonly #env: NodeJS.ProcessEnv
  #server: ChildProcess | undefined

  constructor(home: string, env: NodeJS.ProcessEnv = {}) {
    this.#home = home
    this.#env = { ...process.env, HOME: home, STAND_IN_HERDR_SHELL: '/bin/sh', PS1: '$ ', ...env }
    this.socket = join(home, '.config/herdr/herdr.sock')
  }

  /** Settles when the server takes connections. */
  async start(): Promise<void> {
    this.#server = spawn(standIn('herdr'), ['server'], { env: this.#env, stdio: 'ignore' })
    while (!(await this.#answers())) await sleep(20)
  }

  /** Without a signal it tidies up after itself. */
  async stop(signal: NodeJS.Signals = 'SIGTERM'): Promise<void> {
    const server = this.#server
    this.#server = undefined
    if (!server || server.exitCode !== null || server.signalCode !== null) return
    server.kill(signal)
    await once(server, 'exit')
  }

  signal(signal: NodeJS.Signals): void {
    this.#server?.kill(signal)
  }

  /** Asks the server what the command of this name would, and answers the result. */
  async ask(method: string, params: object = {}): Promise<any> {
    const socket = connect(this.socket)
    socket.write(`${JSON.stringify({ id: 'test', method, params })}\n`)
    const [line] = await once(createInterface({ input: socket }), 'line')
    socket.destroy()
    const { error, result } = JSON.parse(line)
    if (error) throw new Error(error.message)
    return result
  }

  /** How all commands behave from now on: "hang", "fail TEXT", or "" for as they should. */
  behave(mode: string): void {
    writeFileSync(join(this.#home, '.config/herdr/stand-in'), mode)
  }

  #answers(): Promise<boolean> {
    return new Promise((resolve) => {
      const socket = connect(this.socket)
      socket.once('connect', () => resolve(true)).once('error', () => resolve(false))
      socket.once('connect', () => socket.destroy())
    })
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.stop()
  }
}
