import { useStartupAgentStatuses } from './useStartupAgentStatuses.ts'

export type Readiness = { storeHydrated: boolean; runtimeSnapshotsReady: boolean }

/** The duties of the main window that belong to no screen. Apart, so that what they read redraws nothing. */
export function RootEffects({ storeHydrated }: Readiness) {
  useStartupAgentStatuses(storeHydrated)
  return null
}
