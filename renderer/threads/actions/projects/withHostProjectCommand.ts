import type { Project, ProjectScripts } from '../../../contracts/records/projects/project.ts'
import { catalogHostAdapter } from '../catalog/catalogHostAdapter.ts'
import { commitProjectEdit } from '../catalog/commitRowEdit.ts'
import { sendUntilReached } from '../outcomes/sendUntilReached.ts'

/** The changed fields of a project. A field that is undefined is removed. */
export type ProjectPatch = Partial<Project>

/** The scripts of each project, keyed by project, as they were before edits that haven't been sent yet. */
const scriptsBeforeEdits = new Map<string, ProjectScripts>()

/**
 * Makes a change at once and sends it as a command to the host that stores the project. Returns false,
 * without doing anything, if this window stores the project itself.
 */
export function withHostProjectCommand(
  project: Project,
  patch: ProjectPatch,
  change: () => void,
  onSuccess?: () => void,
): boolean {
  const host = catalogHostAdapter(project)
  if (!host) return false
  const fields = Object.entries(patch)
  const isScriptEdit = fields.length === 1 && fields[0]?.[0] === 'scripts'
  const wirePatch = Object.fromEntries(fields.map(([field, value]) => [field, value ?? null]))
  if (isScriptEdit && !scriptsBeforeEdits.has(project.id))
    scriptsBeforeEdits.set(project.id, project.scripts ?? {})
  commitProjectEdit({
    row: project,
    change,
    // Scripts are saved at each pause in typing, so the host only needs the latest text.
    ...(isScriptEdit && { coalesceKey: 'scripts' }),
    write: () => {
      const scriptsBefore = isScriptEdit ? scriptsBeforeEdits.get(project.id) : undefined
      if (isScriptEdit) scriptsBeforeEdits.delete(project.id)
      const command = { kind: 'update', projectId: host.hostId, patch: wirePatch } as const
      return sendUntilReached(() =>
        host.runProjectCommand({ ...command, ...(scriptsBefore && { scriptsBefore }) }),
      )
    },
    ...(onSuccess && { onSuccess }),
  })
  return true
}
