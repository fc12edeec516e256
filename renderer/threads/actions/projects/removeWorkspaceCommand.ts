import type { Workspace } from '../../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { setProjectWorkspaceOnHost } from '../../../remote/catalog/intents.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { currentWorkspaceId, setActiveWorkspaceId } from '../../../remote/rows/activeWorkspace.ts'

/** Removes a workspace and moves its projects to another one. */
export function removeWorkspaceCommand(workspaceId: string): void {
  const target = workspaceRefileTarget(workspaceId)
  if (!target) {
    toast.warning(t('This is the only workspace. Create another one before you remove it.'))
    return
  }
  const { projects, refileProjects } = useAppStore.getState()
  const moved = projects.filter((project) => project.workspaceId === workspaceId)
  if (currentWorkspaceId() === workspaceId) setActiveWorkspaceId(target.id)
  refileProjects(workspaceId, target.id)
  for (const { id } of moved) setProjectWorkspaceOnHost(id, target.id)
  useSharedSettingsStore.getState().removeWorkspace(workspaceId)
  if (moved.length > 0)
    toast.info(
      t('{movedCount, plural, one {# project was} other {# projects were}} moved to {target}.', {
        movedCount: moved.length,
        target: target.name,
      }),
    )
}

/**
 * Returns the workspace that receives the projects if this one is removed. Undefined if there is no other
 * one.
 */
export function workspaceRefileTarget(workspaceId: string): Workspace | undefined {
  return useSharedSettingsStore.getState().workspaces.find(({ id }) => id !== workspaceId)
}
