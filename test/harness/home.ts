import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { afterAll } from 'vitest'

// How this user reaches the packages.
process.env.npm_config_userconfig ??= join(homedir(), '.npmrc')

// Shells, agents and browsers read and write where their user lives. The tests of each file have a place of their own:
// what somebody's shell does at its start neither changes nor delays them, and nothing of them stays behind. On a Mac /tmp
// is a link, and programs name the real place.
const home = mkdtempSync(join(realpathSync('/tmp'), 'home-'))
process.env.HOME = home
process.env.TMPDIR = home
process.env.SHELL = '/bin/sh'
delete process.env.XDG_CONFIG_HOME
afterAll(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }))
