import type { ProjectLocation } from '../../contracts/records/projects/location.ts'

export type RightPanelTab =
  | 'git'
  | 'files'
  | 'terminal'
  | 'browser'
  | 'usage'
  | 'notes'
  | 'ports'
  | 'devices'
  | 'docks'
  | 'subagent'
  | 'sideChat'

/** Tabs that can be dragged out of the right panel. */
export const DOCKABLE_PANEL_TABS: ReadonlySet<RightPanelTab> = new Set([
  'git',
  'files',
  'terminal',
  'browser',
  'usage',
  'notes',
])

export type BottomDockSlot = 'left' | 'right'
/**
 * The tabs docked under the thread panes, on the left and on the right. A tab can only be in one of these
 * places.
 */
export type BottomPanelDocks = Record<BottomDockSlot, RightPanelTab | null>
export const EMPTY_BOTTOM_PANEL_DOCKS: BottomPanelDocks = { left: null, right: null }

/** A second tab beside the selected one, in the half of the right panel where it was dropped. */
export type RightPanelSplit = { tab: RightPanelTab; placement: 'top' | 'bottom' | 'left' | 'right' }

export type GitReviewContext = {
  projectId: string
  worktreePath?: string
  /** The composer that requested the review. Line comments are added to it. */
  originComposerId?: string
}
export type PrReviewContext = {
  projectId: string
  worktreePath?: string
  prNumber: number
  prKey?: string
  /** Set if the review must not change the local checkout. */
  skipLocalSync?: boolean
}
export type GitHubActionsContext = { projectId?: string; runId?: string }
export type FilesPanelContext = {
  projectId: string
  projectName: string
  worktreePath?: string
  rootLabel: string
}
export type SubAgentPanelContext = {
  threadId: string
  /** The tool call that runs the sub-agent. */
  parentItemId: string
  /** Whether to offer a way back to the panel with the thread's goal, plan and sub-agents. */
  returnToThreadInfo?: boolean
  projectLocation: ProjectLocation | null
}
/**
 * A session with a phone or simulator that the thread's agent has started, and that is now shown to the user.
 * Only the panel that shows the device uses the content of `session`.
 */
export type AdoptedDeviceSession = { threadId: string; session: unknown }

export type ThreadSortMode = 'updated' | 'created' | 'manual'
export type ThreadListLayout = 'grouped' | 'flat'

/** A phone shows one of these pages instead of a panel. The phone layout defines further ones. */
export type MobileUtilityPage = 'settings' | 'projectSettings' | 'githubActions' | 'subagent' | (string & {})

/** The part of the panels' state that survives a reload. */
export type PanelLayoutRecord = {
  gitReviewContext: GitReviewContext | null
  /** In pixels. */
  browserOverlayDrawerWidth: number
  /** Whether the open panel follows the focused thread. */
  rightPanelFollowsThread: boolean
  /** Distance in pixels between the top of a thread's pane and its column of tool buttons. */
  threadToolRailOffset: number
  threadSortMode: ThreadSortMode
  threadListLayout: ThreadListLayout
}

/**
 * Everything that opens around the thread panes. The context of a panel says what it shows. If it is null,
 * the panel is closed.
 */
export type PanelState = PanelLayoutRecord & {
  /** Whether git review is a tab of the right panel instead of an overlay. */
  gitReviewAsPanel: boolean
  gitOverlayOpen: boolean
  prReviewContext: PrReviewContext | null
  pullRequestsOverlayOpen: boolean
  githubActionsContext: GitHubActionsContext | null
  filesPanelContext: FilesPanelContext | null
  subAgentPanelContext: SubAgentPanelContext | null
  subAgentPanelOpen: boolean
  rightPanelTab: RightPanelTab
  rightPanelSplit: RightPanelSplit | null
  bottomPanelDocks: BottomPanelDocks
  browserPanelOpen: boolean
  usagePanelOpen: boolean
  notesPanelOpen: boolean
  deviceWorkspaceThreadId: string | null
  /** Whether the panel with phones and simulators is in a separate window. */
  deviceWorkspaceDetached: boolean
  pendingAdoptedDeviceSession: AdoptedDeviceSession | null
  portsPanelOpen: boolean
  sideChatPanelOpen: boolean
  threadDocksPanelOpen: boolean
  /**
   * The thread for which the user has returned from a sub-agent to the panel with its goal, plan and
   * sub-agents. While this is set, the panel is hidden for other threads if it is empty.
   */
  threadDocksReturnThreadId: string | null
  /** The section to scroll to in the panel with a thread's goal, plan and sub-agents. */
  threadDocksFocus: string | null
  browserOverlayOpen: boolean
  browserOverlayMaximized: boolean
  settingsOpen: boolean
  /** The section of the settings that was last requested. `activeSettingsSection` is the visible one. */
  settingsSection: string | null
  activeSettingsSection: string | null
  /** The setting to scroll to, as "<section>.<setting>". */
  settingsAnchor: string | null
  settingsMachineId: string | null
  /**
   * Set when the user returns to the settings on a phone: how deep in the nested lists they were. The back
   * button goes up one level.
   */
  settingsLevel: number | null
  projectSettingsId: string | null
  /**
   * The section of the project settings that was last requested. `activeProjectSettingsSection` is the
   * visible one.
   */
  projectSettingsSection: string | null
  activeProjectSettingsSection: string | null
  createProjectModalOpen: boolean
  cloneProjectModalOpen: boolean
  remoteFolderPickerConnectionKey: string | null
  mobileUtilityPage: MobileUtilityPage | null
}

export function initialPanelState(layout: PanelLayoutRecord): PanelState {
  return {
    ...layout,
    gitReviewAsPanel: false,
    gitOverlayOpen: false,
    prReviewContext: null,
    pullRequestsOverlayOpen: false,
    githubActionsContext: null,
    filesPanelContext: null,
    subAgentPanelContext: null,
    subAgentPanelOpen: false,
    rightPanelTab: 'git',
    rightPanelSplit: null,
    bottomPanelDocks: EMPTY_BOTTOM_PANEL_DOCKS,
    browserPanelOpen: false,
    usagePanelOpen: false,
    notesPanelOpen: false,
    deviceWorkspaceThreadId: null,
    deviceWorkspaceDetached: false,
    pendingAdoptedDeviceSession: null,
    portsPanelOpen: false,
    sideChatPanelOpen: false,
    threadDocksPanelOpen: false,
    threadDocksReturnThreadId: null,
    threadDocksFocus: null,
    browserOverlayOpen: false,
    browserOverlayMaximized: false,
    settingsOpen: false,
    settingsSection: null,
    activeSettingsSection: null,
    settingsAnchor: null,
    settingsMachineId: null,
    settingsLevel: null,
    projectSettingsId: null,
    projectSettingsSection: null,
    activeProjectSettingsSection: null,
    createProjectModalOpen: false,
    cloneProjectModalOpen: false,
    remoteFolderPickerConnectionKey: null,
    mobileUtilityPage: null,
  }
}
