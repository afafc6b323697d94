/**
 * Builds two SQL statements that fill a queue with numbered tasks and their messages. Each
 * recursive table counts from 1 to its last number, and the second statement joins both: 3 tasks
 * with 2 messages give 6 rows. The canvas and queue names go into the text as they are, so they
 * must not contain a single quote.
 */
const count = (name: string, last: number) =>
  `${name} (${name}) AS (SELECT 1 UNION ALL SELECT ${name} + 1 FROM ${name} WHERE ${name} < ${last})`
/**
 * The last value is the column `task` and no string, so each row's `fact_seq` is its task number.
 */
const FACT = `'here', 'here', 'here', task`

/** SQL that fills a queue as the work records would, but for the records themselves. */
export const insertTasks = (canvas: string, queue: string, tasks: number, messages: number) => [
  `WITH RECURSIVE ${count('task', tasks)}
    INSERT INTO work_tasks (canvas_name, node_id, task_id, entity_home, fact_event_home, fact_entity_home, fact_seq,
      state, brief_message_id, created_at, updated_at, origin_at, received_at)
    SELECT '${canvas}', '${queue}', 'task-' || task, ${FACT}, 'submitted', 'm', printf('%06d', task), 'now', 'now', 'now'
    FROM task`,
  `WITH RECURSIVE ${count('task', tasks)}, ${count('message', messages)}
    INSERT INTO work_task_messages (canvas_name, node_id, parent_lane, item_id, message_id, position, message_kind,
      entity_home, fact_event_home, fact_entity_home, fact_seq, role, parts_json, origin_at, received_at)
    SELECT '${canvas}', '${queue}', 'task', 'task-' || task, task || '-' || message, message - 1, 'history', ${FACT},
      'user', json_array(json_object('kind', 'text', 'text', 'Message ' || message || ': the login page needs care.')),
      'now', 'now'
    FROM task, message`,
]
