/*
 * Stores the notes of each project as one JSON record and guards saves with a revision. A client
 * sends the revision it last saw; `save` compares it with the stored one and either writes a new
 * record or returns the present notes as a conflict. Both routes go through `read`, which throws
 * if the project no longer exists.
 */
import { randomUUID } from 'node:crypto'
import * as z from 'zod'
import { textUnits } from '../../renderer/contracts/kit.ts'
import {
  NotesWriterSchema,
  ProjectTodoSchema,
  type ProjectNotes,
  type ProjectNotesSaveResult,
} from '../../renderer/contracts/records/projects/projectNotes.ts'
import type { HostContext } from '../hostContext.ts'
import { notFound } from '../http/hostError.ts'
import { get, post, type Route } from '../http/route.ts'
import { forgetLostNotes } from './formerNotes.ts'

const SaveSchema = z.object({
  /** The revision of the notes that the client last saw. Null if it saw none yet. */
  baseRevision: textUnits(1, 128).nullable(),
  replacement: z.strictObject({ doc: z.json().nullable(), todos: z.array(ProjectTodoSchema) }),
  writer: NotesWriterSchema.optional(),
})
type Save = z.output<typeof SaveSchema>

const WRITERS_KEPT = 50

/**
 * Reads and saves the notes of projects. Saves that are based on an older revision are rejected, so that
 * windows don't overwrite each other's changes.
 */
export function createNotesRoutes({ store, catalog }: HostContext): Route[] {
  forgetLostNotes(store)
  const find = store.prepare('SELECT record FROM project_notes WHERE project_id = ?')
  // Keeps one row per project: the first save inserts it, later ones overwrite it.
  const put = store.prepare(`
    INSERT INTO project_notes (project_id, revision, record) VALUES (?, ?, ?)
    ON CONFLICT (project_id) DO UPDATE SET revision = excluded.revision, record = excluded.record`)

  function read(projectId: string): ProjectNotes | null {
    if (!catalog.project(projectId)) throw notFound('This project no longer exists.')
    const row = find.get<{ record: string }>(projectId)
    return row ? (JSON.parse(row.record) as ProjectNotes) : null
  }

  function save(projectId: string, { baseRevision, replacement, writer }: Save): ProjectNotesSaveResult {
    const present = read(projectId)
    // A first save matches only with a null `baseRevision`. Revisions are random, so they can be
    // compared for equality but not for age. Nothing is awaited between this check and `put.run`,
    // so no other save can slip in between.
    if ((present?.revision ?? null) !== baseRevision) return { status: 'conflict', notes: present }
    const revision = randomUUID()
    // Takes out the writer's earlier entry and adds the new one at the end, so that `slice` drops
    // those that saved longest ago. With 50 others and a new writer, the first of the 51 goes.
    const others = Object.entries(present?.writers ?? {}).filter(([id]) => id !== writer?.id)
    const writers = [...others, ...(writer ? [[writer.id, writer.save] as const] : [])].slice(-WRITERS_KEPT)
    const notes: ProjectNotes = {
      projectId,
      ...replacement,
      revision,
      updatedAt: new Date().toISOString(),
      ...(writers.length > 0 && { writers: Object.fromEntries(writers) }),
    }
    put.run(projectId, revision, JSON.stringify(notes))
    return { status: 'saved', notes }
  }

  return [
    get('/api/projects/:projectId/notes', 'session:read', ({ params }) => ({
      notes: read(params.projectId),
      guardedWrites: 1,
    })),
    post(
      '/api/projects/:projectId/notes',
      'session:operate',
      '16 MB',
      SaveSchema,
      ({ params, body, commit }) => commit(() => ({ result: save(params.projectId, body) })),
    ),
  ]
}
