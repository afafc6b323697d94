import { spawnSync } from 'node:child_process'

export function run(program: string, args: readonly string[], cwd?: string): void {
  const { status, error, stderr } = spawnSync(program, args, { encoding: 'utf8', cwd })
  if (status !== 0) throw new Error(`${program} failed: ${error?.message ?? stderr}`)
}
