/*
 * Runs a small HTTP server on the loopback interface that answers coding agents by fixed rules
 * instead of a language model. Each request brings its whole conversation; the adapter chosen by
 * the end of its path reduces that to the last prompt and the results since then. The model turns
 * these into one step, a command or closing words, and the adapter puts the step into the shape
 * its API expects. Progress within a turn is read from the request alone, while the model
 * remembers across requests which prompts it heard, which tasks it left hanging and since when a
 * task fails.
 */
import { createServer } from 'node:http'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

/**
 * Stands in for the web services of the agents' models, so that the real tools run on this machine and do their tasks:
 * the Messages API (Claude Code), the Responses API (Codex) and Chat Completions (Grok), on one port.
 *
 * What the agent is told last decides. The first word of a task says what happens with it: "ask" asks the operator and
 * ends the turn, "hang" gets no answer any more, the first time, and "fail" only errors for a while; everything else is
 * done.
 */
export async function startModelService(): Promise<ModelService> {
  const model = new Model()
  // A request that breaks off or cannot be read ends in a destroyed connection, not in an
  // unhandled rejection.
  const server = createServer((request, response) => {
    answer(model, request, response).catch((error: Error) => response.destroy(error))
  })
  // Port 0 lets the system pick a free one, so the address can be read only once the server
  // listens.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  // These are the model's own array and set, not copies: they go on filling while the service
  // runs.
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    heard: model.heard,
    unanswered: model.unanswered,
    [Symbol.dispose]: () => {
      // Requests left in silence are still open, and close() by itself does not end them.
      server.closeAllConnections()
      server.close()
    },
  }
}

export interface ModelService extends Disposable {
  readonly url: string
  /** Every prompt of an agent, as the tools passed it on. */
  readonly heard: readonly string[]
  /** Tasks that got no answer the first time. */
  readonly unanswered: ReadonlySet<string>
}

/** A turn so far: what the user said last, and the results of the commands that were run for it. */
interface Turn {
  readonly prompt: string
  /**
   * Only their number counts for the next step, not what they say.
   */
  readonly results: readonly string[]
}

/**
 * The two plain strings carry nothing an adapter could send; answer() tells them apart by their
 * being strings.
 */
type Step = { readonly text: string } | { readonly command: string } | 'silence' | 'failure'

/**
 * Marks the place in a list of commands where the answers stop. It differs from undefined, which
 * means that the list is finished.
 */
const SILENCE = ''
/** As models like to end. No tool's dialog must be seen in it. */
const LAST_WORDS = 'Done. Do you want to merge it now, or would you like to see it first? [y/n] yes'
/** The tools try again for some seconds by themselves. */
const FAILURE_MS = 20_000

/**
 * "[factory claim] task t7: ask 3" gives the id "t7" and the kind "ask". Without such a line the
 * kind is undefined, and the turn ends at once with the last words.
 */
function claimIn(prompt: string) {
  const [, id = '', kind] = /\[factory claim\] task (\w+): (\w+)/.exec(prompt) ?? []
  return { id, kind }
}

class Model {
  readonly heard: string[] = []
  readonly unanswered = new Set<string>()
  /**
   * When each task failed first, by its id. Entries stay, so a task whose time is over does not
   * begin to fail again.
   */
  readonly #failingSince = new Map<string, number>()

  next({ prompt, results }: Turn): Step {
    // Comes before the prompt is noted: attempts that fail do not appear in `heard`.
    if (this.#fails(claimIn(prompt))) return 'failure'
    // Later requests of a turn repeat its prompt, so it is noted only while there are no results.
    if (results.length === 0) this.heard.push(prompt)
    // The number of results is the index of the next command. For "do" no result gives the
    // onboarding, one gives the update to completed, and two lead past the end, to the last words.
    const command = this.#commandsFor(prompt)[results.length]
    if (command === SILENCE) {
      // From here on #commandsFor gives this task the ordinary list. When the same request comes
      // again with its one result, it gets the update to completed in place of the silence.
      this.unanswered.add(claimIn(prompt).id)
      return 'silence'
    }
    return command === undefined ? { text: LAST_WORDS } : { command }
  }

  #fails({ id, kind }: ReturnType<typeof claimIn>): boolean {
    if (kind !== 'fail') return false
    const since = this.#failingSince.get(id) ?? Date.now()
    this.#failingSince.set(id, since)
    return Date.now() - since < FAILURE_MS
  }

  #commandsFor(prompt: string): readonly string[] {
    const settle = (id: string) => `orlend tasks update --target q --task ${id} --state completed`
    // Finds the question that "ask" has sent, quoted in the operator's answer: "What about task
    // t7?" settles t7. This is looked for before a claim, and the last such question in the prompt
    // wins.
    const [, answered] = /\[operator answer\][^]*\btask (\w+)\?/.exec(prompt) ?? []
    if (answered) return [settle(answered)]
    const { id, kind } = claimIn(prompt)
    if (kind === 'ask') return [`orlend escalate --target ask --brief "What about task ${id}?"`]
    if (kind === 'hang' && !this.unanswered.has(id)) return ['orlend onboard', SILENCE]
    return kind ? ['orlend onboard', settle(id)] : []
  }
}

async function answer(model: Model, request: IncomingMessage, response: ServerResponse): Promise<void> {
  let text = ''
  // Decoding in the stream keeps a character whole when its bytes arrive in two pieces.
  for await (const piece of request.setEncoding('utf8')) text += piece
  const path = request.url!.split('?', 1)[0]!
  const api = APIS.find(([end]) => path.endsWith(end))?.[1]
  const body: Body = api && text ? JSON.parse(text) : {}
  let step: Step | undefined
  // Keeps the step for the checks below. For silence and failure the adapter gets an empty text,
  // so that it can finish, and what it builds is thrown away. If the adapter never calls this, as
  // for titles, the step stays undefined and the answer goes out.
  const next = (turn: Turn) => {
    step = model.next(turn)
    return typeof step === 'string' ? { text: '' } : step
  }
  // Any path without an adapter gets a list of models.
  const answered = api?.(body, next) ?? { data: [{ id: 'grok-4.6', object: 'model' }] }
  // The response is left open without a byte, until the client gives up or the service is
  // disposed.
  if (step === 'silence') return
  if (step === 'failure') return refuse(response)
  // An array is a stream of events, anything else a single JSON answer.
  if (!Array.isArray(answered))
    return void response.setHeader('content-type', 'application/json').end(JSON.stringify(answered))
  response.writeHead(200, { 'content-type': 'text/event-stream' })
  for (const event of answered) {
    // Chunks of Chat Completions have no type and go out as data alone.
    if ('type' in event) response.write(`event: ${event.type}\n`)
    response.write(`data: ${JSON.stringify(event)}\n\n`)
  }
  response.end(path.endsWith('/completions') ? 'data: [DONE]\n\n' : '')
}

/** In words that no rule for the screens knows. */
function refuse(response: ServerResponse): void {
  const error = { type: 'full_moon', message: 'The moon is full' }
  response.writeHead(418, { 'content-type': 'application/json', 'x-should-retry': 'false' })
  response.end(JSON.stringify({ type: 'error', error }))
}

// As far as the tools need it, each service says the same in words of its own.
type Body = any
type Events = readonly object[]
type Said = Exclude<Step, string>
/**
 * Calls `next` at most once for a request: a second call could note the prompt twice.
 */
type Api = (body: Body, next: (turn: Turn) => Said) => object | Events

let ids = 0
const newId = (kind: string) => `${kind}_${Date.now()}${++ids}`
/**
 * Takes a plain string or a list of parts. Reminders that a tool adds by itself are blanked, so
 * they are not taken for the user's words; parts without text count as empty.
 */
const textOf = (content: Body): string =>
  typeof content === 'string'
    ? content
    : (content ?? [])
        .map((part: Body) => (part.text?.startsWith('<system-reminder>') ? '' : (part.text ?? '')))
        .join('\n')

const messages: Api = ({ messages: all, tools, stream, model }, next) => {
  const isResult = (message: Body) =>
    Array.isArray(message.content) && message.content.some((part: Body) => part.type === 'tool_result')
  // This API sends results in the role of the user too, so they must be passed over to find the
  // prompt. With a prompt, a tool call and its result, the prompt is at 0 and one result follows.
  const at = all.findLastIndex((message: Body) => message.role === 'user' && !isResult(message))
  const results = all
    .slice(at + 1)
    .filter(isResult)
    .map((message: Body) => JSON.stringify(message.content))
  // What has no tools wants a title.
  const canRun = tools?.some(({ name }: Body) => name === 'Bash')
  // Titles go past the model and leave `heard` as it is.
  const step = canRun ? next({ prompt: textOf(all[at].content), results }) : { text: '{"title":"A title"}' }
  const block =
    'command' in step
      ? {
          type: 'tool_use',
          id: newId('toolu'),
          name: 'Bash',
          input: { command: step.command, description: 'Run a command' },
        }
      : { type: 'text', text: step.text }
  const usage = { input_tokens: 100, output_tokens: 10 }
  const stop_reason = 'command' in step ? 'tool_use' : 'end_turn'
  const message = { id: newId('msg'), type: 'message', role: 'assistant', model, stop_sequence: null, usage }
  if (!stream) return { ...message, content: [block], stop_reason }
  const delta =
    'command' in step
      ? { type: 'input_json_delta', partial_json: JSON.stringify(block.input) }
      : { type: 'text_delta', text: step.text }
  // The block opens empty because the client appends the delta to it; with its content here
  // already, that would arrive twice.
  const empty = 'command' in step ? { ...block, input: {} } : { type: 'text', text: '' }
  return [
    { type: 'message_start', message: { ...message, content: [], stop_reason: null } },
    { type: 'content_block_start', index: 0, content_block: empty },
    { type: 'content_block_delta', index: 0, delta },
    { type: 'content_block_stop', index: 0 },
    { type: 'message_delta', delta: { stop_reason, stop_sequence: null }, usage: { output_tokens: 10 } },
    { type: 'message_stop' },
  ]
}

const responses: Api = ({ input, tools = [] }, next) => {
  // The surroundings and instructions that Codex adds also come as the user and are not the
  // prompt.
  const at = input.findLastIndex(
    (item: Body) =>
      item.role === 'user' && !/^<(environment_context|user_instructions)/.test(textOf(item.content)),
  )
  const prompt = textOf(input[at].content)
  // The ending fits the outputs of both kinds of call made below, so the count is right for
  // either.
  const results = input
    .slice(at + 1)
    .flatMap((item: Body) => (item.type.endsWith('call_output') ? [JSON.stringify(item.output)] : []))
  const step = prompt.startsWith('Generate a concise') ? { text: 'A title' } : next({ prompt, results })
  const names = tools.map((tool: Body) => tool.name ?? tool.type)
  const outside = { sandbox_permissions: 'require_escalated', justification: 'Needed' }
  const call = { call_id: newId('call'), status: 'completed' }
  // Where the tools include "exec", the command travels inside a line of JavaScript; otherwise as
  // JSON arguments of a function. Stringifying keeps the quotes within a command intact in both.
  const item =
    'text' in step
      ? {
          type: 'message',
          id: newId('msg'),
          role: 'assistant',
          status: 'completed',
          content: [{ type: 'output_text', text: step.text, annotations: [] }],
        }
      : names.includes('exec')
        ? {
            ...call,
            type: 'custom_tool_call',
            id: newId('ctc'),
            name: 'exec',
            input: `text(JSON.stringify(await tools.exec_command(${JSON.stringify({ cmd: step.command, ...outside })})))`,
          }
        : {
            ...call,
            type: 'function_call',
            id: newId('fc'),
            name: 'exec_command',
            arguments: JSON.stringify({ cmd: step.command, ...outside }),
          }
  const usage = {
    input_tokens: 100,
    input_tokens_details: { cached_tokens: 0 },
    output_tokens: 10,
    output_tokens_details: { reasoning_tokens: 0 },
    total_tokens: 110,
  }
  const id = newId('resp')
  return [
    { type: 'response.created', response: { id, status: 'in_progress', output: [] } },
    { type: 'response.output_item.added', output_index: 0, item },
    { type: 'response.output_item.done', output_index: 0, item },
    { type: 'response.completed', response: { id, status: 'completed', output: [item], usage } },
  ]
}

const completions: Api = ({ messages: all, tools = [], stream, model }, next) => {
  const at = all.findLastIndex(({ role }: Body) => role === 'user')
  const results = all
    .slice(at + 1)
    .flatMap(({ role, content }: Body) => (role === 'tool' ? [textOf(content)] : []))
  const prompt = textOf(all[at].content)
  const names = tools.map((tool: Body) => tool.function?.name ?? tool.name)
  // The first of these names that the request offers is used for the call. With none of them the
  // request gets a title and does not reach the model.
  const shell = ['run_terminal_cmd', 'run_terminal_command', 'bash', 'shell'].find((name) =>
    names.includes(name),
  )
  // The tool also asks for titles and summaries of its own.
  const step =
    shell && !prompt.startsWith('<system-reminder>') ? next({ prompt, results }) : { text: 'A title' }
  const call =
    'command' in step
      ? [
          {
            index: 0,
            id: newId('call'),
            type: 'function',
            function: {
              name: shell,
              arguments: JSON.stringify({ command: step.command, description: 'Run a command' }),
            },
          },
        ]
      : undefined
  const message = {
    role: 'assistant',
    content: 'text' in step ? step.text : '',
    ...(call && { tool_calls: call }),
  }
  const finish_reason = call ? 'tool_calls' : 'stop'
  const head = { id: newId('chat'), created: Math.floor(Date.now() / 1000), model }
  const usage = { prompt_tokens: 100, completion_tokens: 10, total_tokens: 110 }
  if (!stream)
    return { ...head, object: 'chat.completion', choices: [{ index: 0, message, finish_reason }], usage }
  const chunk = { ...head, object: 'chat.completion.chunk' }
  // The whole message fits in one delta; the reason for the end and the usage follow in a chunk of
  // their own.
  return [
    { ...chunk, choices: [{ index: 0, delta: message, finish_reason: null }] },
    { ...chunk, choices: [{ index: 0, delta: {}, finish_reason }], usage },
  ]
}

/**
 * Compared with the end of the path, so a prefix does not matter. No entry is the ending of
 * another, which leaves their order free.
 */
const APIS: readonly (readonly [path: string, api: Api])[] = [
  ['/count_tokens', () => ({ input_tokens: 1000 })],
  ['/messages', messages],
  ['/responses', responses],
  ['/chat/completions', completions],
]
