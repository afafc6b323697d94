import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { operatorEnvironment } from './operator-environment.ts'

test("what npm adds to a script's environment is taken out again", () => {
  const project = join(mkdtempSync(join(tmpdir(), 'project-')), 'deep')
  mkdirSync(project)
  const report = 'node -p "JSON.stringify(process.env)"'
  writeFileSync(join(project, 'package.json'), JSON.stringify({ scripts: { start: report } }))
  const own = {
    HOME: tmpdir(),
    // The tests may have been started by npm, which not every system keeps in a node_modules.
    PATH: process.env.PATH!.replaceAll(/[^:]*\/(node_modules\/[^:]*|node-gyp-bin):/g, ''),
    MINE: '1',
  }
  const { stdout } = spawnSync('npm', ['start', '--silent'], { cwd: project, env: own, encoding: 'utf8' })
  const given = JSON.parse(stdout) as Record<string, string>
  expect(given.npm_lifecycle_event).toBe('start')
  // The shell that runs the script adds this one.
  const { PWD: _, ...env } = operatorEnvironment(given, project)
  expect(env).toEqual(own)
  rmSync(dirname(project), { recursive: true })
})
