import { createHash, randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

// Plays the two programs on a Linux machine that take a release: the bridge of the user, and root's installer behind
// it. The folder stands for the machine. Its file "installer" tells what is wrong with it, if anything is.

const folder = process.argv[2]
const read = (name) => (existsSync(join(folder, name)) ? readFileSync(join(folder, name), 'utf8').trim() : '')
const fault = read('installer')
const hex = (bytes) => randomBytes(bytes).toString('hex')
const say = (record) => process.stdout.write(`${JSON.stringify(record)}\n`)

const input = process.stdin.iterator({ destroyOnReturn: false })
let rest = Buffer.alloc(0)
async function more() {
  const { done, value } = await input.next()
  if (done) process.exit(9)
  rest = Buffer.concat([rest, value])
}
async function line() {
  while (!rest.includes(10)) await more()
  const end = rest.indexOf(10)
  const text = rest.toString('utf8', 0, end)
  rest = rest.subarray(end + 1)
  return text
}

const stage = JSON.parse(await line())
const { transactionId, providerNonce, target, candidate, totalBytes, files } = stage
mkdirSync(join(folder, 'stage'))
for (const { name, bytes, sha256 } of files) {
  while (rest.length < bytes) await more()
  const content = rest.subarray(0, bytes)
  rest = rest.subarray(bytes)
  if (createHash('sha256').update(content).digest('hex') !== sha256) process.exit(8)
  writeFileSync(join(folder, 'stage', name), content)
}
if (fault === 'dies') process.exit(7)
if (fault === 'complains') process.stderr.write('warning: disk is slow\n')

const bridgeNonce = hex(16)
const bound = { transactionId, providerNonce, bridgeNonce }
const schema = 'orlend/linux-release-bridge-auth/v1'
say({ schema, kind: 'AUTH_ARMED', ...bound, target, candidate, totalBytes })

const clear = (reason) => {
  rmSync(join(folder, 'stage'), { recursive: true })
  const cleanup = { files: 'cleared', directory: 'removed' }
  const cleared = { schema: 'orlend/linux-release-bridge-clean/v1', kind: 'STAGE_CLEARED' }
  say({ ...cleared, ...bound, target, candidate, totalBytes, reason, cleanup })
}
const receipt = (state, members) =>
  say({ schema: 'orlend/linux-release-installer-receipt/v3', ok: state !== 'refused', state, ...members })

if ((await line()) !== read('password')) {
  clear('authorization-failed')
} else if (fault === 'busy') {
  receipt('refused', { code: 'busy', transactionId: null, action: 'retry-after-current-installer' })
  clear('installer-refused')
} else {
  await install()
  clear('installer-terminal')
}

async function install() {
  const helperChallenge = hex(16)
  const machineIdSha256 = hex(32)
  const bootId = '01234567-89ab-cdef-0123-456789abcdef'
  const { stationId, ...sudoTarget } = target
  receipt('root-armed', { helperChallenge, target: sudoTarget, machineIdSha256, bootId })

  const asked = JSON.parse(await line())
  if (asked.kind !== 'prepare' || asked.helperChallenge !== helperChallenge) process.exit(6)
  const { version, debSha256, manifestSha256, inventorySha256 } = candidate
  const fromVersion = read('package').split('\t')[1] ?? null
  const operation = fromVersion === version ? 'adopt' : 'install'
  const fenceId = hex(16)
  receipt('root-ready', {
    ...bound,
    helperChallenge,
    target,
    candidate: { version, debSha256, manifestSha256, inventorySha256 },
    fence: {
      schema: 'orlend/linux-release-fence/v1',
      fenceId,
      transactionId: fault === 'other fence' ? hex(16) : transactionId,
      operation,
      targetUid: target.uid,
      targetGid: target.gid,
      stationId,
      machineIdSha256,
      bootId,
      candidateDigest: inventorySha256,
    },
    machineIdSha256,
    bootId,
    operation,
    fromVersion,
    currentVersion: fromVersion,
    journalPredecessor: null,
    maintenance: { activeTerminalSessions: 0, observationId: `tm_${hex(8)}` },
    totalBytes,
  })

  const commit = JSON.parse(await line())
  if (commit.kind !== 'commit' || commit.fenceId !== fenceId) process.exit(5)
  writeFileSync(join(folder, 'package'), `install ok installed\t${version}`)
  const { revision } = JSON.parse(readFileSync(join(folder, 'stage', 'source-revision.json'), 'utf8'))
  receipt('ready', {
    ...bound,
    helperChallenge,
    fenceId,
    inventorySha256,
    operation,
    fromVersion,
    toVersion: version,
    manifestSha256,
    debSha256,
    sourceRevision: revision,
    recoveredTransactionId: null,
    readiness: { state: 'ready', generation: hex(16), packageVersion: version, receiptSha256: hex(32) },
  })
}
