/*
 * Runs the joined state schema in a real in-memory SQLite database and checks which writes it
 * takes and which it refuses. Each case gets its own database from installation(), filled with the
 * parent rows that later inserts refer to, and then calls helpers that write work records in the
 * order the foreign keys need: the head in work_events first, then the fact, command or
 * disposition that extends it. Accepted cases pass if nothing throws. Refused cases also name a
 * part of the expected error, so that a write stopped by another kind of rule does not count.
 */
import { describe, expect, onTestFinished, test } from 'vitest'
import { openConnection } from '../connection.ts'
import { STATE_SCHEMA_SQL } from './schema.ts'

type Row = Readonly<Record<string, string | number | null>>

/**
 * Gives 64 equal characters, the length of a SHA-256 in hex. A digit from 0 to 9 or a to f passes
 * the hash checks; 'A' is used below to fail them.
 */
const hash = (digit: string) => digit.repeat(64)
/**
 * Different digits stand for different seats, so a case that wants a conflict repeats the digit.
 */
const seat = (digit: string) => `seat_${hash(digit)}`
/**
 * The same place under two sets of column names: this one suits tasks, messages and artifacts, the
 * next one events and pending commands.
 */
const canvas = { canvas_name: 'factory', node_id: 'sink' }
const item = { item_canvas_name: 'factory', item_node_id: 'sink' }

/** A Ruvoded Center "home" that knows a "box", with one canvas generation, as the real writers leave it. */
function installation() {
  const database = openConnection(':memory:')
  // The hook also runs when the test fails. It belongs to the running test, so installation() must
  // be called inside a test body and not while the tables of cases are built.
  onTestFinished(() => database.close())
  database.exec(STATE_SCHEMA_SQL)
  // Column names and bound values both come from the row in key order, so they stay paired. A
  // column left out gets its default or NULL. Table and column names go into the SQL as they are,
  // so they must be fixed names.
  const insert = (table: string, row: Row) =>
    database
      .prepare(
        `INSERT INTO ${table} (${Object.keys(row).join(', ')}) VALUES (${Object.keys(row)
          .map(() => '?')
          .join(', ')})`,
      )
      .run(...Object.values(row))
  // Both ids must be registered before anything else, because the station tables refer to them by
  // foreign key.
  for (const installation_id of ['home', 'box']) {
    insert('station_known_installations', { installation_id, registered_at: 'now' })
  }
  insert('station_installation', { singleton: 1, installation_id: 'home', created_at: 'now' })
  // Values go by column position. The two NULLs are the fields of a Remote, which a command center
  // must leave empty.
  database.exec(
    `INSERT INTO station_configuration VALUES (1, 'command-center', 'local', NULL, NULL, 0, 'now')`,
  )
  // Generation '1' with hash 'a' is the pair that fact() names as its basis; change both places
  // together.
  database.exec(`INSERT INTO canvas_generations VALUES ('1', 'now', 'seed', '${hash('a')}', 1)`)
  // The document is for canvas 'factory', the one each item lies on by default. Without it a fact
  // with an authorial basis is refused.
  database.exec(
    `INSERT INTO canvas_generation_documents VALUES ('1', 'factory', '{}', '${hash('b')}', 'now')`,
  )

  // Writes the shared head of a work record. The change is spread last, so a case can override any
  // default column.
  const head = (from: string, to: string, seq: string, record_type: string, change: Row = {}) => {
    // A second record between the same two homes finds its sequence row already there, and OR
    // IGNORE skips that. It does not silence foreign key errors, so an unknown home still fails.
    database.exec(`INSERT OR IGNORE INTO work_event_sequences VALUES ('${from}', '${to}', '1')`)
    const row = {
      event_home: from,
      entity_home: to,
      seq,
      protocol: 'orlend/work/v2',
      record_type,
      item_kind: 'task',
      item_id: 'task-1',
      ...item,
      operation: 'task.create',
      content_sha256: hash('c'),
      origin_at: 'now',
      received_at: 'now',
      ...change,
    }
    insert('work_events', row)
  }
  // The change reaches the fact row only, while its head keeps the defaults. Facts run from home
  // to home, so fact('1') does not collide with command('1'), which runs from home to box.
  const fact = (seq: string, change: Row = {}) => {
    head('home', 'home', seq, 'fact')
    // An authorial basis fills just its own two columns. A case breaks it by clearing one of them
    // or by adding a column of another kind of basis.
    const basis = {
      basis_kind: 'authorial-intent',
      basis_authorial_generation: '1',
      basis_authorial_content_sha256: hash('a'),
    }
    insert('work_facts', {
      event_home: 'home',
      entity_home: 'home',
      seq,
      result_json: '{}',
      ...basis,
      ...change,
    })
  }
  // These columns tie a task, message or artifact to the fact that produced it, so fact(seq) has
  // to run first with the same number.
  const written = (seq: string) => ({
    entity_home: 'home',
    fact_event_home: 'home',
    fact_entity_home: 'home',
    fact_seq: seq,
    origin_at: 'now',
    received_at: 'now',
  })
  // Writes its own fact, so task('1') uses up sequence '1' and creates 'task-1'; a case that needs
  // one more fact must take '2'. The task starts as submitted and without a seat.
  const task = (seq: string, change: Row = {}) => {
    fact(seq)
    const times = { created_at: 'now', updated_at: 'now' }
    const row = { ...canvas, task_id: `task-${seq}`, ...written(seq), state: 'submitted', ...times }
    insert('work_tasks', { ...row, brief_message_id: 'brief', ...change })
  }
  // The item id follows the sequence, so that command('2') is about 'task-2' and agrees with what
  // pending('2') repeats.
  const command = (seq: string, operation = 'task.claim') => {
    head('home', 'box', seq, 'command', { operation, item_id: `task-${seq}` })
    insert('work_commands', { event_home: 'home', entity_home: 'box', seq, action_json: '{}' })
  }
  // Repeats the operation and item of the command with the same sequence, which a trigger
  // compares. The claim is for seat 1 each time, so two open ones conflict unless a case changes
  // the seat.
  const pending = (seq: string, change: Row = {}) => {
    const row = {
      event_home: 'home',
      entity_home: 'box',
      seq,
      operation: 'task.claim',
      item_kind: 'task',
      ...item,
    }
    const claim = { item_id: `task-${seq}`, claim_actor_seat_id: seat('1'), created_at: 'now' }
    insert('work_pending_commands', { ...row, ...claim, ...change })
  }
  /** The box answers a command of the home. */
  const disposition = (seq: string, command_seq: string, change: Row = {}) => {
    // The first number is the disposition's own place in the sequence from box to box; the second
    // names the command it answers. They are independent, so disposition('1', '2') is a first
    // answer to command 2.
    head('box', 'box', seq, 'disposition')
    // The hash 'c' is the content hash that head() gives a command by default, so the answer fits
    // the command's exact content.
    const answered = {
      command_event_home: 'home',
      command_entity_home: 'box',
      command_seq,
      command_sha256: hash('c'),
    }
    // A rejection is the default outcome. A case that wants an applied one must clear the reason
    // and message as well as set the status and the fact.
    const rejected = { status: 'rejected', rejection_reason: 'claim-contention', rejection_message: 'taken' }
    insert('work_dispositions', {
      event_home: 'box',
      entity_home: 'box',
      seq,
      ...answered,
      ...rejected,
      ...change,
    })
  }
  // Sets all resolution columns in one UPDATE. The number in 'by' is that of the disposition, not
  // of the command, and the status has to agree with the one stored there.
  const resolve = (seq: string, by: string, status = 'rejected') =>
    database.exec(
      `UPDATE work_pending_commands SET resolution_status = '${status}', resolution_event_home = 'box',
         resolution_entity_home = 'box', resolution_seq = '${by}', resolved_at = 'now' WHERE seq = '${seq}'`,
    )
  const run = (sql: string) => database.exec(sql)
  return { run, insert, head, fact, written, task, command, pending, disposition, resolve }
}

type Steps = (at: ReturnType<typeof installation>) => void

describe('accepts', () => {
  test.each<[string, Steps]>([
    ['a sequence of 32 digits', ({ fact }) => fact('9'.repeat(32))],
    [
      'a task that a seat claims and finishes',
      ({ task, run }) => {
        task('1')
        // State and seat change in one statement, because neither a working task without a seat
        // nor a submitted task with one passes the CHECK.
        run(`UPDATE work_tasks SET state = 'working', actor_seat_id = '${seat('1')}'`)
        // Finishing the task ends its hold on the seat, which is why the next line can insert a
        // second working task for seat 1.
        run(`UPDATE work_tasks SET state = 'completed'`)
        task('2', { state: 'working', actor_seat_id: seat('1') })
      },
    ],
    [
      'a claim after the one before it was answered',
      ({ command, pending, disposition, resolve }) => {
        command('1')
        pending('1')
        disposition('1', '1')
        // Once the first claim is resolved it no longer counts as open. Without this step
        // pending('2') would fail on UNIQUE, as in the case of two open claims below.
        resolve('1', '1')
        command('2')
        pending('2')
      },
    ],
    [
      'an artifact of a claimed task',
      ({ task, fact, insert, written }) => {
        task('1', { state: 'working', actor_seat_id: seat('1') })
        // The task already used fact 1, so the artifact rests on a fact of its own, and
        // written('2') points to it.
        fact('2')
        const link = {
          task_canvas_name: 'factory',
          task_node_id: 'sink',
          task_id: 'task-1',
          task_entity_home: 'home',
        }
        const artifact = { ...canvas, artifact_id: 'a', actor_seat_id: seat('1'), parts_json: '[]' }
        insert('work_artifacts', { ...artifact, ...written('2'), ...link })
      },
    ],
    [
      'a message in the inbox of the center',
      ({ fact, insert, written }) => {
        fact('1')
        const message = {
          message_id: 'm',
          position: 0,
          actor_seat_id: seat('1'),
          role: 'agent',
          parts_json: '[]',
        }
        insert('work_messages', { ...canvas, ...message, ...written('1') })
      },
    ],
    [
      'an update that writes the same installation id',
      ({ run }) => run('UPDATE station_known_installations SET installation_id = installation_id'),
    ],
    [
      'a local host and a remote one without a route yet',
      ({ run }) =>
        run(`INSERT INTO host_registry VALUES
        ('local', 'Here', 'local', NULL, NULL, NULL, NULL, NULL, 'local', NULL, NULL, 0),
        ('box', 'Box', 'remote', NULL, NULL, NULL, 15, 'hermes-1', 'hermes-1', NULL, NULL, 1),
        ('bare', 'Bare', 'remote', 'me@bare', '/key', 'system', 7, 'unused', NULL, NULL, NULL, 2)`),
    ],
  ])('%s', (_, steps) => steps(installation()))
})

describe('refuses', () => {
  // Fills the three columns before and the three after, so the argument must supply exactly six
  // values in table order.
  const remoteHost = (columns: string) => (at: ReturnType<typeof installation>) =>
    at.run(`INSERT INTO host_registry VALUES ('box', 'Box', 'remote', ${columns}, NULL, NULL, 1)`)

  // The third entry is searched for inside the error message. It is either SQLite's name for the
  // broken kind of constraint or the full text that a trigger raises.
  test.each<[string, Steps, string]>([
    ['sequence 0', ({ fact }) => fact('0'), 'CHECK'],
    ['a sequence with a leading zero', ({ fact }) => fact('01'), 'CHECK'],
    ['a sequence of 33 digits', ({ fact }) => fact('1'.repeat(33)), 'CHECK'],
    [
      'a hash in capitals',
      ({ head }) => head('home', 'home', '1', 'fact', { content_sha256: hash('A') }),
      'CHECK',
    ],
    ['a record of a stranger', ({ head }) => head('nobody', 'nobody', '1', 'fact'), 'FOREIGN KEY'],
    [
      'a fact whose head says something else',
      ({ fact, head, run }) => {
        fact('1')
        // The head of record 2 says disposition, while the row copied from fact 1 still carries
        // the record type 'fact'. The copy is made by hand because fact() would write a matching
        // head.
        head('home', 'home', '2', 'disposition')
        run(`INSERT INTO work_facts SELECT event_home, entity_home, '2', record_type, NULL, NULL, NULL, result_json,
          basis_kind, '1', basis_authorial_content_sha256, NULL, NULL, NULL, NULL, NULL, NULL FROM work_facts`)
      },
      'FOREIGN KEY',
    ],
    ['half a predecessor', ({ fact }) => fact('1', { predecessor_seq: '1' }), 'CHECK'],
    ['two bases', ({ fact }) => fact('1', { basis_projected_generation: '1' }), 'CHECK'],
    [
      'half a basis',
      ({ fact }) => fact('1', { basis_kind: 'command', basis_authorial_generation: null }),
      'CHECK',
    ],
    [
      'a basis without the canvas',
      ({ run, fact }) => {
        // The generation and its hash stay, so just the canvas document is gone when the fact is
        // written.
        run('DELETE FROM canvas_generation_documents')
        fact('1')
      },
      'authorial fact basis must resolve its exact sink canvas generation',
    ],
    [
      'a changed record',
      ({ fact, run }) => {
        fact('1')
        // The statement changes no value and is still refused, unlike the same kind of update on a
        // known installation, which is accepted above.
        run('UPDATE work_events SET seq = seq')
      },
      'work records are immutable',
    ],
    [
      'a removed fact',
      ({ fact, run }) => {
        fact('1')
        run('DELETE FROM work_facts')
      },
      'work fact records are immutable',
    ],
    [
      'losing the generation that a fact stands on',
      ({ fact, run }) => {
        fact('1')
        run('DELETE FROM canvas_generations')
      },
      'FOREIGN KEY',
    ],
    [
      'a rejection without a message',
      ({ command, disposition }) => {
        command('1')
        disposition('1', '1', { rejection_message: null })
      },
      'CHECK',
    ],
    [
      'an answer that applied some other command',
      ({ command, disposition, fact }) => {
        command('1')
        fact('1')
        // The only fact here runs from home to home and has an authorial basis, while the answer
        // names one from box to box. So no fact shows that this command was the one applied.
        const applied = { status: 'applied', rejection_reason: null, rejection_message: null, fact_seq: '1' }
        disposition('1', '1', {
          ...applied,
          fact_event_home: 'box',
          fact_entity_home: 'box',
          fact_sha256: hash('c'),
        })
      },
      'applied disposition fact must carry its exact command basis',
    ],
    [
      'a pending claim without a seat',
      ({ command, pending }) => {
        command('1')
        pending('1', { claim_actor_seat_id: null })
      },
      'CHECK',
    ],
    [
      'a pending command about another item',
      ({ command, pending }) => {
        command('1')
        // The command is about 'task-1', so the copied item id no longer agrees.
        pending('1', { item_id: 'task-9' })
      },
      'pending command metadata must match its Work command',
    ],
    [
      'two open claims of a seat',
      ({ command, pending }) => {
        // The two commands differ in sequence and task, so the shared seat is the only thing that
        // clashes.
        for (const seq of ['1', '2']) {
          command(seq)
          pending(seq)
        }
      },
      'UNIQUE',
    ],
    [
      'an answer to another command',
      ({ command, pending, disposition, resolve }) => {
        command('1')
        command('2')
        pending('1')
        // The box answers command 2, and the next line tries to close pending command 1 with that
        // answer.
        disposition('1', '2')
        resolve('1', '1')
      },
      'pending command resolution must reference its causal disposition',
    ],
    [
      'an answer with another outcome',
      ({ command, pending, disposition, resolve }) => {
        command('1')
        pending('1')
        disposition('1', '1')
        // The disposition was stored as rejected, so closing the command as applied contradicts
        // it.
        resolve('1', '1', 'applied')
      },
      'pending command resolution must reference its causal disposition',
    ],
    [
      'a second answer',
      ({ command, pending, disposition, resolve, run }) => {
        command('1')
        pending('1')
        disposition('1', '1')
        resolve('1', '1')
        // Even the time alone cannot change once an answer is recorded.
        run(`UPDATE work_pending_commands SET resolved_at = 'later'`)
      },
      'pending command resolution is immutable',
    ],
    ['a claimed task that waits', ({ task }) => task('1', { actor_seat_id: seat('1') }), 'CHECK'],
    ['a working task that nobody claimed', ({ task }) => task('1', { state: 'working' }), 'CHECK'],
    ['a claimant in the metadata', ({ task }) => task('1', { metadata_json: '{"claimedBy":null}' }), 'CHECK'],
    [
      'two active tasks of a seat',
      ({ task }) => {
        task('1', { state: 'working', actor_seat_id: seat('1') })
        // A task that waits for input still occupies its seat, and the other canvas name shows
        // that the limit holds across canvases.
        task('2', { state: 'input-required', actor_seat_id: seat('1'), canvas_name: 'other' })
      },
      'UNIQUE',
    ],
    [
      'another claimant',
      ({ task, run }) => {
        task('1', { state: 'working', actor_seat_id: seat('1') })
        // Clearing the seat counts as a change of claimant, even in the update that ends the task.
        run(`UPDATE work_tasks SET actor_seat_id = NULL, state = 'failed'`)
      },
      'work task actor seat is immutable after first claim',
    ],
    [
      'a task that moves unclaimed',
      ({ task, run }) => {
        task('1')
        // The home may change only together with the first claim, and this update sets no seat.
        run(`UPDATE work_tasks SET entity_home = 'box'`)
      },
      'work task home is immutable except for first claim adoption',
    ],
    [
      'a thread without its task',
      ({ fact, insert, written }) => {
        fact('1')
        const message = {
          parent_lane: 'task',
          item_id: 'task-9',
          message_id: 'm',
          position: 0,
          message_kind: 'brief',
        }
        insert('work_task_messages', {
          ...canvas,
          ...message,
          ...written('1'),
          role: 'user',
          parts_json: '[]',
        })
      },
      'work task message requires an exact same-home parent',
    ],
    [
      'an inbox on a machine that is no center',
      ({ run, fact, insert, written }) => {
        // With no configuration row the machine does not count as a center. The message itself is
        // the same one that is accepted above.
        run('DELETE FROM station_configuration')
        fact('1')
        const message = {
          message_id: 'm',
          position: 0,
          actor_seat_id: seat('1'),
          role: 'agent',
          parts_json: '[]',
        }
        insert('work_messages', { ...canvas, ...message, ...written('1') })
      },
      'work mailbox messages must be Ruvoded Center-homed',
    ],
    [
      'an artifact of a task that nobody claimed',
      ({ task, fact, insert, written }) => {
        // The task is left submitted and without a seat; that is the difference from the accepted
        // artifact case.
        task('1')
        fact('2')
        const link = {
          task_canvas_name: 'factory',
          task_node_id: 'sink',
          task_id: 'task-1',
          task_entity_home: 'home',
        }
        const artifact = { ...canvas, artifact_id: 'a', actor_seat_id: seat('1'), parts_json: '[]' }
        insert('work_artifacts', { ...artifact, ...written('2'), ...link })
      },
      'work artifact requires an exact claimed same-home task',
    ],

    [
      'another installation id',
      ({ run }) => run(`UPDATE station_installation SET installation_id = 'box'`),
      'local installation identity is immutable',
    ],
    [
      'a center with the fields of a Remote',
      ({ run }) => run(`UPDATE station_configuration SET agent_host_id = 'x'`),
      'CHECK',
    ],
    [
      'a Remote without its center',
      ({ run }) => run(`UPDATE station_configuration SET role = 'remote', agent_host_id = 'x'`),
      'CHECK',
    ],
    [
      'a kernel fact of a host',
      ({ run }) => run(`INSERT INTO station_status_facts VALUES ('kernel', 'box', '{}', 'now')`),
      'CHECK',
    ],
    [
      'a cursor at 0',
      ({ run }) => run(`INSERT INTO station_received_cursors VALUES ('box', 'box', '0', 'now')`),
      'CHECK',
    ],
    [
      'one installation under two hosts',
      ({ run }) =>
        run(`INSERT INTO station_fleet_targets VALUES ('a', 'box', 'now', 'now'), ('b', 'box', 'now', NULL)`),
      'UNIQUE',
    ],

    ['a host key policy without a route', remoteHost(`NULL, NULL, 'system', 1, NULL, NULL`), 'CHECK'],
    ['a remote host that can do nothing', remoteHost(`'me@box', NULL, NULL, NULL, NULL, NULL`), 'CHECK'],
    ['a Hermes key without Hermes', remoteHost(`'me@box', NULL, NULL, 7, 'h', 'h'`), 'CHECK'],
    ['Hermes without its key', remoteHost(`'me@box', NULL, NULL, 8, 'h', NULL`), 'CHECK'],
    [
      'removing the local host',
      ({ run }) => {
        run(`INSERT INTO host_registry VALUES
        ('local', 'Here', 'local', NULL, NULL, NULL, NULL, NULL, 'local', NULL, NULL, 0)`)
        run('DELETE FROM host_registry')
      },
      'the local host is immutable',
    ],
    [
      'a Box id with a letter that looks like a digit',
      ({ run }) =>
        run(
          `INSERT INTO box_resources VALUES ('bx_2345678l', NULL, 'b', NULL, 'ready', NULL, NULL, NULL, NULL, 'now')`,
        ),
      'CHECK',
    ],
    [
      'a 65th browser profile',
      ({ run }) =>
        run(`INSERT INTO browser_profiles
        WITH RECURSIVE n (i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 64)
        SELECT 'p' || i, NULL, 'now', NULL, i FROM n`),
      'browser profile limit reached',
    ],
    [
      'a canvas name in capitals',
      ({ run }) => run(`INSERT INTO factory_pause_canvases VALUES ('Main', 1, 1, 'now')`),
      'CHECK',
    ],
    [
      'pulses delivered to no list',
      ({ run }) =>
        run(
          `INSERT INTO kernel_debug_pulses VALUES (0, 'p', 1, 'c', 'n', NULL, 'timer', 's', '{}', 0, 'now')`,
        ),
      'CHECK',
    ],
    [
      'a timer of a host that looks like an option',
      ({ run }) =>
        run(`INSERT INTO scheduler_interval_state
        VALUES ('-x', 'c::n', 's', 60000, 'coalesce-latest', 1, '0', NULL, 'now')`),
      'CHECK',
    ],
    [
      'a canvas generation with a leading zero',
      ({ run }) => run(`INSERT INTO canvas_generations VALUES ('02', 'now', 'seed', '${hash('a')}', 0)`),
      'CHECK',
    ],
  ])('%s', (_, steps, message) => {
    // The database is built inside the callback, so an error during setup is caught here too and
    // has to match the expected text like any other.
    expect(() => steps(installation())).toThrow(message)
  })
})
