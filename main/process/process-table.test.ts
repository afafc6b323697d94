/*
 * Checks each reader of processes against made-up or live input, then what ProcessFamily concludes
 * from such rows. The ps, macOS and proc readers must all arrive at the same ProcessRow form,
 * because a family compares pid, group, session and startKey from one look to the next. Doubtful
 * input has to end in undefined or in the fallback table, not in a half-read row. The tests of the
 * real tools depend on the platform; the others work on fixed text, buffers and rows.
 */
import { describe, expect, it } from 'vitest'
import { spawn } from 'node:child_process'
import { makeDarwinTable } from './darwin-table.ts'
import type { DarwinCalls } from './darwin-table.ts'
import { parseStat, procTable } from './proc-table.ts'
import { ProcessFamily } from './process-family.ts'
import type { ProcessRow, ProcessTable } from './process-row.ts'
import { parsePsTable, psTable, resolveSystemPs } from './ps-table.ts'
import type { PsAnswer } from './ps-table.ts'

const START = 'Thu Dec 31 05:46:04 2026'

describe('ps table', () => {
  // Process 812 plays the main process here: parsePsTable voids a table that lacks it. The
  // defaults describe a successful run, so a case overrides only what it is about.
  const read = (stdout: string, answer: Partial<PsAnswer> = {}) =>
    parsePsTable({ status: 0, stdout, stderr: '', ...answer }, 812)

  it('reads one process a line', () => {
    // Parent 0 becomes a missing parentPid, while group 0 and session 0 stay numbers. The carriage
    // return, the empty line and the trailing blank must not void the table.
    expect(
      read(`    1     0     0     0 ${START}\r\n\n  812     1   812   812 Fri Jan  1 05:06:04 2027 \n`),
    ).toEqual([
      { pid: 1, processGroupId: 0, sessionId: 0, startKey: START },
      { pid: 812, parentPid: 1, processGroupId: 812, sessionId: 812, startKey: 'Fri Jan  1 05:06:04 2027' },
    ])
  })

  // Valid by itself and holding the witness, so each case below fails for the one reason it names.
  const own = `812 1 812 812 ${START}\n`
  it.each([
    ['without the main process', `1 0 1 1 ${START}\n`, {}],
    ['with one process twice', own + own, {}],
    ['with a line of another form', `${own}ps: warning\n`, {}],
    ['with a padded process id', `${own}007 1 1 1 ${START}\n`, {}],
    ['with an impossible time', `${own}7 1 1 1 Thu Dec 31 25:46:04 2026\n`, {}],
    ['that came with a complaint', own, { stderr: 'bad data' }],
    ['of a failed run', own, { status: 1 }],
  ])('trusts no table %s', (_, stdout, answer) => {
    expect(read(stdout, answer)).toBeUndefined()
  })

  it.runIf(resolveSystemPs())('reads the real tool', async () => {
    // On a busy machine the tool may take longer than it is given, and then there is no answer.
    let own: ProcessRow | undefined
    // The start key is the time as ps prints it, which ends in the year.
    const startKey = expect.stringMatching(/ \d{4}$/)
    // A run that exceeds its time limit gives undefined, so poll asks again. The row kept in `own`
    // must then turn up unchanged in the snapshot, which proves that both ways of running ps yield
    // the same start key.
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

describe('the table of macOS', () => {
  /** As the system lays it out. */
  const info = (into: Buffer, parent: number, status = 2) => {
    // Places not written below hold 0xff, so a field read from the wrong offset gives a glaring
    // number instead of a plausible zero.
    into.fill(0xff)
    // Offset 12 says 812 even when 813 is asked for, yet the row expected for 813 bears its own
    // pid.
    for (const [place, value] of [
      [4, status],
      [12, 812],
      [16, parent],
      [100, 800],
    ] as const) {
      into.writeUInt32LE(value, place)
    }
    // Seconds since 1970, not milliseconds. The table has to turn them into the very text ps would
    // print in UTC, with the day padded to two places.
    into.writeBigUInt64LE(BigInt(Date.UTC(2027, 0, 1, 5, 6, 4) / 1000), 120)
    return into.length
  }
  // The count 3 comes first, then the program's path with padding, then three arguments and the
  // environment. The count is what stops the reading before HOME; the blank inside `a b` is kept,
  // which gives `node a b --run`.
  const told = Buffer.from('\x03\0\0\0/usr/bin/node\0\0\0node\0a b\0--run\0HOME=/root\0')
  const calls: DarwinCalls = {
    // Zero bytes mean that the system tells nothing about process 1, which sends the table to
    // `others`. Process 813 has parent 0 and status 5, expected as a missing parent and defunct.
    processInfo: (pid, into) => (pid === 1 ? 0 : info(into, pid === 812 ? 700 : 0, pid === 813 ? 5 : 2)),
    processArguments: (pid, into) => (pid === 812 ? told.copy(into) : 0),
    sessionOf: (pid) => (pid === 813 ? -1 : 700),
  }
  // Its session is 0 throughout, so a 700 in the snapshot can only have come from `sessionOf`.
  const others: ProcessTable = {
    row: (pid) => ({ pid, processGroupId: 1, sessionId: 0, startKey: START }),
    originOf: () => ({ command: '/sbin/launchd' }),
    snapshot: async () => [{ pid: 1, processGroupId: 1, sessionId: 0, startKey: START }],
  }

  it('says what ps says, without running it, and the sessions too', async () => {
    const table = makeDarwinTable(() => calls, others)
    const startKey = 'Fri Jan  1 05:06:04 2027'
    const row = { pid: 812, parentPid: 700, processGroupId: 800, sessionId: 700, startKey, defunct: false }
    expect(table.row(812)).toEqual(row)
    expect(table.row(813)).toEqual({ ...row, pid: 813, parentPid: undefined, sessionId: 0, defunct: true })
    expect(await table.snapshot()).toMatchObject([{ pid: 1, sessionId: 700 }])
    expect(table.originOf(812)).toEqual({ parentPid: 700, command: 'node a b --run' })
    expect(table.originOf(813)).toEqual({ parentPid: undefined, command: '' })
  })

  it('leaves the processes of others to ps, and all when the library is broken', () => {
    const table = makeDarwinTable(() => calls, others)
    expect([table.row(1)?.startKey, table.originOf(1)?.command]).toEqual([START, '/sbin/launchd'])
    const broken = makeDarwinTable(() => {
      throw new Error('no library')
    }, others)
    expect(broken.row(812)?.startKey).toBe(START)
  })
})

describe.runIf(process.platform === 'linux')('proc table', () => {
  it('reads past a command name that looks like more fields', () => {
    // The name is `a) R (1 2 3`, so the fields begin after the last closing parenthesis. Cutting
    // at the first one would read state R instead of Z.
    const fields = 'Z 7 8 9 0 -1 0 0 0 0 0 0 0 0 0 20 0 1 0 4711 0'
    expect(parseStat(`42 (a) R (1 2 3) ${fields}`)).toEqual({
      pid: 42,
      parentPid: 7,
      processGroupId: 8,
      sessionId: 9,
      startKey: '4711',
      defunct: true,
    })
  })

  it('knows a child, its parent, and that it is gone', async () => {
    // Detached makes the child the leader of a new group and session, hence one number for all
    // three.
    const child = spawn('sleep', ['60'], { detached: true })
    const pid = child.pid!
    expect(procTable.row(pid)).toMatchObject({ pid, processGroupId: pid, sessionId: pid, defunct: false })
    expect(procTable.originOf(pid)).toEqual({ parentPid: process.pid, command: 'sleep 60 ' })
    expect(await procTable.snapshot()).toContainEqual(procTable.row(pid))
    child.kill('SIGKILL')
    // The exit event comes after the child's outcome was collected, so its row is gone rather than
    // defunct.
    await new Promise((resolve) => child.once('exit', resolve))
    expect(procTable.row(pid)).toBeUndefined()
  })
})

describe('family of an ended process', () => {
  // The start key follows from the pid, so equal pids mean the same process unless a test passes
  // another key.
  const row = (pid: number, group = 500, startKey = `start of ${pid}`): ProcessRow => ({
    pid,
    processGroupId: group,
    sessionId: 500,
    startKey,
  })
  // The family belongs to process 500, which has ended. The looks go in order, `pauseMs` apart,
  // and only the last verdict is returned.
  const looksApart = (pauseMs: number, looks: ProcessRow[][]) => {
    const family = new ProcessFamily(row(500), 'group')
    return looks.map((rows, index) => family.look(rows, index * pauseMs)).at(-1)
  }
  const look = (...looks: ProcessRow[][]) => looksApart(60_000, looks)

  it('is whoever its group holds at its end, and whom those start later', () => {
    expect(look([row(501), row(900, 900)])).toEqual({ state: 'ours', members: [row(501)] })
    // 502 is accepted because it was seen together with 501, a known member, before that one left.
    expect(look([row(501)], [row(501), row(502)], [row(502)])).toEqual({ state: 'ours', members: [row(502)] })
    expect(look([row(501)], [])).toEqual({ state: 'gone', members: [] })
  })

  it('does not take in strangers that came under its id', () => {
    const stranger = row(500, 500, 'later')
    expect(look([stranger, row(501)])).toEqual({ state: 'gone', members: [] })
    expect(look([row(501)], [stranger, row(502)])).toEqual({ state: 'gone', members: [] })
    // After a minute without a known member, the group number alone proves nothing. With 50 ms
    // between looks, as in the next test, the same change counts as ours.
    expect(look([row(501)], [row(502)])).toEqual({ state: 'unverified', members: [] })
  })

  it('is followed from one process to the next', () => {
    expect(looksApart(50, [[row(501)], [row(502)], [row(503)]])).toEqual({
      state: 'ours',
      members: [row(503)],
    })
  })

  it('is found by its group where the system tells no sessions', () => {
    // Session 0 stands for unknown. Comparing it would take in 900 too, so the group decides
    // although the family was asked for by session.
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
