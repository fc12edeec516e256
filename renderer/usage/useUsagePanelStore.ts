import { create } from 'zustand'
import { isCompactLayout } from '../runtime/values/viewport.ts'
import { quiet } from '../state/app/quiet.ts'
import { usePanelStore } from '../state/panels/usePanelStore.ts'

interface UsagePanelStore {
  /** The paired host that is shown, by its connection key; none for this one. The settings page follows. */
  desktopId: string | null
  setDesktopId: (connectionKey: string | null) => void
  /** An agent's kind or a usage provider that stands first. */
  preferredProviderId: string | null
  setPreferredProviderId: (id: string | null) => void
  /** Each new record makes the panel scroll to the provider. */
  revealRequest: { providerId: string } | null
  /** Rises with every wish to read all providers anew. */
  refreshVersion: number
  requestRefresh: () => void
}

export const useUsagePanelStore = create<UsagePanelStore>()(
  quiet((set) => ({
    desktopId: null,
    setDesktopId: (desktopId) => set({ desktopId }),
    preferredProviderId: null,
    setPreferredProviderId: (preferredProviderId) => set({ preferredProviderId }),
    revealRequest: null,
    refreshVersion: 0,
    requestRefresh: () => set(({ refreshVersion }) => ({ refreshVersion: refreshVersion + 1 })),
  })),
)

export function openUsagePanel(): void {
  const panels = usePanelStore.getState()
  if (isCompactLayout()) panels.openMobileUtilityPage('usage')
  else panels.openUsagePanel()
}

export const openUsageSettings = (): void => usePanelStore.getState().openSettingsSection('usage')

/** On the machine whose figures led there. Without one, the machine that is shown stays. */
export function revealUsageProvider(
  providerId: string,
  desktopId: string | null = useUsagePanelStore.getState().desktopId,
): void {
  useUsagePanelStore.setState({ desktopId, revealRequest: { providerId } })
  openUsagePanel()
}

let servedRefresh = 0

/** Whether a wish is new. One that was served once must not make every later opening ask the providers again. */
export function takeRefreshRequest(version: number): boolean {
  const isNew = version > servedRefresh
  servedRefresh = Math.max(servedRefresh, version)
  return isNew
}
