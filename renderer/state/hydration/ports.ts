/*
 * What the start of a window needs of the subsystems above the stores. Start-up fills it; a port that nobody has
 * filled stands for a window without that feature.
 */

export interface HydrationPorts {
  /** Whether a host's catalogue owns the threads of this machine, and decides what becomes of them. */
  isManagedRootHost: () => boolean
  ensureDefaultWorkspaces: () => Promise<unknown>
  /** Off while it isn't known which agents still run. */
  setAutoResumeInactiveThreads: (isOn: boolean) => void
  ensureThreadHistoryHydrated: (threadId: string) => Promise<unknown>
  markThreadDoneCommand: (threadId: string) => Promise<unknown>
}

const nothing = async () => undefined

export const ports: HydrationPorts = {
  isManagedRootHost: () => false,
  ensureDefaultWorkspaces: nothing,
  setAutoResumeInactiveThreads: () => undefined,
  ensureThreadHistoryHydrated: nothing,
  markThreadDoneCommand: nothing,
}

export function fillHydrationPorts(filled: Partial<HydrationPorts>): void {
  Object.assign(ports, filled)
}
