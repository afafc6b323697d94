import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:net'
import type { Socket } from 'node:net'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, it } from 'vitest'

const folder = mkdtempSync('/tmp/or-')
let serve: (socket: Socket) => void
const server = createServer({ allowHalfOpen: true }, (socket) => serve(socket))

beforeAll(() => new Promise<void>((done) => server.listen(join(folder, 'control.sock'), done)))
afterEach(() => {
  serve = () => {}
})
afterAll(() => {
  server.close()
  rmSync(folder, { recursive: true, force: true })
})

async function run(args: readonly string[], input: string | undefined, home = folder) {
  const child = spawn(process.execPath, [join(import.meta.dirname, 'main.ts'), ...args], {
    env: { ...process.env, ORLEND_STATION_HOME: home },
  })
  const [output, complaint] = [child.stdout, child.stderr].map((stream) =>
    stream.setEncoding('utf8').toArray(),
  )
  if (input !== undefined) child.stdin.end(input)
  const code = await new Promise((done) => child.once('close', done))
  return { code, output: (await output!).join(''), complaint: (await complaint!).join('') }
}

it('passes everything on in both directions, and ends when both have', async () => {
  const long = 'x'.repeat(3_000_000)
  serve = (socket) => {
    let bytes = 0
    socket.on('data', (piece) => (bytes += piece.length))
    // The answer to the last request comes after the end of the requests.
    socket.on('end', () => setTimeout(() => socket.end(`${bytes} ${long}`), 50))
  }
  const { code, output, complaint } = await run(['--protocol-preface'], long)
  expect([code, output.length, output.slice(0, 8), complaint]).toEqual([0, 3_000_008, '3000000 ', ''])
})

it('says what went wrong, and only for an unknown argument that it is too old', async () => {
  serve = (socket) => socket.end()
  expect(await run([], undefined)).toMatchObject({
    code: 1,
    output: '',
    complaint: expect.stringContaining('closed'),
  })
  expect(await run([], '', '/nowhere')).toMatchObject({
    code: 1,
    output: '',
    complaint: expect.stringContaining('cannot be reached'),
  })
  expect(await run(['--new'], '')).toMatchObject({ code: 64, output: '' })
})
