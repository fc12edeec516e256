import { create } from 'zustand'
import type { Workspace } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { readStoredText, writeStoredText } from '../../contracts/settings/storedValues.ts'
import { quiet } from '../../state/app/quiet.ts'

const ACTIVE_KEY = 'quorvane-active-workspace'
const PHONE_KEY = 'quorvane-phone-workspace'

interface ActiveWorkspaceState {
  /** The last selected workspace, to which new projects are added. It may have been deleted. */
  activeWorkspaceId: string | null
  /** On phones, lists show either one workspace or all of them (null). */
  boundWorkspaceId: string | null
  setActiveWorkspaceId: (workspaceId: string | null) => void
  setBoundWorkspaceId: (workspaceId: string | null) => void
}

export const useActiveWorkspaceStore = create<ActiveWorkspaceState>()(
  quiet((set) => ({
    activeWorkspaceId: readStoredText(ACTIVE_KEY) || null,
    boundWorkspaceId: readStoredText(PHONE_KEY) || null,
    setActiveWorkspaceId(activeWorkspaceId) {
      writeStoredText(ACTIVE_KEY, activeWorkspaceId ?? '')
      set({ activeWorkspaceId })
    },
    setBoundWorkspaceId(boundWorkspaceId) {
      writeStoredText(PHONE_KEY, boundWorkspaceId ?? '')
      set({ boundWorkspaceId })
    },
  })),
)

/**
 * Returns the workspace that the window shows. Falls back to the first one if another window has deleted the
 * selected workspace.
 */
export function useActiveWorkspaceId(): string | undefined {
  const chosen = useActiveWorkspaceStore(({ activeWorkspaceId }) => activeWorkspaceId)
  return useSharedSettingsStore(({ workspaces }) => existingWorkspaceId(workspaces, chosen))
}

export function useBoundWorkspaceId(): string | undefined {
  const bound = useActiveWorkspaceStore(({ boundWorkspaceId }) => boundWorkspaceId)
  return useSharedSettingsStore(({ workspaces }) => workspaces.find(({ id }) => id === bound)?.id)
}

export function setActiveWorkspaceId(workspaceId: string): void {
  useActiveWorkspaceStore.getState().setActiveWorkspaceId(workspaceId)
}

export function currentWorkspaceId(): string | undefined {
  const { activeWorkspaceId } = useActiveWorkspaceStore.getState()
  return existingWorkspaceId(useSharedSettingsStore.getState().workspaces, activeWorkspaceId)
}

function existingWorkspaceId(workspaces: readonly Workspace[], chosen: string | null): string | undefined {
  return (workspaces.find(({ id }) => id === chosen) ?? workspaces[0])?.id
}
