/*
 * Runs the ACP client against real shell scripts that play the agent, to see how it bears lost,
 * stubborn, odd and overly talkative programs. Most scripts first answer the handshake, so a test
 * calls initialize before anything else, and its first own request has the id 2.
 */
import { expect, test, vi } from 'vitest'
import { appProcessPlane } from '../process/app-process-plane.ts'
import { AcpClient, type AcpHandlers } from './acp-client.ts'

/**
 * The fixed id 1 fits because the client counts its requests from 1 and initialize is the first.
 */
const ANSWER = `read line; echo '{"jsonrpc":"2.0","id":1,"result":{}}'`

function start(script: string, handlers: Partial<AcpHandlers> = {}) {
  const lease = appProcessPlane.spawnChild({
    source: 'test',
    purpose: 'an agent',
    command: 'sh',
    args: ['-c', script],
  })
  const onLost = vi.fn()
  const client = new AcpClient(
    {
      io: lease.io,
      terminate: () => appProcessPlane.terminate(lease, 'test').attempted,
      kill: () => appProcessPlane.forceTerminate(lease, 'test').attempted,
    },
    { onLost, onNotification: () => {}, onAgentRequest: () => {}, ...handlers },
  )
  return { client, onLost }
}

test('an agent that no longer listens is lost, and nothing else with it', async () => {
  // Closes its input but lives on as sleep, so the failed write gives it away and not an exit.
  const { client, onLost } = start(`${ANSWER}; exec 0<&-; exec sleep 30`)
  await client.initialize()
  const why = /^ACP stdin write failed: /
  // The pipe reports it some time after the write.
  await expect(async () => {
    // Nothing is ever answered, so the 20 ms timer starts the next round. The client waits a
    // second before it gives up: some 50 messages, or 5 MB, well below its 32 MiB limit for unread
    // bytes.
    for (;;)
      await Promise.race([client.request('ask', 'x'.repeat(100_000)), new Promise((r) => setTimeout(r, 20))])
  }).rejects.toThrow(/^ACP (stdin write failed|client is not running)/)
  expect(onLost).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(why))
  expect(await client.close()).toEqual({ kind: 'terminal', code: null })
})

test('a message that nobody can deal with costs none of the others', async () => {
  const fail = () => {
    throw new RangeError('too deep')
  }
  // The agent sends the refusal it was given back as the result of request 2, which lets the test
  // see what the client wrote.
  const { client } = start(
    `${ANSWER}; read line; printf '%s\\n' '{"method":"update"}' '{"id":7,"method":"ask"}'; read refusal
    printf '{"id":2,"result":%s}\\n' "$refusal"; read line`,
    { onNotification: fail, onAgentRequest: fail },
  )
  await client.initialize()
  expect(await client.request('prompt', {})).toMatchObject({ id: 7, error: { message: 'too deep' } })
  await client.close()
})

test('an agent that does not want to end is ended', async () => {
  const { client, onLost } = start(`trap '' TERM; ${ANSWER}; while :; do sleep 0.1; done`)
  await client.initialize()
  const unanswered = client.request('ask', {})
  const [closed] = await Promise.all([
    client.close(),
    expect(unanswered).rejects.toThrow('ACP client closed'),
  ])
  // SIGTERM is ignored, so the kill after 2 s ends it, before the 4 s bound; a signal leaves no
  // exit code.
  expect(closed).toEqual({ kind: 'terminal', code: null })
  expect(onLost).not.toHaveBeenCalled()
})

test('an answer is taken whose number has become a text', async () => {
  const { client } = start(`${ANSWER}; read line; echo '{"id":"2","result":"yes"}'; read line`)
  await client.initialize()
  expect(await client.request('ask', {})).toBe('yes')
  await client.close()
})

test('an error without a message ends its request as well', async () => {
  const { client } = start(
    `${ANSWER}; read line; echo '{"id":2,"error":{"data":"no credit left"}}'; read line`,
  )
  await client.initialize()
  await expect(client.request('prompt', {})).rejects.toThrow('agent error: no credit left')
  await client.close()
})

test('an agent that is held waits with what it has to say, and is still heard to its end', async () => {
  let heard = 0
  // At 18 bytes a line this is 3.6 MB, more than the pipe holds, so a held agent blocks while
  // writing.
  const { client, onLost } = start(`${ANSWER}; yes '{"method":"word"}' | head -n 200000; exit 3`, {
    onNotification: () => heard++,
  })
  await client.initialize()
  client.hold(true)
  const before = heard
  await new Promise((resolve) => setTimeout(resolve, 400))
  expect(heard).toBe(before)
  client.hold(false)
  // The loss is told only once the output has been read to its end, so the count below is final.
  await vi.waitFor(() => expect(onLost).toHaveBeenCalledWith('agent process exited (code 3)'), 10_000)
  expect(heard).toBe(200_000)
})

test('a program that cannot work says why', async () => {
  const { client, onLost } = start('echo Traceback >&2; echo "No module named acp" >&2; exit 1')
  // Only the last line of stderr is kept, and a failed handshake rejects without calling onLost.
  await expect(client.initialize()).rejects.toThrow('ACP child exited (code 1): No module named acp')
  expect(onLost).not.toHaveBeenCalled()
})
