/*
 * Translates rows of the doctor report into plain words: what the thing is called, what is wrong
 * and what helps. findingOf looks the row up by its id in ROWS, picks the text to judge, and takes
 * the first pattern that fits, with the patterns of ANYWHERE tried before those of the row.
 * Because the first match wins, the order inside each table is part of its meaning: narrow
 * patterns stand above wide ones, and a catch-all stands last. A row or a text that no table knows
 * still yields a finding, with its own words as the reason.
 */
import type { DoctorResult } from '../../../../shared/ipc/records/application.ts'

/** A row of the doctor report as the operator reads it. */
export interface Finding {
  /**
   * The name from ROWS, or the row's own label where its id is unknown there.
   */
  readonly name: string
  readonly status: DoctorResult['status']
  /** Empty when all is well. */
  readonly reason: string
  /**
   * Empty together with `reason` when the row counts as ok.
   */
  readonly advice: string
}

/** What a row may say, what that means, and what helps. The first that fits counts. */
type Trouble = readonly [says: RegExp, reason: string, advice: string]

const START_AGAIN = 'Quit the application and start it again.'

/**
 * These are tried first for every row that gets as far as the tables. Were they tried last, a
 * catch-all such as the /./ of Codex would take "gave no answer within 25 seconds" and say that
 * Codex does not start. The first pattern is anchored, so it fits only where the text begins with
 * these words.
 */
const ANYWHERE: readonly Trouble[] = [
  [/^gave no answer within/, 'It gave no answer in time.', 'Check again when the machine has less to do.'],
  [
    /has locked the database|database is (?:locked|busy)/,
    'Another program has locked the database. Nothing is saved until it lets go.',
    'Close the program that has the database open.',
  ],
]

/**
 * Shared by the rows for settings and station, so that both say the same about a missing service.
 */
const NO_SERVICE: Trouble = [
  /prefers? supervised|supervised preferred but/,
  'It is meant to run as a service, and does not.',
  'Install the service, or switch off "Prefer supervised runtime" above.',
]

/**
 * Keyed by the id of the doctor row. An entry without `troubles` only gives a better name; its
 * texts are judged by ANYWHERE alone. In "remote-hosts" the pattern for both missing tools has to
 * stay above the two for one tool, or /missing herdr/ would win and Hermes would go unmentioned.
 * There "herdr: it ended with 2 · local: hermes 0.9" fits /herdr: / but not /hermes: /, since a
 * version follows without a colon.
 */
const ROWS: { readonly [id: string]: { readonly name: string; readonly troubles?: readonly Trouble[] } } = {
  folder: { name: 'Folders' },
  tavik: {
    name: 'Skill packs',
    troubles: [
      [
        /missing/,
        'Tavik is not installed.',
        'You need it only to build skill packs. Agents work without it.',
      ],
    ],
  },
  codex: {
    name: 'Codex',
    troubles: [
      [/ENOENT|not found/, 'Codex is not installed.', 'Install it if you want agents that run Codex.'],
      [/./, 'Codex does not start.', 'Run "codex --version" in a terminal to see why.'],
    ],
  },
  canvases: {
    name: 'Canvases',
    troubles: [
      [/is damaged/, 'A canvas was damaged on the disk.', 'Open it: it says what can be done.'],
      [
        /./,
        'The canvases cannot be read.',
        'Export a backup under "Advanced", quit, and put it in the place of the database.',
      ],
    ],
  },
  snapshots: {
    name: 'Hermes',
    troubles: [
      [/not refreshed yet/, 'Hermes has not answered yet.', 'Check again in a minute.'],
      [/./, 'Hermes does not answer.', 'Install it if you want its agents on a canvas.'],
    ],
  },
  kernel: { name: 'Factory' },
  'region-rollup': { name: 'Regions' },
  usage: {
    name: 'Usage',
    troubles: [
      [
        /not on PATH/,
        'codexbar is not installed.',
        'Install it to see at the top what your agents have used.',
      ],
    ],
  },
  'browser-profiles': {
    name: 'Browser profiles',
    troubles: [[/wipe/, 'A profile was not wholly deleted.', START_AGAIN]],
  },
  'browser-readiness': {
    name: 'Web pages for agents',
    troubles: [
      [
        /review .* is not in force/,
        'Agents cannot use web pages: the review that came with this version is not in force.',
        'Install the newest version, and see whether the date of this machine is right.',
      ],
      [/./, 'Agents cannot open web pages here.', START_AGAIN],
    ],
  },
  settings: { name: 'Settings', troubles: [NO_SERVICE] },
  backups: {
    name: 'Backups',
    troubles: [
      [
        /disk is too full|no space left/,
        'The disk has no room for a backup.',
        'Make room. It is tried again every hour.',
      ],
      [/is damaged/, 'The database is damaged.', 'The command bar says what can be done, under "notify".'],
      [/./, 'No backup could be made.', 'It is tried again every hour. The log says what went wrong.'],
    ],
  },
  'remote-hosts': {
    name: 'Machines and tools',
    troubles: [
      [/OpenSSH client/, 'Without ssh no other machine can be reached.', 'Install the OpenSSH client.'],
      [
        /missing herdr[^]*missing hermes/,
        'herdr and Hermes are not installed here.',
        'Install them if you want to use them.',
      ],
      [/missing herdr/, 'herdr is not installed here.', 'Install it if you want its panes on a canvas.'],
      [/missing hermes/, 'Hermes is not installed here.', 'Install it if you want its agents on a canvas.'],
      [/herdr: /, 'herdr does not start.', 'Run "herdr --version" in a terminal to see why.'],
      [/hermes: /, 'Hermes does not start.', 'Run "hermes --version" in a terminal to see why.'],
    ],
  },
  terminal: {
    name: 'Terminals',
    troubles: [
      [/control socket is missing/, 'Other machines cannot reach the terminals here.', START_AGAIN],
      [/./, 'No terminal could be started, and so no agent.', 'Close some programs and check again.'],
    ],
  },
  station: {
    name: 'Work with other machines',
    troubles: [
      [
        /configuration absent/,
        'This machine has no role yet.',
        'Set it up as a Ruvoded Center, or enroll it from an existing one.',
      ],
      [/database unavailable/, 'The database does not answer.', START_AGAIN],
      [/work control not ready/, 'Agents cannot reach their tasks.', START_AGAIN],
      [/simulation degraded|kernel fault/, 'The factory stands still.', START_AGAIN],
      [
        /session disconnected/,
        'The Ruvoded Center is not connected.',
        'It connects by itself as soon as it reaches this machine.',
      ],
      [
        /projection absent/,
        'No canvas has come from the Ruvoded Center yet.',
        'Look there whether it reaches this machine.',
      ],
      [
        /orphaned armed/,
        'A region that is gone is still armed.',
        'Disarm it in the command bar, under "notify".',
      ],
      NO_SERVICE,
    ],
  },
}

/** Two rows tell much that is no trouble. What is one stands in a field of its own. */
const troubleIn = ({ metadata }: DoctorResult) => metadata?.['trouble'] as string | undefined

/**
 * Settles the rows that are well first, then passes on what other machines report, and only then
 * consults the tables. The status of a row in trouble is handed on unchanged.
 */
export function findingOf(row: DoctorResult): Finding {
  const { id, label, status, detail } = row
  // An id that ROWS does not know gets the label and no patterns of its own.
  const { name = label, troubles = [] } = ROWS[id] ?? {}
  const trouble = troubleIn(row)
  // For a station only an empty string means that all is well. With the field absent the row goes
  // on, and its detail is judged instead.
  if (status === 'ok' || (id === 'station' && trouble === '')) {
    return { name, status: 'ok', reason: '', advice: '' }
  }
  // A trouble here is shown word for word, as in "box: no route", even if the detail also says
  // that a local tool is missing. Without one the row goes on to the tables, which judge the
  // detail.
  if (id === 'remote-hosts' && trouble) {
    return {
      name,
      status,
      reason: trouble,
      advice: 'Open the fleet at the top: it says what each of them needs.',
    }
  }
  // The trouble is preferred because the detail may also tell what is no trouble. An empty or
  // absent one falls back to the detail.
  const said = trouble || detail
  // The fallback has the shape of a Trouble so that it can be taken apart the same way: "out of
  // tea" under an unknown id becomes its own reason, with the advice to start again.
  const [, reason, advice] = [...ANYWHERE, ...troubles].find(([says]) => says.test(said)) ?? [
    /./,
    said,
    START_AGAIN,
  ]
  return { name, status, reason, advice }
}
