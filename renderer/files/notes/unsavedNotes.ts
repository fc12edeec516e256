import * as z from 'zod'
import { ProjectTodoSchema, type ProjectNotes } from '../../contracts/records/projects/projectNotes.ts'
import { forgetStored, readStoredJson, writeStoredJson } from '../../contracts/settings/storedValues.ts'

/*
 * Notes on their way to the host rest here until it has them: a window that closes learns no more whether they arrived.
 */

type Notes = Pick<ProjectNotes, 'doc' | 'todos'>

const NotesSchema = z.object({ doc: z.json().nullable(), todos: z.array(ProjectTodoSchema) })
const UnsavedNotesSchema = z.object({ base: NotesSchema, mine: NotesSchema }).optional().catch(undefined)

const keyOf = (projectId: string) => `quorvane-unsaved-notes:${projectId}`

/** `base` is what they were made of, so that a later window can join them with what others wrote since. */
export function keepUnsavedNotes(projectId: string, base: Notes, mine: Notes): void {
  const [from, to] = [base, mine].map(({ doc, todos }) => ({ doc, todos }))
  writeStoredJson(keyOf(projectId), { base: from, mine: to })
}

export const readUnsavedNotes = (projectId: string): { base: Notes; mine: Notes } | undefined =>
  UnsavedNotesSchema.parse(readStoredJson(keyOf(projectId)))

export const forgetUnsavedNotes = (projectId: string): void => forgetStored(keyOf(projectId))
