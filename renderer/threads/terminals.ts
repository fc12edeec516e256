import type { ProjectLocation } from '../contracts/records/projects/location.ts'
import type { TerminalSize } from '../contracts/wire/terminalWatch.ts'
import type { ReadableStore, TerminalPanel, TerminalTab } from '../state/ports.ts'

/** What thread actions need of the terminals: tabs with shells in them, and scripts typed into those. */
export interface Terminals {
  tabs: ReadableStore<ShellTabs>
  /** Resolves when the host has answered for all of them. Failures don't matter: the shells are forgotten here. */
  closeShells: (shellIds: readonly string[]) => Promise<unknown>
  /** Says itself when a shell doesn't start, and then answers false. */
  launchShell: (request: ShellStart, label: string) => Promise<boolean>
  /** For the shells of global tabs; rejects when the shell doesn't start. */
  startTrackedShell: (request: ShellStart) => Promise<unknown>
  isShellStarted: (shellId: string) => boolean
  forgetShellStart: (shellId: string) => void
  markShellLaunched: (shellId: string) => void
  forgetLaunchedShell: (shellId: string) => void
  /** One command line for a script; empty when the script does nothing. */
  joinShellScript: (script: string) => string
  /** Types a script into a shell once its prompt is there. The answer takes it back. */
  runShellScriptWithCompletion: (script: ShellScript) => () => void
  /** Runs a script in a shell that nobody sees; rejects when it fails or takes over 30 seconds. */
  runCleanupShell: (shellId: string, location: ProjectLocation, script: string) => Promise<unknown>
}

export type ShellTabs = Omit<TerminalPanel, 'tabs'> & {
  tabs: readonly ShellTab[]
  openPanel: (projectId: string) => void
  openWorktreePanel: (projectId: string, worktreePath: string) => void
  openGlobalPanel: () => void
  /** Forgets what the panel showed; `hidePanel` keeps it. */
  closePanel: () => void
  hidePanel: () => void
  addTab: (projectId: string, title: string, worktreePath?: string, runActionId?: string) => ShellTab
  ensureTrackedShellTab: (shellId: string, projectId: string, title: string, worktreePath: string) => ShellTab
  removeTab: (tabId: string) => void
  /** These answer the shells whose tabs are gone. */
  removeTabsForProject: (projectId: string) => string[]
  removeTabsForWorktree: (worktreePath: string) => string[]
  setActiveTab: (tabId: string) => void
  markShellRunning: (shellId: string) => void
  markShellExited: (shellId: string) => void
  markMainShellExited: (tabId: string) => void
  closeSplit: (tabId: string) => unknown
  noteShellOutput: (shellId: string) => void
}

export type ShellTab = TerminalTab & { mainExited?: boolean }

export type ShellStart = {
  shellId: string
  projectLocation: ProjectLocation
  worktreePath?: string
  startInHome?: boolean
  initialSize?: TerminalSize
}

export type ShellScript = {
  shellId: string
  script: string
  /** Shells of Windows speak another language. */
  locationKind: ProjectLocation['kind']
  remoteServerId?: string | undefined
  onExited: () => void
  onCompleted?: () => void
  onOutput?: (data: string) => void
  /** The terminal was cleared, and the script is typed again. */
  onReset?: () => void
}
