import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text, textUnits } from '../../kit.ts'

export const ProjectTodoSchema = lazy(() => z.object({ id: nonEmpty, text, done: flag, createdAt: nonEmpty }))
export type ProjectTodo = z.infer<typeof ProjectTodoSchema>

const content = () => ({
  /** The notes, as a rich-text document of the editor. */
  doc: z.json().nullable(),
  todos: z.array(ProjectTodoSchema),
})

/** Identifies a save by the window's id and the number of notes saves that the window has made. */
export const NotesWriterSchema = lazy(() => z.object({ id: textUnits(1, 64), save: count }))
export type NotesWriter = z.infer<typeof NotesWriterSchema>

export const ProjectNotesSchema = lazy(() =>
  z.object({
    projectId: nonEmpty,
    ...content(),
    updatedAt: nonEmpty,
    revision: nonEmpty.optional(),
    /**
     * The number of the last save of each window that saved recently. If a window closed before the host
     * answered, the client can check here whether the save succeeded.
     */
    writers: z.record(z.string(), count).optional(),
  }),
)
export type ProjectNotes = z.infer<typeof ProjectNotesSchema>

/**
 * A client's request to save notes. `baseRevision` is the revision that the client has edited, or null if
 * there were no notes. If another client has saved since, the host rejects the save. Older clients send no
 * revision.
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
