import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createConnection } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'

// Run as a program: calls a work control socket as many agents do, each call over a connection of its own. Prints the
// slowest call, and the slowest one to a server that only sends back what it gets, both in milliseconds, and the processor
// time of that server.
const [path, requests, callers, perSecond, seconds] = process.argv.slice(2) as [string, string, ...string[]]
const lines = (JSON.parse(requests) as object[]).map((request) => `${JSON.stringify(request)}\n`)

const echoPath = `${path}.echo`
const echoScript = `
  const start = process.cpuUsage()
  process.stdin.resume().on('end', () => {
    const { user, system } = process.cpuUsage(start)
    console.log((user + system) / 1000)
    process.exit()
  })
  require('net').createServer((socket) => socket.pipe(socket)).listen(process.argv[1], () => console.log('up'))`
const echo = spawn(process.execPath, ['-e', echoScript, echoPath])
await once(echo.stdout, 'data')

function timeOfCall(socketPath: string, line: string): Promise<number> {
  const start = performance.now()
  return new Promise((resolve, reject) => {
    const socket = createConnection(socketPath, () => socket.write(line))
    let answer = ''
    socket.on('error', reject)
    socket.on('data', (chunk) => {
      answer += chunk.toString()
      if (!answer.endsWith('\n')) return
      socket.destroy()
      if (answer !== line && !answer.startsWith('{"ok":true')) reject(new Error(answer))
      resolve(performance.now() - start)
    })
  })
}

async function call(caller: number): Promise<{ readonly ours: number; readonly bare: number }> {
  const slowest = { ours: 0, bare: 0 }
  const pause = 1000 / Number(perSecond)
  await sleep((caller * pause) / Number(callers))
  const end = performance.now() + Number(seconds) * 1000
  for (let round = caller; performance.now() < end; round++) {
    const next = sleep(pause)
    const line = lines[round % lines.length]!
    slowest.ours = Math.max(slowest.ours, await timeOfCall(path, line))
    slowest.bare = Math.max(slowest.bare, await timeOfCall(echoPath, line))
    await next
  }
  return slowest
}

// The first calls find nothing loaded yet.
for (const line of lines) await timeOfCall(path, line)
const times = await Promise.all(Array.from({ length: Number(callers) }, (_, caller) => call(caller)))
echo.stdin.end()
const [bareCpu] = await once(echo.stdout, 'data')
console.log(
  JSON.stringify({
    ours: Math.max(...times.map(({ ours }) => ours)),
    bare: Math.max(...times.map(({ bare }) => bare)),
    bareCpu: Number(bareCpu),
  }),
)
