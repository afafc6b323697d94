import { spawn } from 'node:child_process'

/** For the exit event: a shell waits until this process has let go of its pipe, and becomes the next one. */
export function startAgainAfterExit(environment: Readonly<Record<string, string>>): void {
  const command = [process.execPath, ...process.execArgv, ...process.argv.slice(1)]
  spawn('/bin/sh', ['-c', 'read -r _; exec "$@" </dev/null', 'sh', ...command], {
    stdio: ['pipe', 'inherit', 'inherit'],
    env: { ...process.env, ...environment },
    detached: true,
  })
}
