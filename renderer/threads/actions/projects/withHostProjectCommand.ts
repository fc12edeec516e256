import type { Project, ProjectScripts } from '../../../contracts/records/projects/project.ts'
import { catalogHostAdapter } from '../catalog/catalogHostAdapter.ts'
import { commitProjectEdit } from '../catalog/commitRowEdit.ts'
import { sendUntilReached } from '../outcomes/sendUntilReached.ts'

/** What changes of a project. A member without a value is removed. */
export type ProjectPatch = Partial<Project>

/** By project: what its scripts were before the edits that no write has taken along yet. */
const scriptsBeforeEdits = new Map<string, ProjectScripts>()

/**
 * Makes a change that another host owns: here at once, there by a command. False when this window owns the project; then
 * nothing has been done.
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
    // Scripts are written with every key stroke's pause: the host needs only the last text.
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
