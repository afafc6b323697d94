import { PassThrough, Writable } from 'node:stream'
import { finished } from 'node:stream/promises'
import type { AppProcessExit } from '../process/index.ts'
import { makeBoundedRemoteClose } from './receipts.ts'
import type { SshStream } from './ssh.ts'
import type { HerdrSpawnHandle } from './types.ts'

/**
 * A herdr client on another machine, which looks like one on this machine. It can be written to at once: what comes
 * before the connection stands is sent when it does.
 */
export function openRemoteClient(
  connect: () => Promise<SshStream>,
): Extract<HerdrSpawnHandle, { kind: 'remote-scope' }> {
  let isAbandoned = false
  const connecting = Promise.try(connect)
  const stdout = new PassThrough()
  const stderr = new PassThrough()
  const stdin = new Writable({
    write: (chunk: Buffer, _, written) => {
      connecting.then((stream) => stream.write(chunk)).then(() => written(), written)
    },
  })
  const closed = Promise.withResolvers<AppProcessExit>()
  const failed = Promise.withResolvers<Error>()
  // Errors may come while nobody listens: without this they would end the process.
  for (const stream of [stdin, stdout, stderr]) stream.on('error', () => {})

  const finish = (code: number | null) => {
    for (const stream of [stdin, stdout, stderr]) stream.destroy()
    closed.resolve({ code, signal: null })
  }

  const close = makeBoundedRemoteClose(async () => {
    isAbandoned = true
    const stream = await connecting.catch(() => undefined)
    await stream?.close()
    finish(null)
  })

  const follow = async () => {
    try {
      const stream = await connecting
      stream.stdout.pipe(stdout)
      stream.stderr.pipe(stderr)
      const code = await stream.exitCode
      // What it said last is heard before its end.
      await finished(stdout).catch(() => {})
      finish(code)
    } catch (error) {
      if (!isAbandoned) failed.resolve(error as Error)
      finish(null)
    }
  }
  void follow()

  return {
    kind: 'remote-scope',
    close,
    child: {
      stdin,
      stdout,
      stderr,
      onClose: (listener) => subscribe(closed.promise, listener),
      onError: (listener) => subscribe(failed.promise, listener),
    },
  }
}

/** To something that happens once, if at all. */
function subscribe<Event>(event: Promise<Event>, listener: (event: Event) => void): () => void {
  let isListening = true
  void event.then((value) => {
    if (isListening) listener(value)
  })
  return () => {
    isListening = false
  }
}
