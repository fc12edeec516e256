import * as z from 'zod'
import {
  NotesWriterSchema,
  ProjectTodoSchema,
  type NotesWriter,
  type ProjectNotes,
} from '../../contracts/records/projects/projectNotes.ts'
import { forgetStored, readStoredJson, writeStoredJson } from '../../contracts/settings/storedValues.ts'

/*
 * Notes on their way to the host rest here until it has them: a window that closes learns no more whether they arrived.
 */

type Notes = Pick<ProjectNotes, 'doc' | 'todos'>

const NotesSchema = z.object({ doc: z.json().nullable(), todos: z.array(ProjectTodoSchema) })
const SentNotesSchema = z.object({ writer: NotesWriterSchema, notes: NotesSchema })
const UnsavedNotesSchema = z
  .object({ base: NotesSchema, mine: NotesSchema, sent: SentNotesSchema.optional() })
  .optional()
  .catch(undefined)

/** What was on its way when the window closed. */
export type SentNotes = { writer: NotesWriter; notes: Notes }

const keyOf = (projectId: string) => `quorvane-unsaved-notes:${projectId}`

/** `base` is what they were made of, so that a later window can join them with what others wrote since. */
export function keepUnsavedNotes(projectId: string, base: Notes, mine: Notes, sent?: SentNotes): void {
  const plain = ({ doc, todos }: Notes): Notes => ({ doc, todos })
  writeStoredJson(keyOf(projectId), {
    base: plain(base),
    mine: plain(mine),
    sent: sent && { ...sent, notes: plain(sent.notes) },
  })
}

export const readUnsavedNotes = (projectId: string): z.output<typeof UnsavedNotesSchema> =>
  UnsavedNotesSchema.parse(readStoredJson(keyOf(projectId)))

/** Of what the host's notes were made: what was sent, if that got there, or else what it was made of. */
export function baseOfUnsaved(
  { base, sent }: { base: Notes; sent?: SentNotes | undefined },
  theirs: ProjectNotes | null,
): Notes {
  const lastSave = sent && theirs?.writers?.[sent.writer.id]
  return lastSave !== undefined && lastSave >= sent!.writer.save ? sent!.notes : base
}

export const forgetUnsavedNotes = (projectId: string): void => forgetStored(keyOf(projectId))
