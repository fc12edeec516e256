/**
 * The schema migrations, applied in order. The file's `user_version` counts the applied ones. Append new
 * steps, and never change a released one.
 */
export const migrations: readonly string[] = [
  `
  CREATE TABLE projects (
    number INTEGER PRIMARY KEY AUTOINCREMENT,
    id TEXT NOT NULL UNIQUE,
    position INTEGER NOT NULL,
    record TEXT NOT NULL
  );
  CREATE INDEX projects_by_position ON projects (position);

  CREATE TABLE threads (
    number INTEGER PRIMARY KEY AUTOINCREMENT,
    id TEXT NOT NULL UNIQUE,
    position INTEGER NOT NULL,
    record TEXT NOT NULL,
    project_id TEXT AS (record ->> 'projectId'),
    created_at TEXT AS (record ->> 'createdAt'),
    updated_at TEXT AS (record ->> 'updatedAt')
  );
  CREATE INDEX threads_by_position ON threads (position);
  CREATE INDEX threads_by_project ON threads (project_id);
  CREATE INDEX threads_by_creation ON threads (created_at, id);
  CREATE INDEX threads_by_update ON threads (updated_at, id);

  CREATE TABLE items (
    key INTEGER PRIMARY KEY,
    thread_id TEXT NOT NULL,
    position INTEGER NOT NULL,
    id TEXT NOT NULL,
    type TEXT NOT NULL,
    state TEXT NOT NULL,
    parent_item_id TEXT,
    payload TEXT NOT NULL,
    streams TEXT NOT NULL DEFAULT '{}'
  );
  CREATE UNIQUE INDEX items_by_id ON items (thread_id, id);
  CREATE UNIQUE INDEX items_by_position ON items (thread_id, position);
  CREATE TABLE stream_parts (
    key INTEGER PRIMARY KEY,
    item INTEGER NOT NULL REFERENCES items (key) ON DELETE CASCADE,
    stream TEXT NOT NULL,
    text TEXT NOT NULL
  );
  CREATE INDEX stream_parts_by_item ON stream_parts (item);
  CREATE TABLE completed_turns (
    key INTEGER PRIMARY KEY AUTOINCREMENT,
    thread_id TEXT NOT NULL,
    started_at TEXT NOT NULL,
    ended_at TEXT NOT NULL,
    anchor_item_id TEXT
  );
  CREATE INDEX completed_turns_by_thread ON completed_turns (thread_id, key);
  CREATE TABLE thread_states (
    thread_id TEXT PRIMARY KEY,
    revision INTEGER NOT NULL DEFAULT 0,
    record TEXT NOT NULL DEFAULT '{}'
  );

  CREATE TABLE host (
    name TEXT PRIMARY KEY,
    value TEXT NOT NULL
  );
  CREATE TABLE sessions (
    id TEXT PRIMARY KEY,
    label TEXT NOT NULL,
    scopes TEXT NOT NULL,
    refresh_hash TEXT NOT NULL UNIQUE,
    refresh_expires_at INTEGER NOT NULL
  );
  CREATE TABLE access_tokens (
    hash TEXT PRIMARY KEY,
    session_id TEXT NOT NULL REFERENCES sessions (id) ON DELETE CASCADE,
    expires_at INTEGER NOT NULL
  );
  CREATE TABLE command_receipts (
    command TEXT PRIMARY KEY,
    answer TEXT NOT NULL,
    created_at INTEGER NOT NULL
  );
  `,
  `
  CREATE TABLE file_checkpoints (
    key INTEGER PRIMARY KEY,
    thread_id TEXT NOT NULL,
    moment TEXT NOT NULL,
    item_id TEXT NOT NULL,
    base_item_id TEXT,
    repository TEXT NOT NULL,
    tree TEXT NOT NULL,
    created_at TEXT NOT NULL
  );
  CREATE UNIQUE INDEX file_checkpoints_by_item ON file_checkpoints (thread_id, moment, item_id);
  CREATE TABLE project_notes (
    project_id TEXT PRIMARY KEY,
    revision TEXT NOT NULL,
    record TEXT NOT NULL
  );
  `,
  `ALTER TABLE file_checkpoints ADD COLUMN left_out TEXT NOT NULL DEFAULT '[]'`,
  `
  CREATE TABLE usage_events (
    key INTEGER PRIMARY KEY,
    at INTEGER NOT NULL,
    kind TEXT NOT NULL,
    thread_id TEXT,
    record TEXT NOT NULL
  );
  CREATE INDEX usage_events_by_thread ON usage_events (thread_id);
  `,
  `
  CREATE TABLE schedules (
    number INTEGER PRIMARY KEY AUTOINCREMENT,
    id TEXT NOT NULL UNIQUE,
    record TEXT NOT NULL
  );
  CREATE TABLE schedule_runs (
    id TEXT PRIMARY KEY,
    record TEXT NOT NULL,
    search_text TEXT NOT NULL,
    schedule_id TEXT AS (record ->> 'scheduleId'),
    started_at TEXT AS (record ->> 'startedAt'),
    phase TEXT AS (record ->> '$.phase.kind'),
    is_unread INTEGER AS (record ->> '$.result.unread' IS 1),
    is_archived INTEGER AS (record ->> '$.result.archivedAt' IS NOT NULL)
  );
  CREATE INDEX schedule_runs_by_schedule ON schedule_runs (schedule_id, started_at, id);
  CREATE INDEX schedule_runs_by_start ON schedule_runs (started_at, id);
  CREATE INDEX schedule_runs_unread ON schedule_runs (started_at, id) WHERE is_unread;
  CREATE INDEX schedule_runs_open ON schedule_runs (phase) WHERE phase IS NOT NULL;
  `,
  `
  ALTER TABLE sessions ADD COLUMN device TEXT NOT NULL DEFAULT '';
  ALTER TABLE sessions ADD COLUMN is_window INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE sessions ADD COLUMN last_connected_at INTEGER;
  `,
  `
  CREATE INDEX usage_events_by_time ON usage_events (kind, at, record ->> 'provider');
  CREATE INDEX prompts_by_choice ON usage_events (record, at) WHERE kind = 'prompt';
  CREATE INDEX turns_by_time ON usage_events (
    at, record ->> 'provider', record ->> 'model', record ->> 'durationMs', record ->> 'costUsd',
    record ->> '$.tokens.input', record ->> '$.tokens.output',
    record ->> '$.tokens.cacheRead', record ->> '$.tokens.cacheWrite'
  ) WHERE kind = 'turn';
  `,
  // The statistics now count prompts. Add the earlier ones from the threads that still exist, dated by the
  // start of their turn.
  `
  INSERT INTO usage_events (at, kind, thread_id, record)
  SELECT cast(round(unixepoch(turn.started_at, 'subsec') * 1000) AS INTEGER), 'prompt', message.thread_id,
    json_object(
      'provider', thread.record ->> 'agentKind',
      'model', coalesce(message.payload ->> 'model', thread.record ->> '$.config.model'),
      'mode', thread.record ->> '$.config.mode',
      'startsThread', json(iif(message.position = (
        SELECT min(position) FROM items WHERE thread_id = message.thread_id AND type = 'user_message'
      ), 'true', 'false'))
    )
  FROM items message
  JOIN threads thread ON thread.id = message.thread_id
  JOIN completed_turns turn ON turn.key = (
    SELECT later.key FROM completed_turns later
    JOIN items anchor ON anchor.thread_id = later.thread_id AND anchor.id = later.anchor_item_id
    WHERE later.thread_id = message.thread_id AND anchor.position >= message.position
    ORDER BY anchor.position LIMIT 1
  )
  WHERE message.type = 'user_message' AND message.payload -> 'questionAnswer' IS NULL
  ORDER BY turn.started_at;
  `,
  `
  CREATE TABLE browser_history (
    url TEXT PRIMARY KEY,
    title TEXT NOT NULL,
    visits INTEGER NOT NULL,
    visited_at INTEGER NOT NULL
  );
  `,
  `
  CREATE TABLE memories (
    id TEXT PRIMARY KEY,
    record TEXT NOT NULL
  );
  `,
  `CREATE INDEX runs_by_record ON usage_events (kind, record, at) WHERE kind NOT IN ('prompt', 'turn')`,
  `
  CREATE TABLE pr_watches (
    project_id TEXT NOT NULL,
    pr_number INTEGER NOT NULL,
    record TEXT NOT NULL,
    PRIMARY KEY (project_id, pr_number)
  );
  `,
  // The search index, to which each search first adds the new messages. A new message may get the row key of
  // a deleted one, so deleting a message must also delete its words from the index.
  `
  CREATE VIRTUAL TABLE message_words USING fts5(
    text, content = '', contentless_delete = 1, tokenize = 'unicode61 remove_diacritics 2'
  );
  ALTER TABLE items ADD COLUMN is_indexed INTEGER NOT NULL DEFAULT 0;
  CREATE INDEX items_to_index ON items (key)
    WHERE NOT is_indexed AND state = 'completed' AND type IN ('user_message', 'assistant_message');
  CREATE TRIGGER message_changed AFTER UPDATE OF payload, streams ON items WHEN old.is_indexed BEGIN
    UPDATE items SET is_indexed = 0 WHERE key = new.key;
  END;
  CREATE TRIGGER message_gone AFTER DELETE ON items WHEN old.is_indexed BEGIN
    DELETE FROM message_words WHERE rowid = old.key;
  END;
  `,
  `ALTER TABLE completed_turns ADD COLUMN waited_ms INTEGER NOT NULL DEFAULT 0`,
  `CREATE INDEX items_by_type ON items (type, thread_id, position)`,
  // Reindexes messages with a Japanese long vowel mark, which the search used to treat as a part of the word
  // after it.
  `UPDATE items SET is_indexed = 0
   WHERE key IN (SELECT rowid FROM message_words WHERE message_words MATCH '"ー"*')`,
  `
  DROP INDEX items_to_index;
  CREATE INDEX items_to_index ON items (key)
    WHERE NOT is_indexed AND state = 'completed' AND type IN ('user_message', 'assistant_message', 'question_answer');
  `,
  // Adds proposed plans to the search, and reindexes "ß", which "ss" now finds.
  `
  DROP INDEX items_to_index;
  UPDATE items SET is_indexed = 0 WHERE is_indexed AND (instr(streams, 'ß') OR instr(payload, 'ß'));
  CREATE INDEX items_to_index ON items (key)
    WHERE NOT is_indexed AND state = 'completed'
      AND (type IN ('user_message', 'assistant_message', 'question_answer')
           OR (type = 'tool_call' AND instr(payload, '"name":"ExitPlanMode"')));
  `,
  `ALTER TABLE completed_turns ADD COLUMN was_stopped INTEGER NOT NULL DEFAULT 0`,
  `ALTER TABLE items ADD COLUMN started_at INTEGER`,
  // Sharing memories used to be on by default. If the memory is off, the user hasn't decided to share it.
  `UPDATE host SET value = json_set(value, '$.memory.syncEnabled', json('false'))
   WHERE name = 'settings' AND json_valid(value) AND NOT value ->> '$.memory.enabled'`,
  // Empty now. It created an index on `items`, which took seconds in a large database.
  '',
  // When each tool call has ended. Infinite while the call isn't complete.
  `
  DROP INDEX IF EXISTS items_by_end;
  CREATE TABLE call_ends (
    item INTEGER PRIMARY KEY REFERENCES items (key) ON DELETE CASCADE,
    thread_id TEXT NOT NULL,
    ended_at REAL NOT NULL
  );
  CREATE INDEX call_ends_by_time ON call_ends (ended_at, thread_id);
  `,
]
