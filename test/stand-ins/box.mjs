#!/usr/bin/env node
// Plays the tool of a provider of rented machines. Its machines stand in "$HOME/boxes.json", what it was asked in
// "$HOME/box-calls". BOX_FAILS names a command that fails, or hangs with "hang:" before it; "created" means a tool that
// dies once it has named a new machine, "chatter" one that has other news first, "twice" one that makes a second machine
// and then dies, "mix-up" one that tells of the last machine whichever it is asked about.
import { appendFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

const home = process.env.HOME
const file = join(home, 'boxes.json')
const boxes = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}
const save = () => writeFileSync(file, JSON.stringify(boxes))
const say = (value) => process.stdout.write(`${JSON.stringify(value)}\n`)
const fails = existsSync(join(home, 'box-fails')) ? readFileSync(join(home, 'box-fails'), 'utf8').trim() : ''

const args = process.argv.slice(2)
appendFileSync(join(home, 'box-calls'), `${args.join(' ')}\n`)
const words = args.filter((word) => !word.startsWith('--'))
const [command = args.includes('--version') ? 'version' : '', id] = words

if (fails === `hang:${command}`) await sleep(600_000)
if (fails === command) {
  say({ event: 'error', error: `no ${command} today` })
  process.exit(1)
}

const box = boxes[id]
if (id !== undefined && !box) {
  process.stderr.write(`unknown machine ${id}\n`)
  process.exit(2)
}
switch (command) {
  case 'version':
    process.stdout.write('box 1.4.0\n')
    break
  case 'status':
    say({
      account: { identifier: 'op@example.org', loginState: 'active', plan: 'pro', status: 'active' },
      api: { healthy: true, status: 'ok', url: 'https://api.example.org' },
      config: { apiUrl: 'https://api.example.org', channel: 'stable', path: '/x' },
    })
    break
  case 'new': {
    if (fails === 'chatter') {
      process.stdout.write('A new version is out.\n')
      await sleep(300)
    }
    const made = make()
    if (fails === 'twice') make()
    if (fails === 'created' || fails === 'twice') process.exit(3)
    if (fails === 'hang:created') await sleep(600_000)
    say({ event: 'state', id: made, state: 'provisioning' })
    say({ event: 'ready', id: made, state: 'ready', ip: '127.0.0.1' })
    break
  }
  case 'info':
    say({ box: fails === 'mix-up' ? Object.values(boxes).at(-1) : box, extra: 'of the provider' })
    break
  case 'stop':
  case 'resume':
    Object.assign(
      box,
      command === 'stop' ? { state: 'stopped', ip: null } : { state: 'running', ip: '127.0.0.1' },
    )
    save()
    say({ id, status: 'ok', box: command === 'stop' ? null : box })
    break
  case 'ssh':
    break
}

function make() {
  const alphabet = '23456789abcdefghjkmnpqrstuvwxyz'
  const letters = Array.from({ length: 8 }, () => alphabet[Math.floor(Math.random() * alphabet.length)])
  const id = `bx_${letters.join('')}`
  const ip = `127.0.0.${Object.keys(boxes).length + 1}`
  boxes[id] = { id, name: 'rented', ip, state: 'ready', createdAt: null, updatedAt: null }
  save()
  say({ event: 'created', id, ttlSeconds: null })
  return id
}
