// What tells the four tools apart: their options, and how their screens look to whoever watches them.

const RULE = '─'.repeat(60)
const SPINNER = [...'⠋⠙⠹⠸⠼⠴⠦⠧⠇⠏']
/** Where a tool has its cursor. Whoever types for it looks there. */
export const CURSOR = '\0'

const title = (text) => `\x1b]0;${text}\x07`
const progress = (text) => `\x1b]9;${text}\x07`
/** The field for prompts, with the cursor behind what stands in it. Long texts are only counted. */
const field = (sign, indent, input) =>
  `${input.length > 1000 ? `[Pasted Content ${input.length} chars]` : input}${CURSOR}`
    .split('\n')
    .map((line, row) => (row === 0 ? sign : indent) + line)
const box = (input) => [RULE, ...field('❯ ', '  ', input), RULE]
const codexField = (input) =>
  input ? field('› ', '  ', input) : [`› ${CURSOR}\x1b[2mAsk Codex to do anything\x1b[22m`]
const grokField = (input) => field('  │ ❯ ', '  │   ', input)
const menu = (sign, options, picked) =>
  options.map((option, row) => ` ${row === picked ? sign : ' '} ${option}`)

/**
 * Each look answers {signals, lines}: what goes out beside the screen, and the lines at the end of the screen.
 * `values` are the options that take a value, `switches` those that take none. `trust` is the question with which the
 * tool begins in a folder that it does not know: `yes` is the row of its menu that lets it in, and `keys` pick a row.
 */
export const tools = {
  claude: {
    name: 'Claude Code',
    values: {
      '--resume': 'resume',
      '--session-id': 'pin',
      '--model': 'model',
      '--effort': 'effort',
      '--permission-mode': 'permission',
      '--append-system-prompt': 'system',
      '--system-prompt-snapshot': 'snapshot',
    },
    switches: [],
    unknownSession: (id) => `No conversation found with session ID: ${id}`,
    trust: {
      yes: 1,
      keys: {},
      look: (folder, picked) => ({
        signals: '',
        lines: [
          RULE,
          ' Trust this folder?',
          '',
          ` ${folder}`,
          '',
          ...menu('❯', ['No, exit', 'Yes, I trust this folder'], picked),
          '',
          ' enter to confirm · esc to cancel',
        ],
      }),
      refused: "Claude Code didn't start because this folder isn't trusted.",
    },
    idle: (input) => ({
      signals: title('✳ Claude Code') + progress('4;0;'),
      lines: [...box(input), '  ? for shortcuts'],
    }),
    working: (input, tick) => ({
      signals: title(`${'◐◑'[(tick >> 3) % 2]} A title`) + progress('4;3;'),
      lines: [`${'✻✶✳✢'[tick % 4]} Thinking…`, ...box(input), '  esc to interrupt'],
    }),
    dialog: (question, tick) => ({
      signals: title(`${'◐◑'[(tick >> 3) % 2]} A title`),
      lines: [RULE, question, '❯ 1. Yes', '  2. No', 'Enter to select · ↑/↓ to navigate · Esc to cancel'],
    }),
  },
  codex: {
    name: 'Codex',
    values: { '-m': 'model', '-c': 'config', '-a': 'permission' },
    switches: [],
    unknownSession: (id) => `ERROR: No saved session found with ID ${id}`,
    trust: {
      yes: 0,
      keys: { 1: 0, 2: 1 },
      look: (folder, picked) => ({
        signals: '',
        lines: [
          '  Folder access',
          `  ${folder}`,
          '',
          '  Trust this folder? Codex can read, edit, and run files here.',
          '',
          ...menu('›', ['1. Trust and continue', '2. Back to Agent Command Center'], picked),
          '',
          '  enter continue · esc back · ^c quit',
        ],
      }),
      refused: '',
    },
    idle: (input) => ({
      signals: title('project'),
      lines: ['', ...codexField(input), '', '  ? for shortcuts'],
    }),
    working: (input, tick) => ({
      signals: title(`${SPINNER[tick % 10]} project`),
      lines: [`• Working (${tick}s • esc to interrupt)`, '', ...codexField(input), '', '  ? for shortcuts'],
    }),
    dialog: (question) => ({
      signals: title('[ . ] Action Required | project'),
      lines: [question, '› 1. Yes, proceed (y)', '  2. No (esc)', 'Press enter to confirm or esc to cancel'],
    }),
  },
  grok: {
    name: 'Grok',
    values: {
      '-r': 'resume',
      '--session-id': 'pin',
      '-m': 'model',
      '--reasoning-effort': 'effort',
      '--permission-mode': 'permission',
      '--rules': 'system',
      '--agent': 'agent',
    },
    switches: ['--no-leader'],
    unknownSession: (id) => `Error: session not found: ${id}`,
    trust: {
      yes: 0,
      keys: { y: 0, n: 1 },
      look: (folder) => ({
        signals: title('grok'),
        lines: [
          '          Do you trust the contents of this directory?',
          `          ${folder}`,
          '          Yes, proceed                 y',
          '          No, quit                     n',
        ],
      }),
      refused: '',
    },
    idle: (input) => ({
      signals: title('grok') + progress('4;0;0'),
      lines: [...grokField(input), '  Shift+Tab:mode  │  Ctrl+x:shortcuts'],
    }),
    working: (input, tick) => ({
      signals: title(`${SPINNER[tick % 10]} - Waiting for response… - grok`) + progress('4;1;-1'),
      lines: [
        `${SPINNER[tick % 10]} Thinking [stop]`,
        ...grokField(input),
        '  Shift+Tab:mode  │  Ctrl+c:cancel  │  Ctrl+x:shortcuts',
      ],
    }),
    dialog: (question) => ({
      signals: title('⚠ Action Required - grok'),
      lines: [question, '  ┃  1 (●) Yes, proceed', '  ┃  2 (○) No, reject', '  1/2:select  │  Ctrl+c:cancel'],
    }),
  },
  hermes: {
    name: 'Hermes',
    values: { '-r': 'resume', '--profile': 'profile', '-m': 'model', '-q': 'prompt' },
    switches: ['chat', '--tui', '--yolo'],
    unknownSession: (id) => `Session not found: ${id}`,
    idle: (input) => ({ signals: title('hermes'), lines: [...field('❯ ', '  ', input), 'Ready'] }),
    working: (input) => ({
      signals: title('hermes'),
      lines: [...field('❯ ', '  ', input), 'Working · Ctrl+C cancel'],
    }),
    dialog: (question) => ({
      signals: title('⚠ hermes'),
      lines: [`Dangerous command: ${question}`, '❯ Allow once', '  Deny', '↑/↓ to select · Enter to confirm'],
    }),
  },
}

/** Answers to the questions that are asked without a terminal: the words of the command line, then the output. */
export const printed = {
  'codex --version': 'codex-cli 0.177.4',
  'hermes version': 'Hermes Agent v0.9.2',
  'codex debug models': 'model efforts\ngpt-large low medium high\ngpt-small low',
  'hermes profile list':
    'Profile        Model      Gateway\n───────        ─────      ───────\n◆ default      model-x    gw\n  research     model-y    gw',
  'claude --version': '2.1.358 (Claude Code)',
  'claude --help': 'Usage: claude [options]\n  --system-prompt-snapshot <on|off>',
  'grok --help': 'Usage: grok [OPTIONS]\n  --leader-socket <PATH>',
}
