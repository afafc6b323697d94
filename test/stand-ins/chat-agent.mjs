// What `hermes acp` stands for: an agent that talks over its standard streams, one JSON-RPC message a line.
//
// It thinks for a moment and repeats what it was told, word by word. These prompts make it do something else:
//
//   /say TEXT        answer with just this text
//   /flood 50000     so many characters in small pieces, as fast as they go out
//   /tool            use a tool and show its output
//   /run 60          say the number of a process that sleeps so many seconds, in a group of its own, and wait for it
//   /print 5000000   use tools that print so many characters
//   /ask TITLE       ask for permission, then say what was answered
//   /lapse TITLE     ask for permission, and go on without an answer
//   /puzzle TITLE    ask for permission without a way to answer, and wait for the answer
//   /pester 10000    ask so many questions under one id, and say how many were refused
//   /edit            change one word in a file of 1.2 MB, if that is allowed
//   /plan            make a plan and work through it
//   /late 2000       answer only after so many milliseconds
//   /nonsense        send what no agent should send, then answer
//   /huge            send a line that is longer than any message may be
//   /die 1           begin to answer and end with this code
//   /refuse WHY      refuse the prompt
//
// Environment: STAND_IN_CHAT=deaf says nothing at all, STAND_IN_CHAT=mute opens sessions without models and cannot
// change them, with STAND_IN_CHAT=settings the model is one setting among others, and STAND_IN_CHAT=locked takes up no
// earlier session.

import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as sleep } from 'node:timers/promises'

const PAUSE_MS = 8
const MODELS = [
  { modelId: 'model-x', name: 'Model X', description: 'the careful one' },
  { modelId: 'model-y', name: 'Model Y', description: 'the quick one' },
]

/** `sessions` is the folder that remembers the sessions. Never settles: the program ends when its input does. */
export function serveChat({ sessions, mode, log, end }) {
  const waiting = new Map()
  let lastId = 0
  let model = MODELS[0].modelId

  const send = (message) => process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
  const ask = (method, params) =>
    new Promise((resolve) => {
      waiting.set(++lastId, resolve)
      send({ id: lastId, method, params })
    })
  const fail = (message, code, details) => Object.assign(new Error(message), { code, data: { details } })
  const offer = () => {
    if (mode === 'mute') return {}
    if (mode !== 'settings') return { models: { availableModels: MODELS, currentModelId: model } }
    const options = MODELS.map(({ modelId, ...about }) => ({ value: modelId, ...about }))
    return {
      configOptions: [{ id: 'brain', category: 'model', type: 'select', currentValue: model, options }],
    }
  }
  const tell = (sessionId, update) => send({ method: 'session/update', params: { sessionId, update } })

  const methods = {
    initialize: () => ({ protocolVersion: 1, authMethods: [{ id: 'login', name: 'hermes login' }] }),
    'session/new': () => {
      const sessionId = randomUUID()
      mkdirSync(sessions, { recursive: true })
      writeFileSync(join(sessions, sessionId), '')
      return { sessionId, ...offer() }
    },
    'session/load': ({ sessionId }) => {
      const file = join(sessions, sessionId)
      if (mode === 'locked') throw fail('Internal error', -32603, 'the sessions cannot be read')
      if (!existsSync(file)) throw fail('Resource not found', -32002, sessionId)
      // All that was said is told again before the answer.
      for (const line of readFileSync(file, 'utf8').split('\n')) if (line) tell(sessionId, JSON.parse(line))
      return offer()
    },
    'session/set_config_option': ({ configId, value }) => {
      if (mode !== 'settings' || configId !== 'brain') throw fail('Method not found', -32601)
      model = value
      return offer()
    },
    'session/set_model': ({ modelId }) => {
      if (mode) throw fail('Method not found', -32601)
      model = modelId
      return {}
    },
    'session/prompt': async ({ sessionId, prompt }) => {
      const text = prompt[0].text
      log('prompt', { text, more: prompt.slice(1).map((block) => block.text) })
      const said = []
      const remember = (sessionUpdate, words) => {
        const update = { sessionUpdate, content: { type: 'text', text: words } }
        appendFileSync(join(sessions, sessionId), `${JSON.stringify(update)}\n`)
      }
      remember('user_message_chunk', text)
      await turn((sessionUpdate, rest) => {
        if (sessionUpdate === 'agent_message_chunk') said.push(rest.content.text)
        tell(sessionId, { sessionUpdate, ...rest })
      })(text, sessionId)
      remember('agent_message_chunk', said.join(''))
      return { stopReason: 'end_turn' }
    },
  }

  const turn = (update) => async (text, sessionId) => {
    const say = (words) => update('agent_message_chunk', { content: { type: 'text', text: words } })
    const think = (words) => update('agent_thought_chunk', { content: { type: 'text', text: words } })
    const [, command, rest = ''] = /^\/(\w+) ?(.*)$/s.exec(text) ?? []
    const sayWords = async (words) => {
      for (const word of words.match(/\s*\S+/g) ?? []) {
        say(word)
        await sleep(PAUSE_MS)
      }
    }
    const choices = [
      { optionId: 'allow_once', name: 'Allow once', kind: 'allow_once' },
      { optionId: 'deny', name: 'Deny', kind: 'reject_once' },
    ]
    const askToRun = (options = choices) => {
      const toolCall = { toolCallId: randomUUID(), title: rest, kind: 'execute' }
      return ask('session/request_permission', { sessionId, toolCall, options })
    }
    const acts = {
      say: () => sayWords(rest),
      flood: async () => {
        const line = 'The cart keeps its totals in cents, and every line rounds once. '
        for (let sent = 0, piece = 0; sent < Number(rest); piece++) {
          const words = piece % 40 === 39 ? '\n\n' : line.slice((piece * 6) % 60, ((piece * 6) % 60) + 6)
          say(words)
          sent += words.length
          if (piece % 50 === 0) await sleep(1)
        }
        say('\nflood ends')
      },
      tool: async () => {
        const call = { toolCallId: randomUUID() }
        update('tool_call', { ...call, title: 'Read src/cart/totals.ts', kind: 'read', status: 'pending' })
        await sleep(150)
        update('tool_call_update', {
          ...call,
          status: 'in_progress',
          rawInput: { path: 'src/cart/totals.ts' },
        })
        await sleep(150)
        update('tool_call_update', { ...call, status: 'completed', rawOutput: 'export const total = 12' })
        await sayWords('The file has one line.')
      },
      run: async () => {
        const program = spawn('sleep', [rest], { detached: true, stdio: 'ignore' })
        say(String(program.pid))
        await new Promise((done) => program.on('exit', done))
      },
      print: () => {
        const text = 'The cart keeps its totals in cents.\n'
          .repeat(Number(rest) / 36)
          .padEnd(Number(rest), '.')
        const words = 'x'.repeat(120_000)
        const diff = { type: 'diff', path: '/shop/notes.txt', oldText: '', newText: words }
        const content = [diff, { type: 'content', content: { type: 'text', text } }]
        const call = { toolCallId: randomUUID(), status: 'completed', rawInput: { words }, content }
        // Some tools have it in fields, such as "stdout".
        update('tool_call_update', { ...call, rawOutput: text })
        update('tool_call_update', { ...call, toolCallId: randomUUID(), rawOutput: { stdout: text } })
      },
      ask: async () => {
        const { outcome } = await askToRun()
        log('answer', { outcome })
        await sayWords(`${outcome.optionId === 'deny' ? 'Denied' : 'Allowed'}: ${rest}`)
      },
      lapse: async () => {
        void askToRun().then(({ outcome }) => log('answer', { outcome }))
        await sayWords('Nobody answered.')
      },
      puzzle: async () => {
        const { outcome } = await askToRun([])
        await sayWords(`The answer was ${outcome.outcome}.`)
      },
      pester: async () => {
        let [refused, why] = [0, '']
        const hear = ({ message }) => {
          refused++
          why = message
          waiting.set('again', hear)
        }
        waiting.set('again', hear)
        const params = { sessionId, toolCall: { title: 'Again?' }, options: [{ optionId: 'deny' }] }
        for (let asked = 0; asked < Number(rest); asked++)
          send({ id: 'again', method: 'session/request_permission', params })
        // This one is refused as well, after all the others.
        await ask('fs/read_text_file', { path: '/etc/passwd' })
        say(`${refused} refused: ${why}`)
      },
      edit: async () => {
        const line = (at) => `const price${at} = ${at}\n`
        const oldText = Array.from({ length: 50_000 }, (_, at) => line(at)).join('')
        const newText = oldText.replace('price31000 = 31000', 'price31000 = 12')
        const edit = { toolCallId: randomUUID(), title: 'Edit prices.ts', kind: 'edit' }
        const content = [{ type: 'diff', path: '/shop/prices.ts', oldText, newText }]
        update('tool_call', { ...edit, status: 'pending', content })
        const toolCall = { toolCallId: edit.toolCallId }
        const params = { sessionId, toolCall, options: choices }
        const { outcome } = await ask('session/request_permission', params)
        const status = outcome.optionId === 'deny' ? 'failed' : 'completed'
        update('tool_call_update', { toolCallId: edit.toolCallId, status })
        await sayWords(`The edit has ${status}.`)
      },
      plan: async () => {
        const steps = ['Read the totals', 'Port them to cents', 'Run the tests']
        for (let done = 0; done <= steps.length; done += 3) {
          const statusOf = (index) =>
            index < done ? 'completed' : index === done ? 'in_progress' : 'pending'
          update('plan', { entries: steps.map((content, index) => ({ content, status: statusOf(index) })) })
          await sleep(100)
        }
      },
      late: async () => {
        await sleep(Number(rest))
        say('Sorry, that took a while.')
      },
      nonsense: async () => {
        process.stdout.write('Traceback (most recent call last):\n{"half": \n[]\nnull\n42\n')
        send({ id: 4711, result: 'nobody asked' })
        send({ method: 'session/update', params: null })
        update('agent_message_chunk', { content: 7 })
        update('tool_call', { title: 'without an id' })
        update('plan', { entries: 'none' })
        update('from_the_future', { anything: true })
        update('status', { status: 'closed' })
        await ask('fs/read_text_file', { path: '/etc/passwd' })
        await sayWords('Never mind.')
      },
      huge: async () => {
        say('x'.repeat(32 * 1024 * 1024))
        await sleep(60_000)
      },
      die: async () => {
        await sayWords('I was about to say')
        end(Number(rest))
      },
      refuse: () => {
        throw fail('Internal error', -32603, rest)
      },
    }
    if (acts[command]) return acts[command]()
    think('The operator said something. ')
    await sleep(PAUSE_MS)
    think('I repeat it.')
    await sayWords(`${model} heard: ${text}`)
    update('usage_update', { inputTokens: 1200, outputTokens: 34 + text.length })
  }

  const take = async ({ id, method, params, result, error }) => {
    if (method === undefined) {
      const hear = waiting.get(id)
      waiting.delete(id)
      hear?.(result ?? error)
      return
    }
    try {
      const act = methods[method]
      if (!act) throw fail(`Method not found: ${method}`, -32601)
      send({ id, result: await act(params) })
    } catch ({ code, message, data }) {
      send({ id, error: { code, message, data } })
    }
  }

  console.error('hermes (stand-in) talks over its standard streams')
  const lines = createInterface({ input: process.stdin })
  if (mode !== 'deaf') lines.on('line', (line) => void take(JSON.parse(line)))
  lines.on('close', () => end(0))
  return new Promise(() => {})
}
