// What tells the four tools apart: their options, and how their screens look to whoever watches them.

const RULE = '─'.repeat(60)
const SPINNER = [...'⠋⠙⠹⠸⠼⠴⠦⠧⠇⠏']

const title = (text) => `\x1b]0;${text}\x07`
const progress = (text) => `\x1b]9;${text}\x07`
const box = (input) => [RULE, `❯ ${input}`, RULE]

/**
 * Each look answers {signals, lines}: what goes out beside the screen, and the lines at the end of the screen.
 * `values` are the options that take a value, `switches` those that take none.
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
    },
    switches: [],
    unknownSession: (id) => `No conversation found with session ID: ${id}`,
    idle: (input) => ({
      signals: title('✳ Claude Code') + progress('4;0;'),
      lines: [...box(input), '  ? for shortcuts'],
    }),
    working: (input, tick) => ({
      signals: title(`${SPINNER[tick % 10]} Thinking`) + progress('4;3;'),
      lines: [`${'✻✶✳✢'[tick % 4]} Thinking… (esc to interrupt)`, ...box(input), '  esc to interrupt'],
    }),
    dialog: (question, tick) => ({
      signals: title(`${SPINNER[tick % 10]} Thinking`),
      lines: [RULE, question, '❯ 1. Yes', '  2. No', 'Enter to select · ↑/↓ to navigate · Esc to cancel'],
    }),
  },
  codex: {
    name: 'Codex',
    values: { '-m': 'model', '-c': 'config', '-a': 'permission' },
    switches: [],
    unknownSession: (id) => `ERROR: No saved session found with ID ${id}`,
    idle: (input) => ({ signals: title('project'), lines: ['', `› ${input}`, '', '  ? for shortcuts'] }),
    working: (input, tick) => ({
      signals: title(`${SPINNER[tick % 10]} project`),
      lines: [`• Working (${tick}s • esc to interrupt)`, '', `› ${input}`],
    }),
    dialog: (question) => ({
      signals: title('Action Required'),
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
    switches: [],
    unknownSession: (id) => `Error: session not found: ${id}`,
    idle: (input) => ({
      signals: title('grok') + progress('4;0;0'),
      lines: [`> ${input}`, 'Shift+Tab:mode  Ctrl+.:shortcuts'],
    }),
    working: (input, tick) => ({
      signals: title(`${SPINNER[tick % 10]} grok`) + progress('4;1;-1'),
      lines: [`${SPINNER[tick % 10]} Thinking [stop]`, `> ${input}`, 'Esc:cancel  Ctrl+.:shortcuts'],
    }),
    dialog: (question) => ({
      signals: title('Action Required'),
      lines: [
        question,
        ' ┃ 1 (●) Yes, proceed',
        ' ┃ 2 (○) No, reject',
        'Enter:select Ctrl+O:yolo Ctrl+C:cancel',
      ],
    }),
  },
  hermes: {
    name: 'Hermes',
    values: { '-r': 'resume', '--profile': 'profile', '-m': 'model', '-q': 'prompt' },
    switches: ['chat', '--tui', '--yolo'],
    unknownSession: (id) => `Session not found: ${id}`,
    idle: (input) => ({ signals: title('hermes'), lines: [`❯ ${input}`, 'Ready'] }),
    working: (input) => ({ signals: title('hermes'), lines: [`❯ ${input}`, 'Working · Ctrl+C cancel'] }),
    dialog: (question) => ({
      signals: title('⚠ hermes'),
      lines: [`Dangerous command: ${question}`, '❯ Allow once', '  Deny', '↑/↓ to select · Enter to confirm'],
    }),
  },
}

/** Answers to the questions that are asked without a terminal: the words of the command line, then the output. */
export const printed = {
  'codex --version': 'codex-cli 0.145.0',
  'hermes version': 'Hermes Agent v0.9.2',
  'codex debug models': 'model efforts\ngpt-large low medium high\ngpt-small low',
  'hermes profile list':
    'Profile        Model      Gateway\n───────        ─────      ───────\n◆ default      model-x    gw\n  research     model-y    gw',
  'claude --version': '2.1.220 (Claude Code)',
}
