/*
 * Judges from names and command lines whether a development server runs in a pane, and finds the
 * ports it may listen on. Ports come either from flags on the command line or from the output of
 * `lsof`; both ways end in portsOf, so a list made here is distinct, ascending and within the
 * valid range. composeServiceUrl relies on that order when it falls back to the first port.
 * Nothing here starts a process or keeps state.
 */
import type { HerdrForegroundProcess, HerdrServiceProjection } from '../../shared/ipc/records/herdr.ts'
import { bracketed } from './serve-status.ts'

type Processes = readonly HerdrForegroundProcess[]
export type Ports = NonNullable<HerdrServiceProjection['ports']>

const SHELLS = ['zsh', 'bash', 'sh', 'fish', 'dash', 'nu', 'pwsh', 'powershell']

/**
 * Tested against lower-cased text, so entries must be lower case. Without the g flag, test() keeps
 * no position between calls.
 */
const SERVERS = new RegExp(
  [
    'vite|next|next-server|webpack-dev-server|webpack|nuxt|astro|remix|express|fastify|hono|nestjs|uvicorn',
    'gunicorn|hypercorn|fastapi|flask|django|rails|puma|sidekiq|bun --hot|bun run dev|bun run start',
    'tsx watch|ts-node-dev|nodemon|http-server|serve -|parcel|esbuild --serve|deno run|wrangler',
    'miniflare|storybook|docusaurus',
  ].join('|'),
)
/** The second word anywhere behind the first. A pattern for both would look for hours in a long command line. */
const SERVER_WORDS = [
  ['node ', 'dev'],
  ['effect', 'http'],
] as const
const RUNTIME = /\b(node|bun|deno|python|python3|ruby|php)\b/
const SERVING = /\b(dev|start|serve|server)\b/

/** Where development servers usually listen; the first of these is the one to open. */
const PREFERRED_PORTS = [5173, 3000, 3001, 4173, 8080, 8000, 4000, 5000, 5174]

/** How likely a development server runs among these. */
export function interestLevel(processes: Processes = []): 'none' | 'weak' | 'strong' {
  // Shells go first, so a pane with a bare prompt gives 'none', whatever its pid.
  const programs = processes.filter((process) => !isShellProcess(process))
  if (programs.some(processLooksLikeServer)) return 'strong'
  return programs.some(({ pid }) => typeof pid === 'number') ? 'weak' : 'none'
}

/**
 * Looks at the last path segment of the first word: '/bin/zsh -l' gives 'zsh'. A login shell's
 * leading dash is dropped, so '-zsh' counts too.
 */
export function isShellProcess({ name = '', cmdline = '' }: HerdrForegroundProcess): boolean {
  const program = cmdline.trim().split(/\s/, 1)[0]!.split('/').at(-1)!
  return [name, program].some((candidate) => SHELLS.includes(candidate.toLowerCase().replace(/^-/, '')))
}

/**
 * A runtime alone is not enough: 'node server.js' fits by both 'node' and 'server', 'node
 * build.js' does not.
 */
function processLooksLikeServer({ name = '', cmdline = '' }: HerdrForegroundProcess): boolean {
  const words = `${name} ${cmdline}`.toLowerCase()
  return (
    SERVERS.test(words) ||
    SERVER_WORDS.some((pair) => standInOrder(words, pair)) ||
    (RUNTIME.test(words) && SERVING.test(words))
  )
}

/**
 * Compares the first place of one with the last place of the other, which is enough to know
 * whether any such order exists.
 */
const standInOrder = (words: string, [first, second]: readonly [string, string]) =>
  words.includes(first) && words.lastIndexOf(second) > words.indexOf(first)

/** The same text for processes that are the same. */
export function processIdentityKey(processes: Processes = []): string {
  // Sorting makes the key independent of the order of processes. Changes behind the first 120
  // characters of a command line do not alter it.
  return processes
    .map(({ pid = '', name = '', cmdline = '' }) => `${pid}|${name}|${cmdline.slice(0, 120)}`)
    .toSorted()
    .join('\n')
}

export function portsFromCmdlineHints(processes: Processes = []): Ports {
  // Finds 5173 in 'vite --port=5173' and 3000 in '-p 3000'. A number of six digits does not match
  // at all.
  const hints = processes.flatMap(({ cmdline = '' }) => [
    ...cmdline.matchAll(/(?:--port|-p)=?\s*(\d{2,5})\b/gi),
  ])
  return portsOf(hints.map(([, port]) => Number(port)))
}

const LISTENING = [/:(\d+)\s*\(LISTEN\)/, /\*:(\d+)/, /\[::\]:(\d+)/, /TCP\s+\S*:(\d+)/i]

/** What `lsof` tells of these processes. */
export function parseLsofListen(stdout: string, pids: readonly number[]): Ports {
  const lines = stdout.split('\n').filter((line) => line.includes('LISTEN'))
  return portsOf(
    lines.flatMap((line) => {
      // The second column of `lsof` is the pid; lines of other processes are skipped.
      if (!pids.includes(Number(line.trim().split(/\s+/)[1]))) return []
      const found = LISTENING.map((pattern) => line.match(pattern)).find(Boolean)
      return found ? [Number(found[1])] : []
    }),
  )
}

/**
 * Turns 3000, 80, 3000, 0 into 80 and 3000. NaN fails the comparison and drops out as well.
 */
function portsOf(numbers: readonly number[]): Ports {
  return [...new Set(numbers)]
    .filter((port) => port >= 1 && port <= 65_535)
    .toSorted((a, b) => a - b)
    .map((port) => ({ port, protocol: 'tcp' }))
}

/**
 * With 3001 and 5173 the result has 5173, which is preferred; with 6000 and 9000 it has 6000, the
 * lowest. No port or a blank host gives undefined.
 */
export function composeServiceUrl(hostBase: string | undefined, ports: Ports): string | undefined {
  const numbers = ports.map(({ port }) => port)
  const port = PREFERRED_PORTS.find((preferred) => numbers.includes(preferred)) ?? numbers[0]
  const host = hostBase?.trim()
  return host && port ? `http://${bracketed(host)}:${port}` : undefined
}
