import { create } from 'zustand'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { readStoredText, writeStoredText } from '../../contracts/settings/storedValues.ts'
import { quiet } from '../../state/app/quiet.ts'

const ACTIVE_KEY = 'quorvane-active-workspace'
const PHONE_KEY = 'quorvane-phone-workspace'

interface ActiveWorkspaceState {
  /** The workspace that the window shows, and in which new projects are filed. Null while there is none. */
  activeWorkspaceId: string | null
  /** On a phone, lists show all workspaces (null) or one. */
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

export function useActiveWorkspaceId(): string | undefined {
  return useActiveWorkspaceStore(({ activeWorkspaceId }) => activeWorkspaceId) ?? undefined
}

export function useBoundWorkspaceId(): string | undefined {
  return useActiveWorkspaceStore(({ boundWorkspaceId }) => boundWorkspaceId) ?? undefined
}

export function setActiveWorkspaceId(workspaceId: string): void {
  useActiveWorkspaceStore.getState().setActiveWorkspaceId(workspaceId)
}

/** The active workspace, if it still exists. */
export function currentWorkspaceId(): string | undefined {
  const { activeWorkspaceId } = useActiveWorkspaceStore.getState()
  const { workspaces } = useSharedSettingsStore.getState()
  return workspaces.find(({ id }) => id === activeWorkspaceId)?.id
}
