/**
 * The steps from an empty file to the present form, applied in order and counted in the file itself. Add a step
 * at the end; never change one that has been released.
 */
export const migrations: readonly string[] = [
  `
  CREATE TABLE projects (
    id TEXT PRIMARY KEY,
    position INTEGER NOT NULL,
    record TEXT NOT NULL
  );
  CREATE TABLE threads (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL,
    position INTEGER NOT NULL,
    record TEXT NOT NULL
  );
  CREATE INDEX threads_by_position ON threads (position);
  CREATE INDEX threads_by_project ON threads (project_id);
  `,
]
