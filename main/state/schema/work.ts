/**
 * Builds the SQL for a log of work records and for the item tables whose rows name the fact that
 * last wrote them. A record is a head in work_events plus a body in work_commands, work_facts or
 * work_dispositions. Say home A sends command (A, B, '1') to home B: B stores a fact such as (B,
 * B, '7') with that command as its basis, then an applied disposition (B, B, '8') naming both.
 * Foreign keys and triggers demand that order. SQLite lets a CHECK pass when it yields NULL, so
 * optional columns share these helpers with required ones.
 */
const text = (column: string, longest: number) => `CHECK (length(${column}) BETWEEN 1 AND ${longest})`
/**
 * Bounds the length and leaves the format to the writer. The indexes on created_at and accepted_at
 * compare these values as text, so rows come out in time order only if the format sorts that way.
 */
const time = (column: string) => text(column, 64)
/**
 * An empty string is refused, so an optional id such as task_id has just one way to be absent,
 * which is NULL.
 */
const id = (column: string) => text(column, 256)
/**
 * Takes any valid JSON, a bare number or the text 'null' included, and sets no limit on size. A
 * column that needs a certain shape has to add its own json_type test.
 */
const json = (column: string) => `CHECK (json_valid(${column}))`
/**
 * The lower bound of 2 is the length of '{}' and '[]', so a single character such as '7' is
 * refused although it is valid JSON. The upper bound is 256 * 1024, counted in characters and not
 * in bytes, because length() of a TEXT value counts characters.
 */
const body = (column: string) => `CHECK (length(${column}) BETWEEN 2 AND 262144 AND json_valid(${column}))`

/**
 * A double negative: no character may lie outside 0-9 and a-f, so capitals fail. An empty string
 * passes, which is why the callers also test the length. The argument can be any SQL expression,
 * as seat shows with its substr call.
 */
const hex = (value: string) => `${value} NOT GLOB '*[^0-9a-f]*'`
/**
 * 64 lowercase hex digits, the usual way to write a SHA-256 digest. Allowing one letter case
 * matters because foreign keys and triggers compare these hashes as plain text.
 */
const hash = (column: string) => `CHECK (length(${column}) = 64 AND ${hex(column)})`
/**
 * The length is 5 for 'seat_' plus 64 hex digits, which makes 69. substr counts from 1, so
 * position 6 is the first character after the prefix. In GLOB the underscore stands for itself,
 * whereas in LIKE it would match any character.
 */
const seat = (column: string) =>
  `CHECK (length(${column}) = 69 AND ${column} GLOB 'seat_*' AND ${hex(`substr(${column}, 6)`)})`

/** Decimal text: these numbers may grow past what an INTEGER holds. */
const digits = (column: string) => `length(${column}) BETWEEN 1 AND 32 AND ${column} NOT GLOB '*[^0-9]*'`
/**
 * Starts at '1', since a leading zero is refused and '0' has one. With '7' allowed but '07' not,
 * each number has a single spelling; the keys compare text and would otherwise take the two for
 * different records, and sorting by length would go wrong.
 */
const sequence = (column: string) => `CHECK (${digits(column)} AND ${column} NOT GLOB '0*')`
/**
 * Like sequence, but '0' itself is allowed, so last_seq can stand at '0' before a route has its
 * first event. '00' and '01' are still refused.
 */
const counter = (column: string) =>
  `CHECK (${digits(column)} AND (${column} = '0' OR ${column} NOT GLOB '0*'))`

/**
 * Turns ['a', 'b'] into ('a', 'b') for use after IN. Values are quoted as they are, without
 * escaping, so one that holds a single quote would break the statement.
 */
const list = (values: readonly string[]) => `(${values.map((value) => `'${value}'`).join(', ')})`
/**
 * Heads, pending commands and delivery receipts share this set. The lane columns of messages and
 * transitions spell out their own pair, 'task' and 'request'.
 */
const itemKinds = list(['task', 'request', 'message', 'artifact', 'delivery'])
/**
 * Stays an array because it is used twice: within the full set of operations, and alone in
 * work_task_transitions, which therefore has no rows for mailbox messages, artifacts or
 * deliveries.
 */
const itemOperations = [
  'task.create',
  'task.describe',
  'task.transition',
  'task.claim',
  'request.create',
  'request.resolve',
]
/**
 * Only one pairing with an item kind is checked: in work_pending_commands, 'task.claim' needs kind
 * 'task' and a claiming seat, and other operations must leave that seat NULL.
 */
const operations = list([...itemOperations, 'message.append', 'artifact.publish', 'delivery.accepted'])
/**
 * A task in one of these states must have an actor seat, and so must a transition into one. The
 * unique index work_tasks_one_active_per_actor covers the same states, so a seat holds at most one
 * such task at a time; a second claim fails until the first task reaches a final state.
 */
const openStates = ['working', 'input-required', 'auth-required']
/**
 * These states make no demand on the seat, so a task that was canceled before anyone claimed it
 * can be stored without one. In 'submitted', by contrast, a seat is forbidden.
 */
const finalStates = ['completed', 'canceled', 'failed', 'rejected']
/**
 * Transitions use this full set for both lanes, while work_requests accepts just four of the
 * states. from_state may be NULL, for a step that has no earlier state.
 */
const taskStates = list(['submitted', ...openStates, ...finalStates])
/**
 * The IN test alone would let a NULL reason pass. It is the status CHECK in work_dispositions that
 * requires a reason and a message for 'rejected' and forbids both for 'applied'.
 */
const rejectionReasons = list([
  'authority-mismatch',
  'capability-denied',
  'causal-conflict',
  'claim-contention',
  'identity-conflict',
  'invalid-transition',
  'locality-mismatch',
  'missing-entity',
  'projection-conflict',
  'target-mismatch',
])

/**
 * A row that others refer to can be neither deleted nor given a new key, and nothing cascades.
 * SQLite applies this only on connections where foreign key enforcement is on.
 */
const kept = 'ON DELETE RESTRICT ON UPDATE RESTRICT'
/**
 * Sequence rows, heads and item rows carry this reference in their home columns, so an
 * installation has to be in station_known_installations before the first row that names it. The
 * bodies get the same guarantee through their head.
 */
const installation = `REFERENCES station_known_installations (installation_id) ${kept}`

/** The head of a record, which says what kind of record it is. */
const headOf = `FOREIGN KEY (event_home, entity_home, seq, record_type)
    REFERENCES work_events (event_home, entity_home, seq, record_type) ${kept}`

/**
 * Either all three columns are NULL, or all are set and the predecessor has the same entity home
 * as this row. The CHECK is needed because SQLite skips a composite foreign key as soon as one of
 * its columns is NULL, so a half-filled reference would go unchecked. The target is work_facts, so
 * a command or fact can follow a fact but not another command. The fragment holds table
 * constraints and must come after the last column.
 */
const predecessor = `CHECK (
    (predecessor_event_home IS NULL AND predecessor_entity_home IS NULL AND predecessor_seq IS NULL)
    OR (
      predecessor_event_home IS NOT NULL AND predecessor_seq IS NOT NULL
      AND predecessor_entity_home IS entity_home
    )
  ),
  FOREIGN KEY (predecessor_event_home, predecessor_entity_home, predecessor_seq)
    REFERENCES work_facts (event_home, entity_home, seq) ${kept}`

/**
 * Kept apart from writtenByFact because SQL wants every column definition ahead of the table
 * constraints, so each item table inserts the two pieces at different places.
 */
const factColumns = `fact_event_home TEXT NOT NULL,
  fact_entity_home TEXT NOT NULL,
  fact_seq TEXT NOT NULL`

/** The row belongs to the home of the fact that last wrote it. */
const writtenByFact = `CHECK (fact_event_home = fact_entity_home AND entity_home = fact_entity_home),
  FOREIGN KEY (fact_event_home, fact_entity_home, fact_seq)
    REFERENCES work_facts (event_home, entity_home, seq) ${kept}`
/**
 * Applies within one table: a fact can still write a task row and a transition row together.
 * work_task_messages leaves it out, so several messages of a thread may come from the same fact.
 */
const oneRowForEachFact = 'UNIQUE (fact_event_home, fact_entity_home, fact_seq)'

/**
 * Insert in the order sequence row, head, body, because each refers to the one before. record_type
 * is pinned in every body table and is part of the key to the head, so the head of a fact can't
 * get a command body. The extra UNIQUE keys on work_events exist because a foreign key needs a
 * unique target; the one with content_sha256 lets others name a record together with its hash.
 * Commands cross between two homes, whereas facts and dispositions stay in one. A fact fills
 * exactly the basis columns that its basis_kind calls for.
 */
const recordTables = `CREATE TABLE IF NOT EXISTS work_event_sequences (
  event_home TEXT NOT NULL ${installation},
  entity_home TEXT NOT NULL ${installation},
  last_seq TEXT NOT NULL ${counter('last_seq')},
  PRIMARY KEY (event_home, entity_home)
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS work_events (
  event_home TEXT NOT NULL ${installation},
  entity_home TEXT NOT NULL ${installation},
  seq TEXT NOT NULL ${sequence('seq')},
  protocol TEXT NOT NULL CHECK (protocol = 'orlend/work/v2'),
  record_type TEXT NOT NULL CHECK (record_type IN ('command', 'fact', 'disposition')),
  item_kind TEXT NOT NULL CHECK (item_kind IN ${itemKinds}),
  item_id TEXT NOT NULL ${id('item_id')},
  item_canvas_name TEXT NOT NULL ${id('item_canvas_name')},
  item_node_id TEXT NOT NULL ${id('item_node_id')},
  operation TEXT NOT NULL CHECK (operation IN ${operations}),
  content_sha256 TEXT NOT NULL ${hash('content_sha256')},
  origin_at TEXT NOT NULL ${time('origin_at')},
  received_at TEXT NOT NULL ${time('received_at')},
  PRIMARY KEY (event_home, entity_home, seq),
  UNIQUE (event_home, entity_home, seq, record_type),
  UNIQUE (event_home, entity_home, seq, content_sha256),
  FOREIGN KEY (event_home, entity_home) REFERENCES work_event_sequences (event_home, entity_home) ${kept}
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS work_commands (
  event_home TEXT NOT NULL,
  entity_home TEXT NOT NULL,
  seq TEXT NOT NULL,
  record_type TEXT NOT NULL DEFAULT 'command' CHECK (record_type = 'command'),
  predecessor_event_home TEXT,
  predecessor_entity_home TEXT,
  predecessor_seq TEXT ${sequence('predecessor_seq')},
  action_json TEXT NOT NULL ${body('action_json')},
  PRIMARY KEY (event_home, entity_home, seq),
  CHECK (event_home <> entity_home),
  ${headOf},
  ${predecessor}
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS work_facts (
  event_home TEXT NOT NULL,
  entity_home TEXT NOT NULL,
  seq TEXT NOT NULL,
  record_type TEXT NOT NULL DEFAULT 'fact' CHECK (record_type = 'fact'),
  predecessor_event_home TEXT,
  predecessor_entity_home TEXT,
  predecessor_seq TEXT ${sequence('predecessor_seq')},
  result_json TEXT NOT NULL ${body('result_json')},
  basis_kind TEXT NOT NULL CHECK (basis_kind IN ('authorial-intent', 'projected-intent', 'command')),
  basis_authorial_generation TEXT ${counter('basis_authorial_generation')},
  basis_authorial_content_sha256 TEXT ${hash('basis_authorial_content_sha256')},
  basis_projected_generation TEXT ${counter('basis_projected_generation')},
  basis_projected_content_sha256 TEXT ${hash('basis_projected_content_sha256')},
  basis_command_event_home TEXT,
  basis_command_entity_home TEXT,
  basis_command_seq TEXT ${sequence('basis_command_seq')},
  basis_command_sha256 TEXT ${hash('basis_command_sha256')},
  PRIMARY KEY (event_home, entity_home, seq),
  CHECK (event_home = entity_home),
  CHECK ((basis_kind = 'authorial-intent') = (basis_authorial_generation IS NOT NULL)),
  CHECK ((basis_kind = 'authorial-intent') = (basis_authorial_content_sha256 IS NOT NULL)),
  CHECK ((basis_kind = 'projected-intent') = (basis_projected_generation IS NOT NULL)),
  CHECK ((basis_kind = 'projected-intent') = (basis_projected_content_sha256 IS NOT NULL)),
  CHECK ((basis_kind = 'command') = (basis_command_event_home IS NOT NULL)),
  CHECK ((basis_kind = 'command') = (basis_command_seq IS NOT NULL)),
  CHECK ((basis_kind = 'command') = (basis_command_sha256 IS NOT NULL)),
  CHECK (basis_command_entity_home IS CASE WHEN basis_kind = 'command' THEN entity_home END),
  ${headOf},
  ${predecessor},
  FOREIGN KEY (basis_authorial_generation) REFERENCES canvas_generations (generation) ${kept},
  FOREIGN KEY (basis_projected_generation, basis_projected_content_sha256)
    REFERENCES station_projection_versions (generation, content_sha256) ${kept},
  FOREIGN KEY (basis_command_event_home, basis_command_entity_home, basis_command_seq)
    REFERENCES work_commands (event_home, entity_home, seq) ${kept},
  FOREIGN KEY (basis_command_event_home, basis_command_entity_home, basis_command_seq, basis_command_sha256)
    REFERENCES work_events (event_home, entity_home, seq, content_sha256) ${kept}
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS work_dispositions (
  event_home TEXT NOT NULL,
  entity_home TEXT NOT NULL,
  seq TEXT NOT NULL,
  record_type TEXT NOT NULL DEFAULT 'disposition' CHECK (record_type = 'disposition'),
  status TEXT NOT NULL CHECK (status IN ('applied', 'rejected')),
  command_event_home TEXT NOT NULL,
  command_entity_home TEXT NOT NULL,
  command_seq TEXT NOT NULL,
  command_sha256 TEXT NOT NULL ${hash('command_sha256')},
  fact_event_home TEXT,
  fact_entity_home TEXT,
  fact_seq TEXT,
  fact_sha256 TEXT ${hash('fact_sha256')},
  rejection_reason TEXT CHECK (rejection_reason IN ${rejectionReasons}),
  rejection_message TEXT ${text('rejection_message', 2048)},
  PRIMARY KEY (event_home, entity_home, seq),
  UNIQUE (event_home, entity_home, seq, status),
  CHECK (event_home = entity_home),
  CHECK (command_entity_home = entity_home),
  CHECK (
    (
      status = 'applied' AND fact_event_home IS event_home AND fact_entity_home IS entity_home
      AND fact_seq IS NOT NULL AND fact_sha256 IS NOT NULL
      AND rejection_reason IS NULL AND rejection_message IS NULL
    ) OR (
      status = 'rejected' AND fact_event_home IS NULL AND fact_entity_home IS NULL
      AND fact_seq IS NULL AND fact_sha256 IS NULL
      AND rejection_reason IS NOT NULL AND rejection_message IS NOT NULL
    )
  ),
  ${headOf},
  FOREIGN KEY (command_event_home, command_entity_home, command_seq)
    REFERENCES work_commands (event_home, entity_home, seq) ${kept},
  FOREIGN KEY (command_event_home, command_entity_home, command_seq, command_sha256)
    REFERENCES work_events (event_home, entity_home, seq, content_sha256) ${kept},
  FOREIGN KEY (fact_event_home, fact_entity_home, fact_seq)
    REFERENCES work_facts (event_home, entity_home, seq) ${kept},
  FOREIGN KEY (fact_event_home, fact_entity_home, fact_seq, fact_sha256)
    REFERENCES work_events (event_home, entity_home, seq, content_sha256) ${kept}
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS work_pending_commands (
  event_home TEXT NOT NULL,
  entity_home TEXT NOT NULL,
  seq TEXT NOT NULL,
  operation TEXT NOT NULL CHECK (operation IN ${operations}),
  item_kind TEXT NOT NULL CHECK (item_kind IN ${itemKinds}),
  item_canvas_name TEXT NOT NULL ${id('item_canvas_name')},
  item_node_id TEXT NOT NULL ${id('item_node_id')},
  item_id TEXT NOT NULL ${id('item_id')},
  claim_actor_seat_id TEXT ${seat('claim_actor_seat_id')},
  resolution_status TEXT CHECK (resolution_status IN ('applied', 'rejected')),
  resolution_event_home TEXT,
  resolution_entity_home TEXT,
  resolution_seq TEXT,
  created_at TEXT NOT NULL ${time('created_at')},
  resolved_at TEXT ${time('resolved_at')},
  PRIMARY KEY (event_home, entity_home, seq),
  CHECK (
    (operation = 'task.claim' AND item_kind = 'task' AND claim_actor_seat_id IS NOT NULL)
    OR (operation <> 'task.claim' AND claim_actor_seat_id IS NULL)
  ),
  CHECK (
    (resolution_event_home IS NULL) = (resolution_status IS NULL)
    AND (resolution_event_home IS NULL) = (resolution_entity_home IS NULL)
    AND (resolution_event_home IS NULL) = (resolution_seq IS NULL)
    AND (resolution_event_home IS NULL) = (resolved_at IS NULL)
  ),
  FOREIGN KEY (event_home, entity_home, seq) REFERENCES work_commands (event_home, entity_home, seq) ${kept},
  FOREIGN KEY (resolution_event_home, resolution_entity_home, resolution_seq, resolution_status)
    REFERENCES work_dispositions (event_home, entity_home, seq, status) ${kept}
) STRICT, WITHOUT ROWID;`

/**
 * An artifact's task reference includes the home, which is why work_tasks has a UNIQUE key on top
 * of its primary key. Once an artifact refers to a task, ON UPDATE RESTRICT also holds that task's
 * home in place. On tasks and requests metadata_json may not have a claimedBy key, even
 * {"claimedBy": null}: for that, json_type answers the text 'null', while a missing key gives SQL
 * NULL. Positions are unique within a thread or mailbox, so a writer has to pick an unused number;
 * gaps are accepted.
 */
const itemTables = `CREATE TABLE IF NOT EXISTS work_tasks (
  canvas_name TEXT NOT NULL ${id('canvas_name')},
  node_id TEXT NOT NULL ${id('node_id')},
  task_id TEXT NOT NULL ${id('task_id')},
  entity_home TEXT NOT NULL ${installation},
  actor_seat_id TEXT ${seat('actor_seat_id')},
  ${factColumns},
  state TEXT NOT NULL CHECK (state IN ${taskStates}),
  brief_message_id TEXT NOT NULL ${id('brief_message_id')},
  artifact_ids_json TEXT ${json('artifact_ids_json')},
  metadata_json TEXT CHECK (json_valid(metadata_json) AND json_type(metadata_json, '$.claimedBy') IS NULL),
  reason TEXT,
  response TEXT,
  created_at TEXT NOT NULL ${time('created_at')},
  updated_at TEXT NOT NULL ${time('updated_at')},
  origin_at TEXT NOT NULL ${time('origin_at')},
  received_at TEXT NOT NULL ${time('received_at')},
  PRIMARY KEY (canvas_name, node_id, task_id),
  UNIQUE (canvas_name, node_id, task_id, entity_home),
  ${oneRowForEachFact},
  CHECK (
    (state = 'submitted' AND actor_seat_id IS NULL)
    OR (state IN ${list(openStates)} AND actor_seat_id IS NOT NULL)
    OR state IN ${list(finalStates)}
  ),
  ${writtenByFact}
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS work_requests (
  canvas_name TEXT NOT NULL ${id('canvas_name')},
  node_id TEXT NOT NULL ${id('node_id')},
  request_id TEXT NOT NULL ${id('request_id')},
  entity_home TEXT NOT NULL ${installation},
  actor_seat_id TEXT NOT NULL ${seat('actor_seat_id')},
  ${factColumns},
  state TEXT NOT NULL CHECK (state IN ('input-required', 'auth-required', 'completed', 'rejected')),
  brief_message_id TEXT NOT NULL ${id('brief_message_id')},
  artifact_ids_json TEXT ${json('artifact_ids_json')},
  metadata_json TEXT CHECK (json_valid(metadata_json) AND json_type(metadata_json, '$.claimedBy') IS NULL),
  reason TEXT,
  response TEXT,
  created_at TEXT NOT NULL ${time('created_at')},
  updated_at TEXT NOT NULL ${time('updated_at')},
  origin_at TEXT NOT NULL ${time('origin_at')},
  received_at TEXT NOT NULL ${time('received_at')},
  PRIMARY KEY (canvas_name, node_id, request_id),
  ${oneRowForEachFact},
  ${writtenByFact}
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS work_task_messages (
  canvas_name TEXT NOT NULL ${id('canvas_name')},
  node_id TEXT NOT NULL ${id('node_id')},
  parent_lane TEXT NOT NULL CHECK (parent_lane IN ('task', 'request')),
  item_id TEXT NOT NULL ${id('item_id')},
  message_id TEXT NOT NULL ${id('message_id')},
  position INTEGER NOT NULL CHECK (position >= 0),
  message_kind TEXT NOT NULL CHECK (message_kind IN ('brief', 'history')),
  entity_home TEXT NOT NULL ${installation},
  ${factColumns},
  role TEXT NOT NULL CHECK (role IN ('user', 'agent')),
  parts_json TEXT NOT NULL ${json('parts_json')},
  context_id TEXT,
  reference_task_ids_json TEXT ${json('reference_task_ids_json')},
  metadata_json TEXT ${json('metadata_json')},
  origin_at TEXT NOT NULL ${time('origin_at')},
  received_at TEXT NOT NULL ${time('received_at')},
  PRIMARY KEY (canvas_name, node_id, parent_lane, item_id, message_id),
  UNIQUE (canvas_name, node_id, parent_lane, item_id, position),
  ${writtenByFact}
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS work_messages (
  canvas_name TEXT NOT NULL ${id('canvas_name')},
  node_id TEXT NOT NULL ${id('node_id')},
  message_id TEXT NOT NULL ${id('message_id')},
  position INTEGER NOT NULL CHECK (position >= 0),
  entity_home TEXT NOT NULL ${installation},
  actor_seat_id TEXT NOT NULL ${seat('actor_seat_id')},
  ${factColumns},
  role TEXT NOT NULL CHECK (role IN ('user', 'agent')),
  parts_json TEXT NOT NULL ${json('parts_json')},
  task_id TEXT ${id('task_id')},
  context_id TEXT,
  reference_task_ids_json TEXT ${json('reference_task_ids_json')},
  metadata_json TEXT ${json('metadata_json')},
  origin_at TEXT NOT NULL ${time('origin_at')},
  received_at TEXT NOT NULL ${time('received_at')},
  PRIMARY KEY (canvas_name, node_id, message_id),
  UNIQUE (canvas_name, node_id, position),
  ${oneRowForEachFact},
  ${writtenByFact}
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS work_artifacts (
  canvas_name TEXT NOT NULL ${id('canvas_name')},
  node_id TEXT NOT NULL ${id('node_id')},
  artifact_id TEXT NOT NULL ${id('artifact_id')},
  entity_home TEXT NOT NULL ${installation},
  actor_seat_id TEXT NOT NULL ${seat('actor_seat_id')},
  ${factColumns},
  name TEXT,
  parts_json TEXT NOT NULL ${json('parts_json')},
  task_canvas_name TEXT ${id('task_canvas_name')},
  task_node_id TEXT ${id('task_node_id')},
  task_id TEXT ${id('task_id')},
  task_entity_home TEXT,
  metadata_json TEXT ${json('metadata_json')},
  origin_at TEXT NOT NULL ${time('origin_at')},
  received_at TEXT NOT NULL ${time('received_at')},
  PRIMARY KEY (canvas_name, node_id, artifact_id),
  ${oneRowForEachFact},
  CHECK (
    (task_id IS NULL) = (task_canvas_name IS NULL)
    AND (task_id IS NULL) = (task_node_id IS NULL)
    AND task_entity_home IS CASE WHEN task_id IS NOT NULL THEN entity_home END
  ),
  ${writtenByFact},
  FOREIGN KEY (task_canvas_name, task_node_id, task_id, task_entity_home)
    REFERENCES work_tasks (canvas_name, node_id, task_id, entity_home) ${kept}
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS work_task_transitions (
  canvas_name TEXT NOT NULL ${id('canvas_name')},
  node_id TEXT NOT NULL ${id('node_id')},
  item_id TEXT NOT NULL ${id('item_id')},
  ordinal INTEGER NOT NULL CHECK (ordinal >= 0),
  lane TEXT NOT NULL CHECK (lane IN ('task', 'request')),
  entity_home TEXT NOT NULL ${installation},
  actor_seat_id TEXT ${seat('actor_seat_id')},
  ${factColumns},
  operation TEXT NOT NULL CHECK (operation IN ${list(itemOperations)}),
  from_state TEXT CHECK (from_state IN ${taskStates}),
  to_state TEXT NOT NULL CHECK (to_state IN ${taskStates}),
  origin_at TEXT NOT NULL ${time('origin_at')},
  received_at TEXT NOT NULL ${time('received_at')},
  PRIMARY KEY (canvas_name, node_id, item_id, lane, ordinal),
  ${oneRowForEachFact},
  CHECK (to_state NOT IN ${list(openStates)} OR actor_seat_id IS NOT NULL),
  ${writtenByFact}
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS work_delivery_receipts (
  delivery_id TEXT NOT NULL ${id('delivery_id')},
  delivered_item_kind TEXT NOT NULL CHECK (delivered_item_kind IN ${itemKinds}),
  delivered_item_id TEXT NOT NULL ${id('delivered_item_id')},
  delivered_canvas_name TEXT NOT NULL ${id('delivered_canvas_name')},
  delivered_node_id TEXT NOT NULL ${id('delivered_node_id')},
  actor_seat_id TEXT NOT NULL ${seat('actor_seat_id')},
  actor_canvas_name TEXT NOT NULL ${id('actor_canvas_name')},
  actor_node_id TEXT NOT NULL ${id('actor_node_id')},
  entity_home TEXT NOT NULL ${installation},
  ${factColumns},
  accepted_at TEXT NOT NULL ${time('accepted_at')},
  received_at TEXT NOT NULL ${time('received_at')},
  PRIMARY KEY (delivered_canvas_name, delivered_node_id, delivery_id),
  ${oneRowForEachFact},
  ${writtenByFact}
) STRICT, WITHOUT ROWID;`

// Sequences sort by their length first and then as text, which is their order as numbers.
const indexes = `CREATE INDEX IF NOT EXISTS work_events_route_order
  ON work_events (event_home, entity_home, length(seq), seq);
CREATE INDEX IF NOT EXISTS work_events_item_history
  ON work_events (item_canvas_name, item_node_id, item_kind, item_id, entity_home, length(seq), seq);
CREATE INDEX IF NOT EXISTS work_pending_commands_route
  ON work_pending_commands (event_home, entity_home, length(seq), seq)
  WHERE resolution_event_home IS NULL;
CREATE UNIQUE INDEX IF NOT EXISTS work_pending_task_claim_item
  ON work_pending_commands (item_canvas_name, item_node_id, item_id)
  WHERE operation = 'task.claim' AND resolution_event_home IS NULL;
CREATE UNIQUE INDEX IF NOT EXISTS work_pending_task_claim_actor
  ON work_pending_commands (claim_actor_seat_id)
  WHERE operation = 'task.claim' AND resolution_event_home IS NULL;
CREATE INDEX IF NOT EXISTS work_tasks_node
  ON work_tasks (canvas_name, node_id, created_at, task_id);
CREATE UNIQUE INDEX IF NOT EXISTS work_tasks_one_active_per_actor
  ON work_tasks (actor_seat_id)
  WHERE actor_seat_id IS NOT NULL AND state IN ${list(openStates)};
CREATE INDEX IF NOT EXISTS work_requests_node
  ON work_requests (canvas_name, node_id, created_at, request_id);
CREATE INDEX IF NOT EXISTS work_task_messages_thread
  ON work_task_messages (canvas_name, node_id, parent_lane, item_id, position);
CREATE UNIQUE INDEX IF NOT EXISTS work_task_messages_sink_identity
  ON work_task_messages (canvas_name, node_id, message_id);
CREATE INDEX IF NOT EXISTS work_messages_inbox
  ON work_messages (canvas_name, node_id, position);
CREATE INDEX IF NOT EXISTS work_artifacts_node
  ON work_artifacts (canvas_name, node_id, artifact_id);
CREATE INDEX IF NOT EXISTS work_delivery_receipts_actor
  ON work_delivery_receipts (actor_seat_id, accepted_at, delivery_id);`

/**
 * Without a condition the trigger refuses every row that the event touches. With one it refuses
 * the rows for which the condition is true, so a condition that comes out NULL lets the change
 * through; that is why the conditions here lean on EXISTS and IS NOT. ABORT undoes the current
 * statement but leaves the transaction open, and the caller decides whether to roll back. The
 * message lands between single quotes and may not contain one.
 */
const refuse = (name: string, event: string, message: string, when = '') =>
  `CREATE TRIGGER IF NOT EXISTS ${name}
BEFORE ${event}${when && `\nWHEN ${when}`}
BEGIN
  SELECT RAISE(ABORT, '${message}');
END;`

/**
 * IS NOT treats NULL as a value, so going from NULL to 'x' counts as a change; with <> the result
 * would be NULL and the trigger would stay silent. The terms are joined by a bare OR, so put
 * parentheses around the result before combining it with AND.
 */
const changes = (...columns: readonly string[]) =>
  columns.map((column) => `old.${column} IS NOT new.${column}`).join(' OR ')

/**
 * UPDATE OF fires whenever the statement names the column, even if the value stays the same. The
 * condition lets such a write pass, so an update that sets entire rows works as long as this
 * column keeps its value.
 */
const fixed = (name: string, table: string, column: string, message: string) =>
  refuse(name, `UPDATE OF ${column} ON ${table}`, message, changes(column))

/**
 * Used both as the trigger's column list and as its comparison, so the two can't drift apart.
 * claim_actor_seat_id is NULL for everything but claims, which the comparison in changes can
 * handle.
 */
const commandIdentity = [
  'event_home',
  'entity_home',
  'seq',
  'operation',
  'item_kind',
  'item_canvas_name',
  'item_node_id',
  'item_id',
  'claim_actor_seat_id',
]
/**
 * A table CHECK makes these five all NULL or all set, so one UPDATE has to fill them together.
 * Doing so takes the row out of the partial indexes on pending commands. Two of those are unique
 * and allow one open claim for each item and one for each seat, so resolving a claim, applied or
 * rejected, makes room for the next.
 */
const resolution = [
  'resolution_status',
  'resolution_event_home',
  'resolution_entity_home',
  'resolution_seq',
  'resolved_at',
]
/**
 * NULL to a value counts as a change too, so an artifact stored without a task can't be tied to
 * one later.
 */
const taskReference = ['task_canvas_name', 'task_node_id', 'task_id', 'task_entity_home']

/** The disposition that resolves a pending command has to answer that very command. */
const unresolvedBy = (command: 'old' | 'new') => `new.resolution_event_home IS NOT NULL AND NOT EXISTS (
  SELECT 1 FROM work_dispositions AS disposition
  WHERE disposition.event_home = new.resolution_event_home
    AND disposition.entity_home = new.resolution_entity_home
    AND disposition.seq = new.resolution_seq
    AND disposition.status = new.resolution_status
    AND disposition.command_event_home = ${command}.event_home
    AND disposition.command_entity_home = ${command}.entity_home
    AND disposition.command_seq = ${command}.seq
)`

/**
 * The conditions look up rows that must already be stored. A fact with an authorial basis needs
 * its head and a canvas generation with the same hash that contains the item's canvas. An applied
 * disposition needs a fact whose basis is the very command it answers, and a pending command needs
 * a matching head. unresolvedBy takes 'new' on insert, where no old row exists, and 'old' on
 * update. The last trigger keeps a resolution final, yet writing the same values again passes.
 */
const recordTriggers = [
  refuse('work_events_immutable_update', 'UPDATE ON work_events', 'work records are immutable'),
  refuse('work_events_immutable_delete', 'DELETE ON work_events', 'work records are immutable'),
  refuse('work_commands_immutable_update', 'UPDATE ON work_commands', 'work command records are immutable'),
  refuse('work_commands_immutable_delete', 'DELETE ON work_commands', 'work command records are immutable'),
  refuse(
    'work_fact_authorial_basis_resolves',
    'INSERT ON work_facts',
    'authorial fact basis must resolve its exact sink canvas generation',
    `new.basis_kind = 'authorial-intent' AND NOT EXISTS (
  SELECT 1 FROM canvas_generations AS generation
  JOIN canvas_generation_documents AS document ON document.generation = generation.generation
  JOIN work_events AS event ON event.item_canvas_name = document.name
  WHERE generation.generation = new.basis_authorial_generation
    AND generation.intent_sha256 = new.basis_authorial_content_sha256
    AND event.event_home = new.event_home
    AND event.entity_home = new.entity_home
    AND event.seq = new.seq
)`,
  ),
  refuse('work_facts_immutable_update', 'UPDATE ON work_facts', 'work fact records are immutable'),
  refuse('work_facts_immutable_delete', 'DELETE ON work_facts', 'work fact records are immutable'),
  refuse(
    'work_applied_disposition_fact_basis_matches',
    'INSERT ON work_dispositions',
    'applied disposition fact must carry its exact command basis',
    `new.status = 'applied' AND NOT EXISTS (
  SELECT 1 FROM work_facts AS fact
  WHERE fact.event_home = new.fact_event_home
    AND fact.entity_home = new.fact_entity_home
    AND fact.seq = new.fact_seq
    AND fact.basis_kind = 'command'
    AND fact.basis_command_event_home = new.command_event_home
    AND fact.basis_command_entity_home = new.command_entity_home
    AND fact.basis_command_seq = new.command_seq
    AND fact.basis_command_sha256 = new.command_sha256
)`,
  ),
  refuse(
    'work_dispositions_immutable_update',
    'UPDATE ON work_dispositions',
    'work disposition records are immutable',
  ),
  refuse(
    'work_dispositions_immutable_delete',
    'DELETE ON work_dispositions',
    'work disposition records are immutable',
  ),
  refuse(
    'work_pending_command_matches_record',
    'INSERT ON work_pending_commands',
    'pending command metadata must match its Work command',
    `NOT EXISTS (
  SELECT 1 FROM work_events AS event
  WHERE event.event_home = new.event_home
    AND event.entity_home = new.entity_home
    AND event.seq = new.seq
    AND event.record_type = 'command'
    AND event.operation = new.operation
    AND event.item_kind = new.item_kind
    AND event.item_canvas_name = new.item_canvas_name
    AND event.item_node_id = new.item_node_id
    AND event.item_id = new.item_id
)`,
  ),
  refuse(
    'work_pending_command_identity_immutable',
    `UPDATE OF ${commandIdentity.join(', ')} ON work_pending_commands`,
    'pending command identity is immutable',
    changes(...commandIdentity),
  ),
  refuse(
    'work_pending_command_initial_resolution_matches',
    'INSERT ON work_pending_commands',
    'pending command resolution must reference its causal disposition',
    unresolvedBy('new'),
  ),
  refuse(
    'work_pending_command_resolution_matches',
    `UPDATE OF ${resolution.join(', ')} ON work_pending_commands`,
    'pending command resolution must reference its causal disposition',
    unresolvedBy('old'),
  ),
  refuse(
    'work_pending_command_resolution_once',
    `UPDATE OF ${resolution.join(', ')} ON work_pending_commands`,
    'pending command resolution is immutable',
    `old.resolution_event_home IS NOT NULL AND (${changes(...resolution)})`,
  ),
]

/**
 * A task's home may change once, when a submitted task without a seat becomes 'working' with one,
 * and then to the home of the claiming fact. Messages keep the home they were inserted with: a
 * brief stored under home A stays there after B claims the task, while later messages must name B.
 * Their parent lies in one of two tables, which a foreign key can't express, so a trigger checks
 * it. The artifact trigger refuses only an unclaimed task; a task that doesn't exist is left to
 * the foreign key. Mailbox messages need the home of the installation configured as command
 * center.
 */
const itemTriggers = [
  refuse(
    'work_tasks_home_immutable',
    'UPDATE OF entity_home ON work_tasks',
    'work task home is immutable except for first claim adoption',
    `old.entity_home IS NOT new.entity_home AND NOT (
  old.state = 'submitted' AND old.actor_seat_id IS NULL
  AND new.state = 'working' AND new.actor_seat_id IS NOT NULL
  AND new.entity_home = new.fact_entity_home AND new.fact_entity_home = new.fact_event_home
)`,
  ),
  refuse(
    'work_tasks_actor_immutable',
    'UPDATE OF actor_seat_id ON work_tasks',
    'work task actor seat is immutable after first claim',
    'old.actor_seat_id IS NOT NULL AND new.actor_seat_id IS NOT old.actor_seat_id',
  ),
  fixed('work_requests_home_immutable', 'work_requests', 'entity_home', 'work request home is immutable'),
  fixed(
    'work_requests_actor_immutable',
    'work_requests',
    'actor_seat_id',
    'work request actor seat is immutable',
  ),
  fixed(
    'work_task_messages_home_immutable',
    'work_task_messages',
    'entity_home',
    'work task message home is immutable',
  ),
  refuse(
    'work_task_messages_require_exact_parent',
    'INSERT ON work_task_messages',
    'work task message requires an exact same-home parent',
    `NOT (
  new.parent_lane = 'task' AND EXISTS (
    SELECT 1 FROM work_tasks AS task
    WHERE task.canvas_name = new.canvas_name AND task.node_id = new.node_id
      AND task.task_id = new.item_id AND task.entity_home = new.entity_home
  ) OR new.parent_lane = 'request' AND EXISTS (
    SELECT 1 FROM work_requests AS request
    WHERE request.canvas_name = new.canvas_name AND request.node_id = new.node_id
      AND request.request_id = new.item_id AND request.entity_home = new.entity_home
  )
)`,
  ),
  fixed('work_messages_home_immutable', 'work_messages', 'entity_home', 'work message home is immutable'),
  refuse(
    'work_messages_require_cc_home',
    'INSERT ON work_messages',
    'work mailbox messages must be Ruvoded Center-homed',
    `NOT EXISTS (
  SELECT 1 FROM station_configuration AS configuration
  JOIN station_installation AS installation ON installation.singleton = configuration.singleton
  WHERE configuration.singleton = 1 AND configuration.role = 'command-center'
    AND installation.installation_id = new.entity_home
)`,
  ),
  fixed(
    'work_messages_actor_immutable',
    'work_messages',
    'actor_seat_id',
    'work message actor seat is immutable',
  ),
  fixed('work_artifacts_home_immutable', 'work_artifacts', 'entity_home', 'work artifact home is immutable'),
  fixed(
    'work_artifacts_actor_immutable',
    'work_artifacts',
    'actor_seat_id',
    'work artifact actor seat is immutable',
  ),
  refuse(
    'work_artifacts_require_claimed_task',
    'INSERT ON work_artifacts',
    'work artifact requires an exact claimed same-home task',
    `new.task_id IS NOT NULL AND EXISTS (
  SELECT 1 FROM work_tasks AS task
  WHERE task.canvas_name = new.task_canvas_name AND task.node_id = new.task_node_id
    AND task.task_id = new.task_id AND task.entity_home = new.task_entity_home
    AND task.actor_seat_id IS NULL
)`,
  ),
  refuse(
    'work_artifacts_task_reference_immutable',
    `UPDATE OF ${taskReference.join(', ')} ON work_artifacts`,
    'work artifact task reference is immutable',
    changes(...taskReference),
  ),
  fixed(
    'work_task_transitions_home_immutable',
    'work_task_transitions',
    'entity_home',
    'work transition home is immutable',
  ),
  fixed(
    'work_delivery_receipts_home_immutable',
    'work_delivery_receipts',
    'entity_home',
    'work delivery receipt home is immutable',
  ),
]

/**
 * Tables come first, because an index or trigger can't be created before its table. Each piece
 * ends with its own semicolon, so a newline is enough between them. IF NOT EXISTS lets the script
 * run again on an existing database, but it also means that an edited definition has no effect
 * where the old one is already in place.
 */
export const WORK_STATE_SCHEMA_SQL = [
  recordTables,
  itemTables,
  indexes,
  ...recordTriggers,
  ...itemTriggers,
].join('\n')
