import { describe, expect, it } from 'vitest'
import { spawn } from 'node:child_process'
import { parseStat, procTable } from './proc-table.ts'
import { ProcessFamily } from './process-family.ts'
import type { ProcessRow } from './process-table.ts'
import { parsePsTable, psTable, resolveSystemPs } from './ps-table.ts'
import type { PsAnswer } from './ps-table.ts'

const START = 'Thu Dec 31 05:46:04 2026'

describe('ps table', () => {
  const read = (stdout: string, answer: Partial<PsAnswer> = {}) =>
    parsePsTable({ status: 0, stdout, stderr: '', ...answer }, 812)

  it('reads one process a line', () => {
    expect(read(`    1     0     0 ${START}\r\n\n  812   812   812 Fri Jan  1 05:06:04 2027 \n`)).toEqual([
      { pid: 1, processGroupId: 0, sessionId: 0, startKey: START },
      { pid: 812, processGroupId: 812, sessionId: 812, startKey: 'Fri Jan  1 05:06:04 2027' },
    ])
  })

  const own = `812 812 812 ${START}\n`
  it.each([
    ['without the main process', `1 1 1 ${START}\n`, {}],
    ['with one process twice', own + own, {}],
    ['with a line of another form', `${own}ps: warning\n`, {}],
    ['with a padded process id', `${own}007 1 1 ${START}\n`, {}],
    ['with an impossible time', `${own}7 1 1 Thu Dec 31 25:46:04 2026\n`, {}],
    ['that came with a complaint', own, { stderr: 'bad data' }],
    ['of a failed run', own, { status: 1 }],
  ])('trusts no table %s', (_, stdout, answer) => {
    expect(read(stdout, answer)).toBeUndefined()
  })

  it.runIf(resolveSystemPs())('reads the real tool', async () => {
    // On a busy machine the tool may take longer than it is given, and then there is no answer.
    let own: ProcessRow | undefined
    const startKey = expect.stringMatching(/ \d{4}$/)
    await expect.poll(() => (own = psTable.row(process.pid))).toMatchObject({ pid: process.pid, startKey })
    await expect.poll(() => psTable.snapshot()).toContainEqual(own)
    await expect
      .poll(() => psTable.originOf(process.pid))
      .toMatchObject({
        parentPid: process.ppid,
        command: expect.stringContaining('node'),
      })
  })
})

describe.runIf(process.platform === 'linux')('proc table', () => {
  it('reads past a command name that looks like more fields', () => {
    const fields = 'Z 7 8 9 0 -1 0 0 0 0 0 0 0 0 0 20 0 1 0 4711 0'
    expect(parseStat(`42 (a) R (1 2 3) ${fields}`)).toEqual({
      row: { pid: 42, processGroupId: 8, sessionId: 9, startKey: '4711', defunct: true },
      parentPid: 7,
    })
  })

  it('knows a child, its parent, and that it is gone', async () => {
    const child = spawn('sleep', ['60'], { detached: true })
    const pid = child.pid!
    expect(procTable.row(pid)).toMatchObject({ pid, processGroupId: pid, sessionId: pid, defunct: false })
    expect(procTable.originOf(pid)).toEqual({ parentPid: process.pid, command: 'sleep 60 ' })
    expect(await procTable.snapshot()).toContainEqual(procTable.row(pid))
    child.kill('SIGKILL')
    await new Promise((resolve) => child.once('exit', resolve))
    expect(procTable.row(pid)).toBeUndefined()
  })
})

describe('family of an ended process', () => {
  const row = (pid: number, group = 500, startKey = `start of ${pid}`): ProcessRow => ({
    pid,
    processGroupId: group,
    sessionId: 500,
    startKey,
  })
  const looksApart = (pauseMs: number, looks: ProcessRow[][]) => {
    const family = new ProcessFamily(row(500), 'group')
    return looks.map((rows, index) => family.look(rows, index * pauseMs)).at(-1)
  }
  const look = (...looks: ProcessRow[][]) => looksApart(60_000, looks)

  it('is whoever its group holds at its end, and whom those start later', () => {
    expect(look([row(501), row(900, 900)])).toEqual({ state: 'ours', members: [row(501)] })
    expect(look([row(501)], [row(501), row(502)], [row(502)])).toEqual({ state: 'ours', members: [row(502)] })
    expect(look([row(501)], [])).toEqual({ state: 'gone', members: [] })
  })

  it('does not take in strangers that came under its id', () => {
    const stranger = row(500, 500, 'later')
    expect(look([stranger, row(501)])).toEqual({ state: 'gone', members: [] })
    expect(look([row(501)], [stranger, row(502)])).toEqual({ state: 'gone', members: [] })
    expect(look([row(501)], [row(502)])).toEqual({ state: 'unverified', members: [] })
  })

  it('is followed from one process to the next', () => {
    expect(looksApart(50, [[row(501)], [row(502)], [row(503)]])).toEqual({
      state: 'ours',
      members: [row(503)],
    })
  })

  it('is found by its group where the system tells no sessions', () => {
    const untold = { ...row(501), sessionId: 0 }
    const family = new ProcessFamily({ ...row(500), sessionId: 0 }, 'session')
    expect(family.look([untold, { ...row(900, 900), sessionId: 0 }])).toEqual({
      state: 'ours',
      members: [untold],
    })
  })

  it('still counts a member that moved to another group, but does not touch it', () => {
    expect(look([row(501)], [row(501, 900)])).toEqual({ state: 'ours', members: [] })
  })
})
