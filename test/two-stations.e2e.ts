/*
 * Follows two installations from strangers to a working pair: one becomes the center and enrols
 * the other as the host `box`. The other ends its process on the first enrolment and has to be
 * started again before anything else can be asked of it. After a removal and two more enrolments,
 * a note and a terminal show that canvas and commands reach the far side.
 */
import { expect, test } from 'vitest'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { addNote, becomeCenter } from './harness/canvas.ts'
import { startTwoStations } from './harness/second-station.ts'

declare const orlend: OrlendRendererApi

test('an operator makes another machine a Remote, also after he had removed it', async () => {
  await using stations = await startTwoStations()
  const { page } = stations.center
  await becomeCenter(page)
  // Needed a second time after `hostsRemove`, which takes the entry away that `enrol` refers to by
  // its id.
  const add = () =>
    page.evaluate(() =>
      orlend.hostsUpsert({
        id: 'box',
        label: 'Box',
        kind: 'remote',
        sshEndpoint: 'box',
        capabilities: ['terminal', 'hermes'],
      }),
    )
  const enrol = () => page.evaluate(() => orlend.hostsConfigureRemote('box'))
  expect(await add()).toMatchObject({ ok: true })
  expect(await enrol()).toMatchObject({ ok: true, station: { role: 'remote', hostId: 'box' } })

  // Everything else of the other installation finds its place at a new start.
  expect(await stations.remote.exited).toMatchObject({ code: 1 })
  await stations.restartRemote()

  expect(await page.evaluate(() => orlend.hostsRemove('box'))).toMatchObject({ ok: true })
  await add()
  expect(await enrol()).toMatchObject({ ok: true })
  // Also while the two are connected.
  expect(await page.evaluate(() => orlend.hostsTest('box'))).toMatchObject({ reachability: 'reachable' })
  expect(await enrol()).toMatchObject({ ok: true })
  // A null exit code means that the process still runs: unlike the first enrolment, the later ones
  // do not end it.
  expect(stations.remote.process.exitCode).toBeNull()

  // What he draws is there a moment later.
  await addNote(page, 'seen from afar')
  // A canvas that cannot be read yet gives undefined, which differs from the expected list, so the
  // poll tries again.
  const names = async () =>
    (await stations.remote.canvas().catch(() => undefined))?.nodes.map(
      (node) => node.type === 'text' && node.text,
    )
  await expect.poll(names).toEqual(['seen from afar'])
  expect(await page.evaluate(() => orlend.hostsTest('box'))).toMatchObject({
    reachability: 'reachable',
    detail: expect.stringContaining('Station API ready'),
  })

  // A terminal over there works like one of this machine.
  const shown = page.evaluate(async () => {
    const terminal = { bindingId: 'far', hostId: 'box' }
    const launch = { kind: 'shell' } as const
    await orlend.terminalCreate({ ...terminal, launch, cols: 80, rows: 24 })
    let text = ''
    // Listens before attaching and writing, and gathers all output in `text`, since the path may
    // arrive in pieces.
    const home = new Promise<string>((done) => {
      orlend.onTerminalEvent((event) => {
        if (event.type === 'output') text += event.data
        // The terminal also echoes the command as typed, `at <$HOME>`. The slash demanded after
        // `<` skips that echo and matches only the path that the shell has filled in.
        const found = /at <(\/.+?)>/.exec(text)
        if (found) done(found[1]!)
      })
    })
    const attached = await orlend.terminalAttach({ ...terminal, mode: 'control' })
    // Returns the message, so the comparison below fails with the reason instead of waiting for
    // output that never comes.
    if (!attached.ok) return attached.message
    await orlend.terminalWrite(attached.lease.leaseId, 'echo "at <$HOME>"\r')
    return home
  })
  expect(await shown).toBe(stations.remote.home)
})
