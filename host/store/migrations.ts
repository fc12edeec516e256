/**
 * The steps from an empty file to the present form, applied in order and counted in the file itself. Add a step
 * at the end; never change one that has been released.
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
]
