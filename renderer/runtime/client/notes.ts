import { lazy } from '../../contracts/kit.ts'
import * as z from 'zod'
import {
  ProjectNotesSaveResultSchema,
  ProjectNotesSchema,
  type ProjectNotes,
  type ProjectNotesSave,
  type ProjectNotesSaveResult,
} from '../../contracts/records/projects/projectNotes.ts'
import { apiPath } from './apiPath.ts'
import { RemoteRequestError } from './errors.ts'
import { HostFiles } from './files.ts'

const NotesAnswerSchema = z.looseObject({
  notes: ProjectNotesSchema.nullable(),
  guardedWrites: z.number().optional(),
})
const SaveAnswerSchema = lazy(() => z.looseObject({ result: ProjectNotesSaveResultSchema.optional() }))

type GuardedSave = Extract<ProjectNotesSave, { replacement: unknown }>

/**
 * Reads and saves a project's notes. Saving requires the revision that the user has seen, so that no newer
 * notes are overwritten.
 */
export class HostNotes extends HostFiles {
  /** Ids of projects whose notes have no revisions, because an older host only compares their timestamps. */
  readonly #legacyProjects = new Set<string>()

  async projectNotes(projectId: string): Promise<ProjectNotes | null> {
    const path = apiPath`/api/projects/${projectId}/notes`
    const { notes, guardedWrites } = await this.ask({
      path,
      record: NotesAnswerSchema,
      label: 'project notes',
    })
    if (guardedWrites === 1) this.#legacyProjects.delete(projectId)
    else this.#legacyProjects.add(projectId)
    return notes
  }

  /**
   * Saves a project's notes. Returns undefined if `save` has the old format, without `replacement`, which
   * hosts don't confirm.
   */
  async setProjectNotes(save: ProjectNotesSave): Promise<ProjectNotesSaveResult | undefined> {
    const { projectId, ...body } = save
    const path = apiPath`/api/projects/${projectId}/notes`
    if (!('replacement' in save)) {
      await this.tell({ path, body })
      return undefined
    }
    if (this.#legacyProjects.has(projectId)) return this.#saveWithoutRevision(path, save)

    const request = { method: 'POST', path, body, label: 'project notes save' } as const
    const { result } = await this.ask({ ...request, record: SaveAnswerSchema })
    if (result && (result.notes === null || result.notes.projectId === projectId)) return result
    throw new Error('The host did not confirm the guarded Notes save.')
  }

  async #saveWithoutRevision(
    path: string,
    { projectId, replacement }: GuardedSave,
  ): Promise<ProjectNotesSaveResult> {
    const saved = { ...replacement, updatedAt: new Date().toISOString() }
    try {
      await this.tell({ path, body: saved })
      return { status: 'saved', notes: { projectId, ...saved } }
    } catch (error) {
      const isConflict = error instanceof RemoteRequestError && error.code === 'project_notes_conflict'
      if (!isConflict) throw error
      return { status: 'conflict', notes: await this.projectNotes(projectId) }
    }
  }
}
