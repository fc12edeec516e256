import * as z from 'zod'
import {
  NotesWriterSchema,
  ProjectTodoSchema,
  type NotesWriter,
  type ProjectNotes,
} from '../../contracts/records/projects/projectNotes.ts'
import { forgetStored, readStoredJson, writeStoredJson } from '../../contracts/settings/storedValues.ts'

/*
 * This file stores unsaved notes in the browser until the host has confirmed them. A window that closes
 * before that can't know whether they were saved.
 */

type Notes = Pick<ProjectNotes, 'doc' | 'todos'>

const NotesSchema = z.object({ doc: z.json().nullable(), todos: z.array(ProjectTodoSchema) })
const SentNotesSchema = z.object({ writer: NotesWriterSchema, notes: NotesSchema })
const UnsavedNotesSchema = z
  .object({ base: NotesSchema, mine: NotesSchema, sent: SentNotesSchema.optional() })
  .optional()
  .catch(undefined)

/** The notes that were being saved when the window closed. */
export type SentNotes = { writer: NotesWriter; notes: Notes }

const keyOf = (projectId: string) => `quorvane-unsaved-notes:${projectId}`

/**
 * `base` is the version on which the edits are based, so that a later window can merge them with other
 * changes.
 */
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

/**
 * Returns the version to start from when merging the unsaved notes with the host's. This is the last save
 * that was sent, if the host has received it, and otherwise the version on which the edits are based.
 */
export function baseOfUnsaved(
  { base, sent }: { base: Notes; sent?: SentNotes | undefined },
  theirs: ProjectNotes | null,
): Notes {
  const lastSave = sent && theirs?.writers?.[sent.writer.id]
  return lastSave !== undefined && lastSave >= sent!.writer.save ? sent!.notes : base
}

export const forgetUnsavedNotes = (projectId: string): void => forgetStored(keyOf(projectId))
