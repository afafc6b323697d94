import { spawn } from 'node:child_process'
import { isSea } from 'node:sea'
import { isatty } from 'node:tty'
import { spawnIndependent } from './independent.ts'
import { ownCommand } from './own-command.ts'

/** What the Finder starts has this in its environment, followed by the name of the application. */
const BY_FINDER = 'application.'

/**
 * The Finder sends further clicks on the application to the process that it has started, where nothing hears them. That
 * process ends, so that the next click is a start like any other. Answers whether another one goes on in its place. The
 * terminals of other programs hand on that program's name; who starts it there wants to see it, and to end it.
 */
export function startBesideFinder(
  { XPC_SERVICE_NAME, ...env } = process.env,
  command = ownCommand(),
  inTerminal = isatty(0),
): boolean {
  if (inTerminal || !XPC_SERVICE_NAME?.startsWith(BY_FINDER)) return false
  if (spawnIndependent(command, env)) return true
  const [program, ...args] = command
  spawn(program!, args, { stdio: 'inherit', env, detached: true }).unref()
  return true
}

/** An address asks for something to be opened, which has been done. */
const isAddress = (arg: string) => /^(--open-url=)?[a-z][a-z\d+.-]*:\/\//i.test(arg)

/** For the exit event: a shell waits until this process has let go of its pipe, and becomes the next one. */
export function startAgainAfterExit(environment: Readonly<Record<string, string>>, link?: string): void {
  const args = process.argv.slice(2).filter((arg) => !isAddress(arg))
  const command = ownCommand(link === undefined ? args : [...args, link])
  spawn('/bin/sh', ['-c', 'read -r _; exec "$@" </dev/null', 'sh', ...command], {
    stdio: ['pipe', 'inherit', 'inherit'],
    env: {
      // An application of a Mac would go on under the name of this process, which has ended.
      ...(isSea() && { XPC_SERVICE_NAME: BY_FINDER }),
      ...process.env,
      ...environment,
    },
    detached: true,
  })
}
