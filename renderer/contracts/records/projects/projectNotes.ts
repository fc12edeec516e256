import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text, textUnits } from '../../kit.ts'

export const ProjectTodoSchema = lazy(() => z.object({ id: nonEmpty, text, done: flag, createdAt: nonEmpty }))
export type ProjectTodo = z.infer<typeof ProjectTodoSchema>

const content = () => ({
  /** The editor's rich-text document. */
  doc: z.json().nullable(),
  todos: z.array(ProjectTodoSchema),
})

/** A window, and how many times it has saved any notes. */
export const NotesWriterSchema = lazy(() => z.object({ id: textUnits(1, 64), save: count }))
export type NotesWriter = z.infer<typeof NotesWriterSchema>

export const ProjectNotesSchema = lazy(() =>
  z.object({
    projectId: nonEmpty,
    ...content(),
    updatedAt: nonEmpty,
    revision: nonEmpty.optional(),
    /** The last save of each window that wrote lately: one that closed before its answer can still find out. */
    writers: z.record(z.string(), count).optional(),
  }),
)
export type ProjectNotes = z.infer<typeof ProjectNotesSchema>

/**
 * A guarded save names the revision that the writer last saw (null: there was no record), and is refused if another
 * client wrote in between. The whole record without a revision is how older clients save.
 */
export const ProjectNotesSaveSchema = lazy(() =>
  z.union([
    z.object({
      projectId: nonEmpty,
      baseRevision: textUnits(1, 128).nullable(),
      replacement: z.strictObject(content()),
      writer: NotesWriterSchema.optional(),
    }),
    z.object({ projectId: nonEmpty, ...content(), updatedAt: nonEmpty }),
  ]),
)
export type ProjectNotesSave = z.infer<typeof ProjectNotesSaveSchema>

export const ProjectNotesSaveResultSchema = lazy(() =>
  z.discriminatedUnion('status', [
    z.object({ status: z.literal('saved'), notes: ProjectNotesSchema }),
    z.object({ status: z.literal('conflict'), notes: ProjectNotesSchema.nullable() }),
  ]),
)
export type ProjectNotesSaveResult = z.infer<typeof ProjectNotesSaveResultSchema>
