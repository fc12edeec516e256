import { create } from 'zustand'
import { isCompactLayout } from '../runtime/values/viewport.ts'
import { quiet } from '../state/app/quiet.ts'
import { usePanelStore } from '../state/panels/usePanelStore.ts'

interface UsagePanelStore {
  /**
   * The connection key of the paired host to show, or null for this machine. The settings page uses it, too.
   */
  desktopId: string | null
  setDesktopId: (connectionKey: string | null) => void
  /** The provider that the panel shows first, given by its id or by an agent's kind. */
  preferredProviderId: string | null
  setPreferredProviderId: (id: string | null) => void
  /** A request to scroll to a provider. Each new object triggers it again. */
  revealRequest: { providerId: string } | null
  /** Incremented to make every provider reload. */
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

/** Opens the panel at a provider, on the given machine or on the one that is already shown. */
export function revealUsageProvider(
  providerId: string,
  desktopId: string | null = useUsagePanelStore.getState().desktopId,
): void {
  useUsagePanelStore.setState({ desktopId, revealRequest: { providerId } })
  openUsagePanel()
}

let servedRefresh = 0

/**
 * Whether a refresh request is new. A handled one must not make the host read all providers again each time
 * the panel opens.
 */
export function takeRefreshRequest(version: number): boolean {
  const isNew = version > servedRefresh
  servedRefresh = Math.max(servedRefresh, version)
  return isNew
}
